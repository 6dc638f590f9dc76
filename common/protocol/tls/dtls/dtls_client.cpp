// The client's side of the DTLS handshake.
#include "common/protocol/tls/dtls.h"

namespace tarv_os {

void dtls::start_client() {
    if (srtp_)
        srtp_->add_use_srtp_offer(context_->client_hello.extensions);
    state_ = state::client_hello_sent;
    const tls_saved_session saved = user_.get_session();
    if (!saved.id.empty())
        trace_("Try resume session %.*H", saved.id.size(), saved.id);
    context_->set_saved_session(saved);
    write_client_hello();
}

void dtls::write_client_hello() {
    trace_("Write ClientHello");
    writer_->write_handshake_message(tls_message::client_hello, context_->write_client_hello());
    send_flight();
}

void dtls::read_server_flight(const sender& from) {
    if (has(0, tls_message::hello_verify_request)) {
        trace_("Read HelloVerifyRequest");
        if (!context_->read_hello_verify_request(take(0)))
            return refuse("Read HelloVerifyRequest FAILED");
        context_->transcript.restart(); // leaves out this message, and the hello that it answers
        advance(1);
        writer_->clear_flight();
        return write_client_hello();
    }
    const bool certificate_requested = has(2, tls_message::certificate_request);
    const uint32_t last = certificate_requested ? 3 : 2;
    if (!has(0, tls_message::server_hello) || !has(1, tls_message::certificate) ||
        !has(last, tls_message::server_hello_done))
        return;

    if (!read_server_hello())
        return;
    context_->adopt_new_session();
    if (!read_use_srtp_answer() || !read_certificate(1))
        return;
    if (certificate_requested) {
        trace_("Read CertificateRequest");
        take(2);
        context_->read_certificate_request();
    }
    trace_("Read ServerHelloDone");
    if (!tls_read_server_hello_done(take(last)))
        return refuse("Read ServerHelloDone FAILED");

    state_ = state::client_encrypting;
    peer_ = from;
    advance(last + 1);
    writer_->clear_flight();
    if (certificate_requested) {
        trace_("Write Certificate");
        writer_->write_handshake_message(tls_message::certificate,
                                         context_->write_certificate(own_certificates_));
    }
    trace_("Calculate ClientKeyExchange");
    context_->secrets.create_pre_master(context_->client_hello.version);
    user_.rsa_encrypt(user_context_, packet(context_->secrets.pre_master()), context_->peer.key);
}

bool dtls::read_server_hello() {
    trace_("Read ServerHello");
    const bool good = context_->read_server_hello(take(0));
    if (!good)
        refuse("Read ServerHello FAILED");
    return good;
}

// Resumes a session: the server sends its ChangeCipherSpec right after its hello.
void dtls::resume_as_client() {
    if (!read_server_hello())
        return;
    if (!context_->resume())
        return refuse("Read ServerHello FAILED (resuming session failed)");
    if (!read_use_srtp_answer())
        return;
    state_ = state::client_resuming;
    const octets& id = context_->session_id();
    trace_("Resume session %.*H", id.size(), id);
    context_->derive_keys();
    advance(1);
}

// ---- RSA results

void dtls::rsa_encrypt_result(packet ciphertext) {
    if (state_ != state::client_encrypting)
        return trace_("Unexpected RSA encrypt result");
    if (!ciphertext)
        return refuse("Write ClientKeyExchange FAILED");
    trace_("Write ClientKeyExchange");
    writer_->write_handshake_message(tls_message::client_key_exchange,
                                     tls_write_value(std::move(ciphertext)));
    context_->derive_keys();
    if (!context_->certificate_requested()) {
        state_ = state::client_finishing;
        return write_finished();
    }
    state_ = state::client_signing;
    trace_("Sign CertificateVerify");
    const tls_handshake_hash hash = context_->transcript.hash();
    user_.rsa_sign(user_context_, packet(hash), own_key());
}

void dtls::rsa_sign_result(packet signature) {
    if (state_ != state::client_signing)
        return;
    if (!signature)
        return refuse("Write CertificateVerify FAILED");
    state_ = state::client_finishing;
    trace_("Write CertificateVerify");
    writer_->write_handshake_message(tls_message::certificate_verify,
                                     tls_write_value(std::move(signature)));
    write_finished();
}

} // namespace tarv_os
