#include "common/protocol/tls/tls_hello.h"

#include <algorithm>

namespace tarv_os {

static constexpr uint16_t own_suites[] = {tls_suite::rsa_aes256, tls_suite::rsa_aes128,
                                          tls_suite::rsa_3des}; // the best suite first
static constexpr uint16_t renegotiation_info_scsv = 0xff;

// Writes the length in one byte, then the value.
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

// ---- Extensions

const packet* tls_extension_find(const tls_extensions& list, uint16_t type) {
    const auto found = std::ranges::find(list, type, &tls_extension::type);
    return found == list.end() ? nullptr : &found->data;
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

// Fewer than `least` bytes after the last extension are ignored.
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

// ---- ClientHello

static bool contains(byte_view suites, uint16_t wanted) {
    uint16_t suite;
    for (byte_reader in(suites); in.u16(suite);)
        if (suite == wanted)
            return true;
    return false;
}

packet tls_client_hello::write(tls_transport over) const {
    std::vector<uint8_t> body;
    byte_writer out(body);
    out.u16(version).bytes(random);
    write_short(out, session_id);
    if (over == tls_transport::datagram)
        write_short(out, cookie);
    out.u16(static_cast<uint16_t>(2 * (std::size(own_suites) + renegotiation_suite)));
    for (const uint16_t own : own_suites)
        out.u16(own);
    if (renegotiation_suite)
        out.u16(renegotiation_info_scsv);
    out.u8(1).u8(0); // no compression
    write_extensions(out, extensions);
    return packet(body);
}

tls_alert tls_client_hello::read(const packet& body, tls_transport over) {
    const bool dtls = over == tls_transport::datagram;
    const std::string bytes = body.str();
    byte_reader in(bytes);
    if (bytes.size() < (dtls ? 39 : 38))
        return tls_alert::decode_error;
    byte_view random_bytes;
    in.u16(version);
    if (dtls ? version != tls_version::dtls_1_0 : version < tls_version::tls_1_0)
        return tls_alert::protocol_version;
    in.bytes(random.size(), random_bytes);
    std::ranges::copy(random_bytes, random.begin());
    if (!read_short(in, session_id) || (dtls && !read_short(in, cookie)))
        return tls_alert::decode_error;

    uint16_t suites_length;
    byte_view suites;
    if (!in.u16(suites_length) || !in.bytes(suites_length, suites))
        return tls_alert::decode_error;
    renegotiation_suite = contains(suites, renegotiation_info_scsv);
    const auto best =
        std::ranges::find_if(own_suites, [&](uint16_t own) { return contains(suites, own); });
    if (best == std::end(own_suites))
        return tls_alert::handshake_failure;
    suite = *best;

    octets compressions;
    if (!read_short(in, compressions) || !read_extensions(in, extensions, 5))
        return tls_alert::decode_error;
    return tls_alert::none;
}

// ---- ServerHello

packet tls_server_hello::write() const {
    std::vector<uint8_t> body;
    byte_writer out(body);
    out.u16(version).bytes(random);
    write_short(out, session_id);
    out.u16(suite).u8(0); // no compression
    write_extensions(out, extensions);
    return packet(body);
}

bool tls_server_hello::read(const packet& body, tls_transport over) {
    const std::string bytes = body.str();
    byte_reader in(bytes);
    uint16_t chosen_version, chosen_suite;
    uint8_t compression;
    byte_view random_bytes;
    if (!in.u16(chosen_version) || !in.bytes(random.size(), random_bytes) ||
        !read_short(in, session_id) || !in.u16(chosen_suite) || !in.u8(compression))
        return false;
    std::ranges::copy(random_bytes, random.begin());
    const bool known_version =
        over == tls_transport::datagram
            ? chosen_version == tls_version::dtls_1_0
            : chosen_version == tls_version::tls_1_0 || chosen_version == tls_version::tls_1_1;
    if (!known_version || std::ranges::count(own_suites, chosen_suite) == 0 || compression)
        return false;
    version = chosen_version;
    suite = chosen_suite;
    return read_extensions(in, extensions, 3);
}

} // namespace tarv_os
