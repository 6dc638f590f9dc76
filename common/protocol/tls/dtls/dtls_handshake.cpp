// The part of the DTLS handshake that client and server share.
#include "common/protocol/tls/dtls.h"

#include "common/lib/crypto/digest.h"
#include "common/lib/crypto/hmac.h"
#include "common/protocol/tls/dtls/dtls_header.h"

#include <algorithm>

namespace tarv_os {

bool dtls::has(uint32_t slot, tls_message type) const {
    const dtls_buffer& buffer = (*buffers_)[slot];
    return buffer.type() == static_cast<uint8_t>(type) && buffer.is_complete();
}

packet dtls::take(uint32_t slot) {
    uint8_t type = 0;
    packet message = (*buffers_)[slot].get_message(type);
    writer_->hash_message(static_cast<tls_message>(type), buffers_->next() + slot, message);
    return message;
}

// Reads the handshake message at the beginning of an unencrypted datagram.
static bool look_message(const packet& datagram, dtls_fragment_header& message, packet& body) {
    dtls_record_header record;
    if (!record.look(datagram) || record.epoch || record.version != tls_version::dtls_1_0 ||
        record.type != static_cast<uint8_t>(tls_content::handshake))
        return false;
    body = datagram.copy_head(dtls_record_header::size + record.length);
    body.drop_head(dtls_record_header::size);
    return message.get_head(body);
}

bool dtls::is_client_hello(const packet& datagram) {
    dtls_fragment_header message;
    packet body;
    return look_message(datagram, message, body) && message.type == tls_message::client_hello;
}

// A client changes its role at once, because some peers never do. If both sides have changed, each
// gets a HelloVerifyRequest from the other. Then the side with the greater cookie becomes the
// client again.
bool dtls::must_change_role(const packet& datagram, const ip_addr& peer_addr, uint16_t peer_port) {
    dtls_fragment_header message;
    packet body;
    if (!context_ || !look_message(datagram, message, body))
        return false;
    if (state_ == state::client_hello_sent)
        // Once our hello is answered, our role is settled.
        return message.type == tls_message::client_hello && !buffers_->next();
    return state_ == state::server_listening && message.type == tls_message::hello_verify_request &&
           context_->read_hello_verify_request(body) &&
           std::ranges::lexicographical_compare(context_->client_hello.cookie,
                                                cookie_for({peer_addr, peer_port}));
}

// In all other states, the engine waits for a result from its owner, or expects no more messages.
void dtls::continue_handshake(const sender& from) {
    if (state_ == state::client_hello_sent)
        read_server_flight(from);
    else if (state_ == state::server_listening)
        read_client_hello(from);
    else if (state_ == state::server_hello_sent)
        read_client_flight();
    else if (expects_finished())
        read_finished();
}

bool dtls::expects_finished() const {
    return state_ == state::client_finishing || state_ == state::client_resuming ||
           state_ == state::server_finishing || state_ == state::server_resuming;
}

// The peer's Finished may arrive before the handshake has derived the keys that protect it.
void dtls::process_change_cipher_spec() {
    if (read_.epoch || !read_.change_cipher_spec || !read_.next_epoch)
        return;
    if (state_ == state::client_hello_sent && has(0, tls_message::server_hello))
        resume_as_client();
    if (!expects_finished())
        return;
    trace_("Read ChangeCipherSpec");
    read_.session = context_->create_session(tls_direction::read);
    ++read_.epoch;
    advance(0); // drops unprotected messages
    const packet waiting = std::exchange(read_.next_epoch, {});
    const sender from = peer_.value_or(sender{});
    recv(waiting, from.addr, from.port);
}

bool dtls::read_certificate(uint32_t slot) {
    trace_("Read Certificate");
    const bool usable =
        context_->read_certificate(take(slot)) && !context_->peer_certificates.empty() &&
        certificates_ &&
        certificates_->get_certificate_info(context_->peer_certificates, context_->peer) &&
        context_->peer.key;
    if (!usable)
        refuse("Read Certificate FAILED");
    return usable;
}

bool dtls::read_use_srtp_answer() {
    if (!srtp_ || srtp_->read_use_srtp_answer(context_->server_hello.extensions))
        return true;
    // The exact text of the trace: without a CertificateRequest, it has two blanks.
    const bool certificate_requested = has(2, tls_message::certificate_request);
    trace_("DTLS-SRTP FAILED %s(invalid response from server)", certificate_requested ? "" : " ");
    close(dtls_error::use_srtp);
    return false;
}

rsa_private_key dtls::own_key() const {
    return certificates_ ? certificates_->get_device_key() : rsa_private_key();
}

// ---- Flights and Finished

void dtls::send_flight() {
    for (const packet& datagram : writer_->flight())
        user_.send(user_context_, datagram);
    user_.timer_start(user_context_, writer_->timeout());
}

void dtls::write_finished() {
    trace_("Write ChangeCipherSpec");
    writer_->write_change_cipher_spec();
    trace_("Write Finished");
    writer_->write_handshake_message(tls_message::finished, context_->write_finished());
    send_flight();
}

template <class Digest>
static bool is_digest(byte_view fingerprint, const packet& certificate) {
    return same_secret(fingerprint, digest_of<Digest>(certificate));
}

// The length of the fingerprint determines the digest.
static bool check_fingerprint(const certificate_chain& certificates, byte_view expected) {
    if (expected.empty())
        return true;
    if (certificates.empty())
        return false;
    const packet& certificate = certificates[0];
    switch (expected.size()) {
    case md5::size:
        return is_digest<md5>(expected, certificate);
    case sha1::size:
        return is_digest<sha1>(expected, certificate);
    case sha224::size:
        return is_digest<sha224>(expected, certificate);
    case sha256::size:
        return is_digest<sha256>(expected, certificate);
    case sha384::size:
        return is_digest<sha384>(expected, certificate);
    case sha512::size:
        return is_digest<sha512>(expected, certificate);
    }
    return false;
}

void dtls::read_finished() {
    if (!read_.epoch || !has(0, tls_message::finished))
        return;
    trace_("Read Finished");
    const tls_handshake_hash before = context_->transcript.hash();
    if (!context_->read_finished(take(0), before))
        return refuse("Read Finished FAILED");
    advance(1);
    writer_->clear_flight();
    const bool answer = state_ == state::server_finishing || state_ == state::client_resuming;
    state_ = state::connected;
    if (answer)
        write_finished();
    else
        user_.timer_stop(user_context_);

    if (!context_->is_resumed()) {
        if (!check_fingerprint(context_->peer_certificates, peer_fingerprint_)) {
            trace_("Disconnect (fingerprint mismatch)");
            return close(dtls_error::fingerprint);
        }
        const octets& id = context_->session_id();
        trace_("Store session %.*H", id.size(), id);
        user_.save_session({id, context_->secrets.master()});
    }
    trace_("Connected");
    user_.connected(user_context_);
    if (state_ == state::connected)
        report_use_srtp();
}

void dtls::report_use_srtp() {
    if (!srtp_)
        return;
    const std::optional<dtls_srtp_keys> keys = srtp_->derive_keys(*context_);
    srtp_.reset();
    user_.use_srtp_result(user_context_, keys ? &keys->local : nullptr,
                          keys ? &keys->remote : nullptr);
}

} // namespace tarv_os
