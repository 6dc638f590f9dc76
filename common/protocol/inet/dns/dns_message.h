// Encoding and decoding of DNS messages (RFC 1035, section 4).
#pragma once

#include "common/protocol/inet/dns_event.h"

namespace tarv_os {

constexpr size_t dns_longest_message = 512;

struct dns_header {
    static constexpr size_t size = 12;
    enum flag : uint16_t {
        response = 0x8000,
        authoritative = 0x0400,
        truncated = 0x0200,
        recursion_desired = 0x0100,
        recursion_available = 0x0080,
    };

    uint16_t id = 0;
    uint16_t flags = 0;
    uint16_t questions = 0;
    // Number of records in the sections answer, authority, additional.
    std::array<uint16_t, 3> records{};

    bool read(byte_reader& in);
    void write(byte_writer& out) const;
    dns_result rcode() const { return static_cast<dns_result>(flags & 0xf); }
    std::string str() const;
};

// Encodes a query. Returns null for a name that DNS can't represent.
std::optional<packet> dns_encode_query(uint16_t id, std::string_view name, dns_type type,
                                       bool recursion);

// The records of the three sections of a response. Records of unknown types or with invalid data
// are left out. The result is null if the message is malformed.
using dns_sections = std::array<packet_list, 3>;
std::optional<dns_sections> dns_decode_response(byte_view message, const trace_switch& trace = {});

} // namespace tarv_os
