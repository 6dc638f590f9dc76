// Events between a DNS resolver and its users.
#pragma once

#include "common/lib/str.h"
#include "common/protocol/inet/dns_record.h"

namespace tarv_os {

// The result of a DNS question. Codes below 16 come from the server, which may also send codes
// without a name here.
enum class dns_result : uint32_t {
    success = 0,
    format_error = 1,
    server_failure = 2,
    nxdomain = 3, // there is no such name
    not_implemented = 4,
    refused = 5,
    local_timeout = 16, // no server has answered
    local_error = 17,   // no server could be asked
};
const char* dns_result_name(dns_result result); // returns "" for other codes

// Asks for the IPv4 address of a host.
struct dns_event_gethostbyname {
    static constexpr event_type type{0x2300, "DNS_GETHOSTBYNAME"};
    text name;
    context_t context = 0;
    bool recursion = true; // the server may ask other servers
    uint32_t timeout = 0;  // in milliseconds; 0: five seconds
    void trace(trace_text& out) const;
};

struct dns_event_gethostbyname_result {
    static constexpr event_type type{0x2301, "DNS_GETHOSTBYNAME_RESULT"};
    ip_addr addr; // "::" when none was found
    dns_result result = dns_result::success;
    context_t context = 0; // context of the question
    void trace(trace_text& out) const;
};

// Asks for the records of a type that a name has.
struct dns_event_query {
    static constexpr event_type type{0x2302, "DNS_QUERY"};

    dns_event_query() = default;
    // `name` may also be an address (for PTR) or a telephone number (for NAPTR).
    dns_event_query(str::view name, context_t context, dns_type qtype, bool recursion = true);

    text name = "";
    context_t context = 0;
    dns_type qtype = dns_type::any;
    bool recursion = true;
    void trace(trace_text& out) const;
};

struct dns_event_query_result {
    static constexpr event_type type{0x2303, "DNS_QUERY_RESULT"};
    packet_list answer_rrs; // records that answer the question, in the format of dns_record.h
    packet_list ns_rrs;     // records of the authority section
    packet_list ar_rrs;     // records of the additional section: addresses of names in the answer
    text name;              // the name in the request
    context_t context = 0;
    dns_result result = dns_result::success;
    void trace(trace_text& out) const;
};

// Answers the two requests above with their result events.
class dns_provider : public serial {
public:
    static constexpr interface_id id = interface_id::dns_provider;
    using serial::serial;

    void* get_interface(interface_id wanted) override { return wanted == id ? this : nullptr; }
};

// ---- Names

// If `name` is an IP address instead of a host name, returns that address. A port may follow it.
std::optional<ip_addr> dns_ip_literal(str::view name);

// The name whose PTR record holds the host name of the address.
std::string dns_reverse_name(const ip_addr& address);

// The name whose NAPTR records show how to reach a telephone number (RFC 6116). Null for a number
// of fewer than two characters.
std::optional<std::string> dns_enum_domain(str::view number, str::view suffix = "e164.arpa");

} // namespace tarv_os
