#include "common/protocol/inet/ip6/nd/icmp6_message.h"

#include "common/protocol/inet/core/checksum.h"

namespace tarv_os {

bool has_icmp6_checksum(const ip6_header& header, const packet& message) {
    return !pseudo_header{true, header.src, header.dst, ip_protocol::icmp6}.checksum(message);
}

bool send_icmp6(ip6_api& stack, ip_envelope envelope, const icmp_header& header, packet body,
                uint8_t marks) {
    envelope.protocol = ip_protocol::icmp6;
    put_header(body, header);
    store_checksum(
        body, icmp_header::checksum_offset,
        pseudo_header{true, envelope.src, envelope.dst, envelope.protocol}.checksum(body));
    return stack.send(envelope, std::move(body), marks);
}

namespace {

enum nd_option : uint8_t {
    source_mac_option = 1,
    target_mac_option,
    prefix_option,
    redirected_option,
    mtu_option
};
constexpr int option_unit = 8;
constexpr int most_options = 13;

// True if a message of the type is searched for the option.
bool searches_for(uint8_t type, uint8_t option) {
    if (option == prefix_option)
        return type == icmp6_type::router_advertisement;
    const bool has_target_mac = type >= icmp6_type::neighbour_advertisement;
    return option == target_mac_option ? has_target_mac : !has_target_mac;
}

bool read_prefix(byte_reader in, nd_prefix& read) {
    uint8_t flags = 0;
    const bool whole = in.u8(read.length) && in.u8(flags) && in.u32(read.lifetimes.valid) &&
                       in.u32(read.lifetimes.preferred) && in.skip(4) && in.copy(read.prefix.bytes);
    read.on_link = flags & 0x80;
    read.autonomous = flags & 0x40;
    return whole && in.left().empty();
}

void write_prefix(byte_writer& out, const nd_prefix& prefix) {
    out.u8(prefix_option).u8(4).u8(prefix.length).u8(prefix.on_link << 7 | prefix.autonomous << 6);
    out.u32(prefix.lifetimes.valid)
        .u32(prefix.lifetimes.preferred)
        .u32(0)
        .bytes(prefix.prefix.bytes);
}

// The numbers that traces show for an invalid option of each type.
struct option_failures {
    int repeated, malformed;
};
constexpr option_failures failures_of[] = {{0, 2022}, {2026, 2028}, {2034, 2036},
                                           {0, 2046}, {2057, 2062}, {2070, 2072}};

} // namespace

// ---- Reading

bool nd_message::read_fixed(const icmp_header& header, byte_reader& in) {
    type = header.type;
    const uint32_t word = header.parameter;
    if (type == icmp6_type::router_advertisement) {
        hop_limit = static_cast<uint8_t>(word >> 24);
        managed = word & 0x800000;
        other_configuration = word & 0x400000;
        router_lifetime = static_cast<uint16_t>(word);
        return in.u32(reachable_ms) && in.u32(retrans_ms);
    }
    if (type == icmp6_type::neighbour_advertisement) {
        from_router = word & 0x80000000;
        solicited = word & 0x40000000;
        overrides = word & 0x20000000;
    }
    return type == icmp6_type::router_solicitation ||
           (in.copy(target.bytes) && (type != icmp6_type::redirect || in.copy(destination.bytes)));
}

int nd_message::read_options(byte_reader in) {
    std::array<bool, std::size(failures_of)> seen{};
    for (int count = 1; !in.left().empty(); ++count) {
        uint8_t option, units;
        if (!in.u8(option) || !in.u8(units))
            return 2022;
        if (!units)
            return 2023;
        const size_t known = option < seen.size() ? option : 0;
        if (std::exchange(seen[known], true) && failures_of[known].repeated)
            return failures_of[known].repeated;
        byte_view bytes;
        bool sound = in.bytes((option == mtu_option ? 1 : units) * option_unit - 2, bytes);
        byte_reader body(bytes);
        if (option == mtu_option)
            sound = body.skip(2) && body.u32(mtu.emplace());
        else if (option == prefix_option && searches_for(type, option))
            sound = read_prefix(body, prefixes.emplace_back());
        else if ((option == source_mac_option || option == target_mac_option) &&
                 searches_for(type, option))
            sound = units == 1 &&
                    body.copy((option == source_mac_option ? source_mac : target_mac).emplace());
        if (!sound)
            return failures_of[known].malformed;
        if (count > most_options)
            return 2083;
    }
    return 0;
}

// ---- Writing

icmp_header nd_message::header() const {
    if (type == icmp6_type::router_advertisement)
        return {type, 0,
                uint32_t{hop_limit} << 24 | managed << 23 | other_configuration << 22 |
                    router_lifetime};
    return {type, 0, uint32_t{from_router} << 31 | solicited << 30 | overrides << 29};
}

packet nd_message::body() const {
    std::vector<uint8_t> bytes;
    byte_writer out(bytes);
    if (type == icmp6_type::router_advertisement)
        out.u32(reachable_ms).u32(retrans_ms);
    else if (type != icmp6_type::router_solicitation)
        out.bytes(target.bytes);
    if (type == icmp6_type::redirect) {
        const size_t padded = rounded_up(redirected.size(), option_unit);
        out.bytes(destination.bytes);
        out.u8(redirected_option).u8(1 + padded / option_unit).u48(0).bytes(redirected);
        out.number(padded - redirected.size(), 0);
    }
    if (source_mac)
        out.u8(source_mac_option).u8(1).bytes(*source_mac);
    if (target_mac)
        out.u8(target_mac_option).u8(1).bytes(*target_mac);
    if (mtu)
        out.u8(mtu_option).u8(1).u16(0).u32(*mtu);
    for (const nd_prefix& prefix : prefixes)
        write_prefix(out, prefix);
    return packet(bytes);
}

// ---- Traces

std::string nd_prefix::str() const {
    return lib_string("prefix=(la=%i%i valid=%is preferred=%is prefix=%a/%i)", on_link, autonomous,
                      lifetimes.valid, lifetimes.preferred, prefix, length);
}

std::string nd_message::str() const {
    if (type == icmp6_type::router_solicitation)
        return "rs=()";
    if (type == icmp6_type::router_advertisement)
        return lib_string("ra=(mo=%i%i lifetime=%is reachable=%ims retrans=%ims)", managed,
                          other_configuration, router_lifetime, reachable_ms, retrans_ms);
    if (type == icmp6_type::neighbour_solicitation)
        return lib_string("ns=(target=%a)", target);
    if (type == icmp6_type::neighbour_advertisement)
        return lib_string("na=(target=%a) (rso=%i%i%i)", target, from_router, solicited, overrides);
    return lib_string("rd=(target=%a dest=%a)", target, destination);
}

} // namespace tarv_os
