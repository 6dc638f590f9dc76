#include "common/protocol/inet/dns_event.h"

#include <algorithm>

namespace tarv_os {

const char* dns_result_name(dns_result result) {
    switch (result) {
    case dns_result::success:
        return "SUCCESS";
    case dns_result::format_error:
        return "FORMAT ERROR";
    case dns_result::server_failure:
        return "SERVER FAILURE";
    case dns_result::nxdomain:
        return "NXDOMAIN/NAME ERROR";
    case dns_result::not_implemented:
        return "NOT IMPLEMENTED";
    case dns_result::refused:
        return "REFUSED";
    case dns_result::local_timeout:
        return "LOCAL TIMEOUT";
    case dns_result::local_error:
        return "LOCAL ERROR";
    }
    return "";
}

// ---- Events

void dns_event_gethostbyname::trace(trace_text& out) const {
    out.print("DNS_GETHOSTBYNAME ctx=0x%x rd=%u", context, recursion);
}

void dns_event_gethostbyname_result::trace(trace_text& out) const {
    out.print("DNS_GETHOSTBYNAME_RESULT ctx=0x%x result=%u addr=%a", context, result, addr);
}

static std::string name_to_ask_for(str::view name, dns_type qtype) {
    if (qtype == dns_type::ptr) {
        const auto address = dns_ip_literal(name);
        if (address && !ip_addr_is_unspecified(*address))
            return dns_reverse_name(*address);
    }
    if (qtype == dns_type::naptr && !name.empty() && str::is_digit(name.back()))
        return dns_enum_domain(name).value_or(std::string(name));
    return std::string(name);
}

dns_event_query::dns_event_query(str::view name, context_t context, dns_type qtype, bool recursion)
    : name(name_to_ask_for(name, qtype)), context(context), qtype(qtype), recursion(recursion) {}

void dns_event_query::trace(trace_text& out) const {
    out.print("DNS_QUERY ctx=0x%x type=%u rd=%u", context, qtype, recursion);
}

void dns_event_query_result::trace(trace_text& out) const {
    out.print("DNS_QUERY_RESULT ctx=0x%x result=%u", context, result);
}

// ---- Names

std::optional<ip_addr> dns_ip_literal(str::view name) {
    const str::ip_text found = str::to_ip(name);
    if (!found)
        return std::nullopt;
    const std::string_view port = name.substr(found.end);
    const bool is_port = port.size() > 1 && port[0] == ':' &&
                         std::all_of(port.begin() + 1, port.end(), str::is_digit);
    return port.empty() || is_port ? std::optional(found.address) : std::nullopt;
}

std::string dns_reverse_name(const ip_addr& address) {
    if (ip_addr_is_v4_mapped(address)) {
        const uint8_t* octets = address.v4_bytes();
        return lib_string("%u.%u.%u.%u.in-addr.arpa", octets[3], octets[2], octets[1], octets[0]);
    }
    std::string name;
    for (auto octet = address.bytes.rbegin(); octet != address.bytes.rend(); ++octet)
        name += lib_string("%x.%x.", *octet & 0xf, *octet >> 4);
    return name + "ip6.arpa";
}

std::optional<std::string> dns_enum_domain(str::view number, str::view suffix) {
    if (number.size() < 2)
        return std::nullopt;
    std::string domain;
    for (auto digit = number.rbegin(); digit != number.rend(); ++digit)
        if (str::is_digit(*digit))
            domain.append({*digit, '.'});
    return domain.append(suffix);
}

} // namespace tarv_os
