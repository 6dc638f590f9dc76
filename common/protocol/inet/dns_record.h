// DNS resource records, in the format in which the resolver returns them.
//
// A record is a packet whose sort key is the record's type. It contains the length of the owner's
// name in 16 bits, that name, the time to live in 32 bits, and the data of the type. Numbers are in
// the machine's byte order. Each text follows its length in 8 bits.
#pragma once

#include "common/lib/bytes.h"
#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"

#include <optional>
#include <variant>

namespace tarv_os {

// The record types that have a name in traces. Other types can be queried, too.
enum class dns_type : uint32_t {
    any = 0,
    a = 1,
    ns = 2,
    cname = 5,
    soa = 6,
    ptr = 12,
    mx = 15,
    txt = 16,
    aaaa = 28,
    srv = 33,
    naptr = 35,
};
const char* dns_type_name(dns_type type); // returns "" for types without a name

// ---- The data of a record, by its type

struct dns_a {
    static constexpr dns_type type = dns_type::a;
    ip_addr addr = ip_addr::v4(0, 0, 0, 0);
};

struct dns_aaaa {
    static constexpr dns_type type = dns_type::aaaa;
    ip_addr addr;
};

struct dns_dname {
    dns_type type = dns_type::cname; // CNAME, NS or PTR
    std::string name;
};

struct dns_mx {
    static constexpr dns_type type = dns_type::mx;
    uint16_t preference = 0;
    std::optional<std::string> exchange; // null if the server sent no readable name
};

struct dns_soa {
    static constexpr dns_type type = dns_type::soa;
    std::string mname; // the primary name server
    std::string rname; // mailbox of the administrator
    uint32_t serial = 0;
    uint32_t refresh = 0;
    uint32_t retry = 0;
    uint32_t expire = 0;
};

struct dns_txt {
    static constexpr dns_type type = dns_type::txt;
    std::string strings; // strings as received: each after its length in 8 bits
};

struct dns_srv {
    static constexpr dns_type type = dns_type::srv;
    uint16_t priority = 0;
    uint16_t weight = 0;
    uint16_t port = 0;
    std::string target;
};

struct dns_naptr { // a rule to rewrite a name (RFC 3403)
    static constexpr dns_type type = dns_type::naptr;
    uint16_t order = 0;
    uint16_t preference = 0;
    std::string flags;
    std::string services;
    std::string regexp;
    std::string replacement;
};

using dns_data =
    std::variant<dns_a, dns_aaaa, dns_dname, dns_mx, dns_soa, dns_txt, dns_srv, dns_naptr>;

// ---- Building

constexpr uint32_t dns_ttl_forever = 0xffffffff; // time to live of static records

packet dns_rr_make(std::string_view owner, uint32_t ttl, const dns_data& data);
packet dns_rr_make(std::string_view owner, uint32_t ttl, dns_type type, byte_view data);

// ---- Reading
// The result is empty for a record that is null, damaged or of another type. Compare names
// case-insensitively: servers answer in any case.

dns_type dns_rr_get_type(const packet& record);
// Name of the record's owner; empty for the root domain.
std::string dns_rr_get_name(const packet& record);
uint32_t dns_rr_get_ttl(const packet& record); // time to live in seconds
ip_addr dns_rr_get_a(const packet& record);    // "::" if the record isn't of type A
ip_addr dns_rr_get_aaaa(const packet& record); // "::" if the record isn't of type AAAA
// Name that an NS, CNAME or PTR record contains.
std::optional<std::string> dns_rr_get_dname(const packet& record);
std::optional<dns_mx> dns_rr_get_mx(const packet& record);
std::optional<dns_soa> dns_rr_get_soa(const packet& record);
// All strings of the record, joined.
std::optional<std::string> dns_rr_get_txt(const packet& record);
std::optional<dns_srv> dns_rr_get_srv(const packet& record);
std::optional<dns_naptr> dns_rr_get_naptr(const packet& record);

// A line with an element "rr" for each record. Null if one of them is damaged, or is an MX record
// without exchange.
std::optional<std::string> dns_rr_to_xml(const packet_list& records);

} // namespace tarv_os
