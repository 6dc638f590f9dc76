// The messages of a handshake, in their order.
#include "common/protocol/tls/tls_record_layer.h"
#include "common/protocol/tls/tls_socket.h"
#include "common/protocol/tls/tls_socket_provider.h"

namespace tarv_os {

bool tls_record_layer::has_option(uint32_t option) const {
    return socket_.options & option;
}

void tls_record_layer::write_handshake(packet body, tls_message type, flush when) {
    tls_handshake_header{type, static_cast<uint32_t>(body.length())}.put_head(body);
    context_.transcript.add(body);
    write_records(std::move(body), tls_content::handshake, when);
}

void tls_record_layer::finish() {
    change_write_cipher();
    write_handshake(context_.write_finished(), tls_message::finished, flush::now);
}

void tls_record_layer::recv_message(tls_message type, packet message) {
    // CertificateVerify and Finished authenticate the messages before them, but not themselves.
    const tls_handshake_hash before = context_.transcript.hash();
    if (type == tls_message::client_hello && expects_client_hello())
        context_.transcript.restart();
    if (type != tls_message::hello_request)
        context_.transcript.add(sslv2_hello_ ? sslv2_hello_ : message);
    message.drop_head(4);

    switch (type) {
    case tls_message::hello_request:
        return recv_hello_request();
    case tls_message::client_hello:
        return recv_client_hello(message);
    case tls_message::server_hello:
        return recv_server_hello(message);
    case tls_message::certificate:
        return recv_certificate(message);
    case tls_message::certificate_request:
        if (is_server())
            break;
        return context_.read_certificate_request();
    case tls_message::server_hello_done:
        return recv_server_hello_done(message);
    case tls_message::certificate_verify:
        return recv_certificate_verify(std::move(message), before);
    case tls_message::client_key_exchange:
        return recv_client_key_exchange(std::move(message));
    case tls_message::finished:
        return recv_finished(message, before);
    case tls_message::hello_verify_request:
        break;
    }
    send_alert(tls_alert::unexpected_message);
}

// ---- Hellos

// Discards the state of the previous handshake.
void tls_record_layer::begin_handshake() {
    context_.begin_handshake();
    certificate_verified_ = false;
    socket_.handshake_started();
}

bool tls_record_layer::renegotiates() const {
    return awaited_ == awaited::renegotiation && context_.renegotiation.peer_is_secure();
}

// A ClientHello in the middle of a handshake must not restart the digests.
bool tls_record_layer::expects_client_hello() const {
    return is_server() && (awaited_ == awaited::hello || renegotiates());
}

void tls_record_layer::recv_hello_request() {
    if (is_server())
        return send_alert(tls_alert::unexpected_message);
    if (!renegotiates())
        return send_alert(tls_alert::no_renegotiation);
    if (!count_idle_message())
        return send_alert(tls_alert::unexpected_message);
    send_client_hello();
}

void tls_record_layer::send_client_hello() {
    begin_handshake();
    provider_.load_session(socket_, {}, context_);
    if (!has_option(socket_option::tls_no_renegotiation))
        context_.renegotiation.add_to(context_.client_hello);
    write_handshake(context_.write_client_hello(), tls_message::client_hello, flush::now);
    awaited_ = awaited::hello;
}

void tls_record_layer::recv_client_hello(const packet& body) {
    if (!expects_client_hello())
        return send_alert(tls_alert::no_renegotiation);
    if (!count_idle_message())
        return send_alert(tls_alert::unexpected_message);
    begin_handshake();
    const tls_alert alert = context_.read_client_hello(body);
    if (alert != tls_alert::none)
        return send_alert(alert);
    if (!has_option(socket_option::tls_no_renegotiation) &&
        !context_.renegotiation.accept_client(context_.client_hello,
                                              context_.server_hello.extensions))
        return send_alert(tls_alert::handshake_failure);

    const octets& offered = context_.client_hello.session_id;
    if (!offered.empty() && provider_.load_session(socket_, offered, context_) &&
        context_.resume()) {
        write_handshake(context_.write_server_hello(), tls_message::server_hello);
        context_.derive_keys();
        finish();
        awaited_ = awaited::change_cipher_spec;
        return;
    }
    write_handshake(context_.write_server_hello(), tls_message::server_hello);
    write_handshake(context_.write_certificate(own_certificates()), tls_message::certificate);
    if (has_option(socket_option::tls_mutual))
        write_handshake(context_.write_certificate_request(), tls_message::certificate_request);
    write_handshake(tls_write_server_hello_done(), tls_message::server_hello_done, flush::now);
    awaited_ = awaited::key_exchange;
}

void tls_record_layer::recv_server_hello(const packet& body) {
    if (is_server() || awaited_ != awaited::hello)
        return send_alert(tls_alert::unexpected_message);
    if (!context_.read_server_hello(body))
        return send_alert(tls_alert::decode_error);
    if (!has_option(socket_option::tls_no_renegotiation) &&
        !context_.renegotiation.accept_server(context_.server_hello.extensions))
        return send_alert(tls_alert::handshake_failure);

    if (context_.resume()) {
        context_.derive_keys();
        awaited_ = awaited::change_cipher_spec;
    } else {
        context_.adopt_new_session();
        awaited_ = awaited::certificate;
    }
}

// ---- Certificates

certificate_chain tls_record_layer::own_certificates() {
    certificate_manager* store = provider_.certificates();
    if (!store)
        return {};
    const text& domain = context_.domain;
    return domain ? store->get_domain_cert(domain.c_str()) : store->get_device_cert();
}

rsa_private_key tls_record_layer::own_key() {
    certificate_manager* store = provider_.certificates();
    if (!store)
        return {};
    const text& domain = context_.domain;
    return domain ? store->get_domain_key(domain.c_str()) : store->get_device_key();
}

x509_result tls_record_layer::verify_peer_certificate() {
    certificate_manager* store = provider_.certificates();
    if (!store || !store->get_certificate_info(context_.peer_certificates, context_.peer))
        return x509_result::bad_certificate;
    if (has_option(socket_option::tls_unchecked))
        return x509_result::ok;
    const x509_result result =
        store->validate(context_.peer_certificates, has_option(socket_option::tls_connect_untrusted)
                                                        ? x509_check::lenient
                                                        : x509_check::strict);
    context_.peer.trusted = result == x509_result::ok;
    return result;
}

static tls_alert alert_for(x509_result result) {
    switch (result) {
    case x509_result::ok:
        return tls_alert::none;
    case x509_result::unknown_ca:
        return tls_alert::unknown_ca;
    case x509_result::unsupported_certificate:
        return tls_alert::unsupported_certificate;
    case x509_result::certificate_revoked:
        return tls_alert::certificate_revoked;
    case x509_result::certificate_expired:
        return tls_alert::certificate_expired;
    case x509_result::undefined_error:
    case x509_result::internal_error:
        return tls_alert::internal_error;
    case x509_result::bad_certificate:
        break;
    }
    return tls_alert::bad_certificate;
}

void tls_record_layer::recv_certificate(const packet& body) {
    const bool of_client = awaited_ == awaited::key_exchange;
    if (of_client ? !context_.certificate_requested() : awaited_ != awaited::certificate)
        return send_alert(tls_alert::unexpected_message);
    x509_result result = x509_result::ok; // a client may have none, which is checked later
    if (!context_.read_certificate(body))
        result = x509_result::bad_certificate;
    else if (!context_.peer_certificates.empty())
        result = verify_peer_certificate();
    if (result != x509_result::ok && !has_option(socket_option::tls_connect_untrusted))
        return send_alert(alert_for(result));
    // In a renegotiation, the server must keep its key: the user of the socket has approved only
    // the certificate of the first handshake.
    const rsa_public_key& key = context_.peer.key;
    if (!of_client && known_server_ && !(key && key.der().equal(known_server_.der())))
        return send_alert(tls_alert::bad_certificate);
    if (!of_client)
        awaited_ = awaited::hello_done;
}

// ---- Keys

void tls_record_layer::recv_server_hello_done(const packet& body) {
    if (awaited_ == awaited::certificate)
        return send_alert(tls_alert::handshake_failure);
    if (awaited_ != awaited::hello_done)
        return send_alert(tls_alert::unexpected_message);
    if (!tls_read_server_hello_done(body))
        return send_alert(tls_alert::decode_error);

    certificate_chain own;
    if (context_.certificate_requested()) {
        if (!has_option(socket_option::tls_no_client_cert))
            own = own_certificates();
        write_handshake(context_.write_certificate(own), tls_message::certificate);
    }
    packet secret = context_.write_client_key_exchange();
    if (!secret)
        return send_alert(tls_alert::handshake_failure);
    write_handshake(std::move(secret), tls_message::client_key_exchange);
    if (!own.empty()) {
        packet signature = context_.write_certificate_verify(own_key());
        if (!signature)
            return send_alert(tls_alert::handshake_failure);
        write_handshake(std::move(signature), tls_message::certificate_verify);
    }
    context_.derive_keys();
    finish();
    provider_.store_session(socket_, context_);
    awaited_ = awaited::change_cipher_spec;
}

void tls_record_layer::recv_client_key_exchange(packet body) {
    if (awaited_ != awaited::key_exchange)
        return send_alert(tls_alert::unexpected_message);
    if (!context_.read_client_key_exchange(std::move(body), own_key()))
        return send_alert(tls_alert::decode_error);
    awaited_ = awaited::change_cipher_spec;
}

void tls_record_layer::recv_certificate_verify(packet body, const tls_handshake_hash& before) {
    if (!is_server() || !context_.certificate_requested() || context_.is_resumed() ||
        awaited_ != awaited::change_cipher_spec || certificate_verified_)
        return send_alert(tls_alert::unexpected_message);
    certificate_verified_ = context_.read_certificate_verify(std::move(body), before);
    if (!certificate_verified_)
        send_alert(tls_alert::decode_error);
}

// ---- Finished

void tls_record_layer::recv_finished(const packet& body, const tls_handshake_hash& before) {
    if (awaited_ != awaited::finished)
        return send_alert(tls_alert::unexpected_message);
    if (!context_.read_finished(body, before))
        return send_alert(tls_alert::decode_error);
    if (is_server() != context_.is_resumed()) // the peer's Finished came first, so ours follows
        finish();
    if (is_server())
        provider_.store_session(socket_, context_);
    else
        known_server_ = context_.peer.key;
    awaited_ = awaited::renegotiation;
    application_data_allowed_ = true;
    socket_.handshake_done();
}

} // namespace tarv_os
