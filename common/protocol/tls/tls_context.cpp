#include "common/protocol/tls/tls_context.h"

#include "common/lib/crypto/hmac.h"
#include "common/lib/crypto/random.h"
#include "common/os/kernel.h"

#include <algorithm>

namespace tarv_os {

tls_context::tls_context(tls_transport over, tls_role role) : over_(over), role_(role) {
    server_hello.version =
        over == tls_transport::datagram ? tls_version::dtls_1_0 : tls_version::tls_1_0;
}

// ---- The session

// A server has already received the hello. It keeps the id of the last session, so that a failure
// removes that session.
void tls_context::begin_handshake() {
    resumed_ = certificate_requested_ = false;
    server_hello.extensions.clear();
    if (role_ == tls_role::server)
        return;
    session_id_ = {};
    client_hello = {};
    transcript.restart();
}

void tls_context::set_saved_session(const tls_saved_session& session) {
    session_id_ = session.id;
    secrets.resume(session.master_secret);
}

bool tls_context::resume() {
    const octets& named =
        role_ == tls_role::client ? server_hello.session_id : client_hello.session_id;
    resumed_ = !session_id_.empty() && session_id_ == named;
    return resumed_;
}

void tls_context::adopt_new_session() {
    session_id_ = server_hello.session_id;
}

// ---- Hellos

static tls_random make_random() {
    tls_random made;
    const auto date = static_cast<uint32_t>(kernel::get_date());
    std::ranges::copy(network_order(date), made.begin());
    random_bytes(std::span(made).subspan(4));
    return made;
}

static octets make_session_id() {
    static uint32_t counter = 0;
    std::vector<uint8_t> id(16);
    random_bytes(id, zero_bytes::excluded);
    byte_writer(id).u32(kernel::get_timestamp()).u32(counter++);
    return {id.data(), id.size()};
}

packet tls_context::write_client_hello() {
    client_hello.version =
        over_ == tls_transport::datagram ? tls_version::dtls_1_0 : tls_version::tls_1_1;
    client_hello.session_id = session_id_;
    if (!client_hello.cookie) // a hello with a cookie repeats the random value of the first
        client_hello.random = make_random();
    return client_hello.write(over_);
}

tls_alert tls_context::read_client_hello(const packet& body) {
    const tls_alert alert = client_hello.read(body, over_);
    if (alert != tls_alert::none)
        return alert;
    const bool dtls = over_ == tls_transport::datagram;
    server_hello.version = dtls ? client_hello.version
                                : std::min<uint16_t>(client_hello.version, tls_version::tls_1_1);
    server_hello.suite = client_hello.suite;
    return tls_alert::none;
}

bool tls_context::read_hello_verify_request(const packet& body) {
    const std::string bytes = body.str();
    byte_reader in(bytes);
    uint16_t server_version;
    uint8_t length;
    byte_view cookie;
    if (!in.u16(server_version) || server_version != tls_version::dtls_1_0 || !in.u8(length) ||
        !in.bytes(length, cookie) || !in.left().empty())
        return false;
    client_hello.cookie = octets(cookie);
    return true;
}

packet tls_context::write_server_hello() {
    server_hello.random = make_random();
    if (!resumed_)
        session_id_ = make_session_id();
    server_hello.session_id = session_id_;
    return server_hello.write();
}

bool tls_context::read_server_hello(const packet& body) {
    return server_hello.read(body, over_);
}

// ---- Certificates

packet tls_context::write_certificate(const certificate_chain& chain) {
    std::vector<uint8_t> all, body;
    byte_writer to(all), out(body);
    for (const packet& certificate : chain)
        to.u24(certificate.length()).bytes(certificate.str());
    out.u24(static_cast<uint32_t>(all.size())).bytes(all);
    return packet(body);
}

bool tls_context::read_certificate(const packet& body) {
    peer_certificates = {};
    peer = {};
    const std::string bytes = body.str();
    byte_reader in(bytes);
    uint32_t length = 0;
    if (!in.u24(length) || length != in.left().size())
        return false;
    while (in.left().size() > 3) {
        byte_view certificate;
        if (!in.u24(length) || !in.bytes(length, certificate))
            return false;
        peer_certificates.add(packet(certificate));
    }
    return true;
}

packet tls_context::write_certificate_request() {
    certificate_requested_ = true;
    constexpr uint8_t body[] = {1, 1, 0, 0}; // one type, signatures by RSA, and any authority
    return packet(body);
}

void tls_context::read_certificate_request() {
    certificate_requested_ = true;
}

// ---- Keys

void tls_context::set_pre_master_secret(const packet& decrypted) {
    // TLS 1.0 clients put different versions before the secret, so accept any version.
    const bool any_version = version() < tls_version::tls_1_1;
    secrets.set_pre_master(decrypted,
                           any_version ? std::nullopt : std::optional(client_hello.version));
}

bool tls_context::derive_keys() {
    if (version() <= tls_version::ssl_3_0)
        return false;
    if (!resumed_)
        secrets.derive_master(randoms());
    secrets.derive_keys(randoms(), server_hello.suite);
    return true;
}

std::unique_ptr<tls_session> tls_context::create_session(tls_direction direction) const {
    if (!secrets.has_keys() || role_ == tls_role::none)
        return tls::provider().create_session(tls_suite::null, version());
    const bool by_client = (role_ == tls_role::client) == (direction == tls_direction::write);
    return secrets.create_session(server_hello.suite, version(),
                                  by_client ? tls_secrets::records_of::client
                                            : tls_secrets::records_of::server);
}

packet tls_context::write_client_key_exchange() {
    if (!peer.key)
        return {};
    secrets.create_pre_master(client_hello.version);
    packet ciphertext = rsa_encrypt_packet(packet(secrets.pre_master()), peer.key);
    return ciphertext ? tls_write_value(std::move(ciphertext)) : packet();
}

bool tls_context::read_client_key_exchange(packet body, const rsa_private_key& key) {
    if (!key || !tls_read_value(body) || body.length() > packet::max_buffer)
        return false;
    secrets.substitute_pre_master(body, key);
    if (tls_secrets::may_be_secret(body, key))
        set_pre_master_secret(rsa_decrypt_packet(body, key));
    return true;
}

// ---- CertificateVerify and Finished

packet tls_context::write_certificate_verify(const rsa_private_key& key) const {
    packet signature = rsa_sign(packet(transcript.hash()), key);
    return signature ? tls_write_value(std::move(signature)) : packet();
}

bool tls_context::read_certificate_verify(packet body, const tls_handshake_hash& before) const {
    return tls_read_value(body) && rsa_verify(packet(before), body, peer.key);
}

tls_verify_data tls_context::compute_verify_data(tls_role sender,
                                                 const tls_handshake_hash& before) const {
    return secrets.make_verify_data(
        sender == tls_role::server ? "server finished" : "client finished", before);
}

packet tls_context::write_finished() {
    const tls_verify_data own = compute_verify_data(role_, transcript.hash());
    renegotiation.finished(role_, own);
    return packet(own);
}

bool tls_context::read_finished(const packet& body, const tls_handshake_hash& before) {
    const tls_role sender = role_ == tls_role::server ? tls_role::client : tls_role::server;
    const tls_verify_data expected = compute_verify_data(sender, before);
    if (!same_secret(body.str(), expected))
        return false;
    renegotiation.finished(sender, expected);
    return true;
}

} // namespace tarv_os
