// The PBX's own entry in the directory, "_ADMIN_", as a plain value.
#pragma once

#include "common/pbx/record/user_parts.h"
#include "common/protocol/ldap/ldap_event.h"

namespace tarv_os {

class xml_body_element;

// A number filter: the numbers that a user may call.
struct filter_record {
    static constexpr char element_name[] = "filter";
    static constexpr size_t max_name = 15;
    static bool is_name(std::string_view name) { return !name.empty() && name.size() <= max_name; }

    struct destination {
        std::string pattern; // digits and '?', then a '.' for each further digit
        std::string next;    // "ok", "nok", or the filter for the digits after the pattern
        bool_condition condition;
        bool leads_on() const { return next != "ok" && next != "nok"; }
        bool layout(record_io& io);
        bool operator==(const destination&) const = default;
    };
    std::string name;
    std::vector<destination> destinations;

    bool layout(record_io& io);
    bool operator==(const filter_record&) const = default;
};

// The networks that phones may register from.
struct access_list {
    static constexpr size_t max_networks = 32;

    struct network {
        ip_addr addr;
        ip_addr mask;
        bool layout(record_io& io);
        bool operator==(const network&) const = default;
    };
    std::vector<network> networks;

    bool empty() const { return networks.empty(); }
    bool contains(const ip_addr& addr) const;
    bool layout(record_io& io); // the children of <access> or <access-pwd>
    bool operator==(const access_list&) const = default;
};

// Checks <access> or <access-pwd>. A network without a mask, or with a malformed one such as "24",
// would admit all addresses.
bool has_valid_networks(xml_body_element access);

class access_lists {
public:
    access_list open;          // <access>: for all phones
    access_list with_password; // <access-pwd>: for phones that authenticate

    // True for all addresses if both lists are empty.
    bool admits(const ip_addr& addr, bool authenticated) const;
    bool operator==(const access_lists&) const = default;
};

using secret_block = std::array<uint8_t, 16>;

// The PBX's secrets, encrypted for storage.
struct stored_secrets {
    std::optional<secret_block> pwd;  // the password, encrypted with the key
    std::optional<secret_block> key;  // the key, encrypted with the password
    std::optional<secret_block> kpwd; // Kerberos administrator's password, encrypted with the key

    bool layout(record_io& io); // attributes of <user>
    bool operator==(const stored_secrets&) const = default;
};

struct admin_record {
    std::string h323;
    stored_secrets secrets;
    std::vector<filter_record> filters;
    access_lists access;

    static admin_record read(const ldap_entry& entry);
    // Reads <filter>, <access> or <access-pwd>; ignores others.
    void read_child(xml_body_element element);
    ldap_mods write() const;
    bool operator==(const admin_record&) const = default;
};

} // namespace tarv_os
