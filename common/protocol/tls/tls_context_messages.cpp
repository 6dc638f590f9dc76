// The bodies of the handshake messages (RFC 2246, section 7.4; RFC 4347, section 4.3.2).
#include "common/protocol/tls/tls_context.h"

#include "common/lib/crypto/hmac.h"
#include "common/lib/crypto/random.h"
#include "common/os/kernel.h"

#include <algorithm>

namespace tarv_os {

static constexpr uint16_t own_suites[] = {tls_suite::rsa_aes256, tls_suite::rsa_aes128,
                                          tls_suite::rsa_3des}; // the best first
static constexpr uint16_t renegotiation_info_scsv = 0xff;

// ---- Parts of the hellos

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

// Values behind their length of one byte.
static void write_short(byte_writer& out, const octets& value) {
    out.u8(static_cast<uint8_t>(value.size())).bytes(value);
}

static bool read_short(byte_reader& in, octets& value) {
    uint8_t length;
    byte_view bytes;
    if (!in.u8(length) || !in.bytes(length, bytes))
        return false;
    value = octets(bytes);
    return true;
}

static void write_extensions(byte_writer& out, const tls_extensions& list) {
    if (list.empty())
        return;
    std::vector<uint8_t> all;
    byte_writer to(all);
    for (const tls_extension& e : list)
        to.u16(e.type).u16(static_cast<uint16_t>(e.data.length())).bytes(e.data.str());
    out.u16(static_cast<uint16_t>(all.size())).bytes(all);
}

// Fewer bytes than `least` behind the last one are not looked at.
static bool read_extensions(byte_reader& in, tls_extensions& list, size_t least) {
    list.clear();
    if (in.left().size() < 3)
        return true;
    uint16_t total, type, length;
    byte_view data;
    if (!in.u16(total) || total != in.left().size())
        return false;
    while (in.left().size() >= least) {
        if (!in.u16(type) || !in.u16(length) || !in.bytes(length, data))
            return false;
        list.push_back({type, packet(data)});
    }
    return true;
}

static bool contains(byte_view suites, uint16_t wanted) {
    uint16_t suite;
    for (byte_reader in(suites); in.u16(suite);)
        if (suite == wanted)
            return true;
    return false;
}

// ---- Hellos

packet tls_context::write_client_hello() {
    client_version = dtls ? tls_version::dtls_1_0 : tls_version::tls_1_1;
    if (!dtls || !cookie) // the second hello of DTLS differs only in the cookie
        randoms.client = make_random();
    std::vector<uint8_t> body;
    byte_writer out(body);
    out.u16(client_version).bytes(randoms.client);
    write_short(out, session_id);
    if (dtls)
        write_short(out, cookie);
    out.u16(static_cast<uint16_t>(2 * (std::size(own_suites) + renegotiation.told_by_suite())));
    for (const uint16_t own : own_suites)
        out.u16(own);
    if (renegotiation.told_by_suite())
        out.u16(renegotiation_info_scsv);
    out.u8(1).u8(0); // no compression
    write_extensions(out, client_hello_extensions);
    return packet(body);
}

tls_alert tls_context::read_client_hello(const packet& body) {
    const std::string bytes = body.str();
    byte_reader in(bytes);
    if (bytes.size() < (dtls ? 39 : 38))
        return tls_alert::decode_error;
    byte_view random;
    in.u16(client_version);
    if (dtls ? client_version != tls_version::dtls_1_0 : client_version < tls_version::tls_1_0)
        return tls_alert::protocol_version;
    in.bytes(randoms.client.size(), random);
    std::ranges::copy(random, randoms.client.begin());
    if (!read_short(in, peer_session_id) || (dtls && !read_short(in, cookie)))
        return tls_alert::decode_error;

    uint16_t suites_length;
    byte_view suites;
    if (!in.u16(suites_length) || !in.bytes(suites_length, suites))
        return tls_alert::decode_error;
    renegotiation.set_told_by_suite(contains(suites, renegotiation_info_scsv));
    const auto chosen =
        std::ranges::find_if(own_suites, [&](uint16_t own) { return contains(suites, own); });
    if (chosen == std::end(own_suites))
        return tls_alert::handshake_failure;

    octets compressions;
    if (!read_short(in, compressions) || !read_extensions(in, client_hello_extensions, 5))
        return tls_alert::decode_error;
    suite = *chosen;
    version = dtls ? client_version : std::min<uint16_t>(client_version, tls_version::tls_1_1);
    hello_seen = true;
    return tls_alert::none;
}

bool tls_context::read_hello_verify_request(const packet& body) {
    const std::string bytes = body.str();
    byte_reader in(bytes);
    uint16_t server_version;
    return in.u16(server_version) && server_version == tls_version::dtls_1_0 &&
           read_short(in, cookie) && in.left().empty();
}

packet tls_context::write_server_hello() {
    randoms.server = make_random();
    if (mode != tls_mode::resumed)
        session_id = make_session_id();
    std::vector<uint8_t> body;
    byte_writer out(body);
    out.u16(version).bytes(randoms.server);
    write_short(out, session_id);
    out.u16(suite).u8(0);
    write_extensions(out, server_hello_extensions);
    return packet(body);
}

bool tls_context::read_server_hello(const packet& body) {
    const std::string bytes = body.str();
    byte_reader in(bytes);
    uint16_t chosen_version, chosen_suite;
    uint8_t compression;
    byte_view random;
    if (!in.u16(chosen_version) || !in.bytes(randoms.server.size(), random) ||
        !read_short(in, peer_session_id) || !in.u16(chosen_suite) || !in.u8(compression))
        return false;
    std::ranges::copy(random, randoms.server.begin());
    const bool known_version =
        dtls ? chosen_version == tls_version::dtls_1_0
             : chosen_version == tls_version::tls_1_0 || chosen_version == tls_version::tls_1_1;
    if (!known_version || std::ranges::count(own_suites, chosen_suite) == 0 || compression)
        return false;
    version = chosen_version;
    suite = chosen_suite;
    hello_seen = true;
    return read_extensions(in, server_hello_extensions, 3);
}

// ---- Certificates

packet tls_context::write_certificate(const certificate_chain& chain) const {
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

packet tls_context::write_certificate_request() const {
    constexpr uint8_t body[] = {1, 1, 0, 0}; // one type, signatures by RSA, and any authority
    return packet(body);
}

void tls_context::read_certificate_request() {
    client_certificate_requested = true;
}

// ---- Keys

packet tls_context::write_client_key_exchange() {
    if (!peer.key)
        return {};
    secrets.create_pre_master(client_version);
    packet ciphertext = rsa_encrypt_packet(packet(secrets.pre_master()), peer.key);
    return ciphertext ? tls_write_value(std::move(ciphertext)) : packet();
}

bool tls_context::read_client_key_exchange(packet body, const rsa_private_key& key) {
    if (!key || !tls_read_value(body) || body.length() > packet::max_buffer)
        return false;
    secrets.substitute_pre_master(body, key);
    if (tls_secrets::fit_into(body, key))
        take_pre_master_secret(rsa_decrypt_packet(body, key));
    return true;
}

packet tls_context::write_certificate_verify(const rsa_private_key& key) {
    packet signature = rsa_sign(packet(transcript.hash()), key);
    if (!signature)
        return {};
    certificate_verified = true;
    return tls_write_value(std::move(signature));
}

bool tls_context::read_certificate_verify(packet body) const {
    return tls_read_value(body) && rsa_verify(packet(stored_hash), body, peer.key);
}

// ---- Finished

packet tls_context::write_finished() {
    const bool server = role == tls_role::server;
    compute_verify_data(server ? "server finished" : "client finished");
    renegotiation.finished(server, verify_data_);
    return packet(verify_data_);
}

bool tls_context::read_finished(const packet& body) {
    if (!same_secret(body.str(), verify_data_))
        return false;
    renegotiation.finished(role != tls_role::server, verify_data_);
    return true;
}

} // namespace tarv_os
