// The server's side of the DTLS handshake.
#include "common/protocol/tls/dtls.h"

#include "common/lib/crypto/digest.h"
#include "common/lib/crypto/hmac.h"

namespace tarv_os {

void dtls::read_client_hello(const sender& from) {
    // A client that repeats its hello with the cookie may continue its message numbers.
    const uint32_t slot = has(0, tls_message::client_hello) ? 0 : 1;
    if (!has(slot, tls_message::client_hello))
        return;
    context_->transcript.restart();
    trace_("Read ClientHello");
    const tls_alert alert = context_->read_client_hello(take(slot));
    if (alert != tls_alert::none) {
        trace_("Read ClientHello FAILED %s", tls_alert_text(alert));
        return close(dtls_error::handshake);
    }

    const bool with_cookie = !(options_ & dtls_option::no_cookie);
    if (with_cookie) {
        const auto cookie = cookie_for(from);
        if (!same_secret(context_->client_hello.cookie, cookie))
            return write_hello_verify_request({cookie.data(), cookie.size()});
    }
    if (srtp_)
        srtp_->select_use_srtp(context_->client_hello.extensions,
                               context_->server_hello.extensions);
    peer_ = from;
    writer_->number_messages_from(with_cookie ? 1 : 0);
    advance(slot + 1);

    const octets& id = context_->client_hello.session_id;
    const std::optional<tls_secret> master_secret = user_.resume_session(id);
    if (master_secret && !id.empty())
        resume_as_server(*master_secret);
    else
        write_server_flight();
}

// The cookie makes it unnecessary to store anything about a client before it has proved its
// address.
std::array<uint8_t, sha256::size> dtls::cookie_for(const sender& client) const {
    std::vector<uint8_t> known(client.addr.bytes.begin(), client.addr.bytes.end());
    for (int shift = 0; shift < 16; shift += 8)
        known.push_back(static_cast<uint8_t>(client.port >> shift));
    for (int shift = 0; shift < 32; shift += 8)
        known.push_back(static_cast<uint8_t>(cookie_secret_ >> shift));
    return digest_of<sha256>(known);
}

void dtls::request_hello(const ip_addr& client_addr, uint16_t client_port) {
    const auto cookie = cookie_for({client_addr, client_port});
    write_hello_verify_request({cookie.data(), cookie.size()});
}

void dtls::write_hello_verify_request(packet cookie) {
    buffers_->reset(0);
    trace_("Write HelloVerifyRequest");
    user_.send(user_context_, writer_->write_hello_verify_request(std::move(cookie)));
}

void dtls::resume_as_server(const tls_secret& master_secret) {
    state_ = state::server_resuming;
    context_->set_saved_session({context_->client_hello.session_id, master_secret});
    context_->resume();
    trace_("Resume session %.*H", context_->session_id().size(), context_->session_id());
    trace_("Write ServerHello");
    writer_->write_handshake_message(tls_message::server_hello, context_->write_server_hello());
    context_->derive_keys();
    write_finished();
}

void dtls::write_server_flight() {
    state_ = state::server_hello_sent;
    trace_("Write ServerHello");
    writer_->write_handshake_message(tls_message::server_hello, context_->write_server_hello());
    trace_("Write Certificate");
    writer_->write_handshake_message(tls_message::certificate,
                                     context_->write_certificate(own_certificates_));
    if (!(options_ & dtls_option::no_client_certificate)) {
        trace_("Write CertificateRequest");
        writer_->write_handshake_message(tls_message::certificate_request,
                                         context_->write_certificate_request());
    }
    trace_("Write ServerHelloDone");
    writer_->write_handshake_message(tls_message::server_hello_done, tls_write_server_hello_done());
    send_flight();
}

// The client's flight is ClientKeyExchange or, if the server has requested a certificate,
// Certificate, ClientKeyExchange and CertificateVerify.
void dtls::read_client_flight() {
    const bool with_certificate = context_->certificate_requested();
    const uint32_t key_exchange = with_certificate ? 1 : 0;
    if (!has(key_exchange, tls_message::client_key_exchange))
        return;
    if (with_certificate && (!has(0, tls_message::certificate) ||
                             !has(2, tls_message::certificate_verify) || !read_certificate(0)))
        return;
    trace_("Decrypt ClientKeyExchange");
    packet secret = take(key_exchange);
    if (!tls_read_value(secret))
        return refuse("Decrypt ClientKeyExchange FAILED (length)");
    rsa_private_key key = own_key();
    if (!key)
        return refuse("Decrypt ClientKeyExchange FAILED (no key)");
    context_->secrets.substitute_pre_master(secret, key);
    state_ = state::server_decrypting;
    if (!tls_secrets::may_be_secret(secret, key))
        return rsa_decrypt_result({});
    user_.rsa_decrypt(user_context_, std::move(secret), std::move(key));
}

void dtls::expect_client_finished() {
    state_ = state::server_finishing;
    context_->derive_keys();
    advance(context_->certificate_requested() ? 3 : 1);
    process_change_cipher_spec(); // the ChangeCipherSpec may have arrived already
}

// ---- RSA results

void dtls::rsa_decrypt_result(packet message) {
    if (state_ != state::server_decrypting)
        return trace_("Unexpected RSA decrypt result");
    trace_("Read ClientKeyExchange");
    context_->set_pre_master_secret(message);
    if (!context_->certificate_requested())
        return expect_client_finished();

    state_ = state::server_verifying;
    trace_("Check CertificateVerify");
    const tls_handshake_hash before = context_->transcript.hash();
    packet signature = take(2);
    if (!tls_read_value(signature))
        return refuse("Check CertificateVerify FAILED (length)");
    user_.rsa_verify(user_context_, packet(before), std::move(signature), context_->peer.key);
}

void dtls::rsa_verify_result(bool good) {
    if (state_ != state::server_verifying)
        return trace_("Unexpected RSA verify result");
    if (!good)
        return refuse("Check CertificateVerify FAILED (signature)");
    trace_("Read CertificateVerify");
    expect_client_finished();
}

} // namespace tarv_os
