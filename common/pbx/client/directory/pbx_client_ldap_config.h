// A directory that clients search: its address, the filters for searches, and how to read entries.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/os/counted_as.h"

#include <list>
#include <optional>
#include <string>
#include <vector>

namespace tarv_os {

struct ldap_entry;
struct phone_ldap_config;

enum class directory_kind : uint8_t { internal, external };

// A search text. '*' matches any characters; others that are special in LDAP filters must be
// escaped.
struct directory_query {
    enum class field : uint8_t {
        names, // "an smi": the first name attribute begins with "an", the second with "smi"
        any,   // each of up to 3 words is the start of a name attribute, a number or an address
        number,
    };
    field by = field::names;
    std::string text;
    std::vector<std::string> other_forms; // other forms of a number
};

struct pbx_client_directory_entry {
    struct number {
        directory_kind from = directory_kind::internal;
        std::string description;
        std::string number;
        bool from_root = false; // `number` is as dialled in the root node
        std::string name;
    };
    static constexpr size_t max_text = 127;

    std::string key; // name of the entry, by which entries are merged
    std::list<number, counted_as<"pbx_client_directory_entry_number", number>> numbers;
    std::vector<std::string> details; // lines to show below the numbers
};

struct pbx_client_ldap_config {
    MEM_CLASS(pbx_client_ldap_config, "pbx_client_ldap_config")
    // Without a server address the internal directory is the device's own, in which `pbx_name`
    // selects this PBX's entries.
    pbx_client_ldap_config(directory_kind kind, const phone_ldap_config& settings,
                           std::string_view pbx_name);

    std::string filter(const directory_query& query) const;         // empty if nothing can match
    std::vector<std::string> attributes() const;                    // attributes to request
    pbx_client_directory_entry read(const ldap_entry& entry) const; // empty key: no name

    const directory_kind kind;
    bool on_server = false;
    ip_addr addr;
    uint16_t port;
    bool tls;
    std::string dn; // name for the LDAP bind
    std::string password;
    std::string base;
    uint16_t scope;
    std::string object_class;

    std::vector<std::string> names;
    struct number_attribute {
        std::string name;
        std::string type; // label shown for the number, such as "M"
    };
    std::vector<number_attribute> numbers;
    std::string mail;
    std::vector<std::vector<std::string>> details; // for each line, the attributes that it shows

private:
    void read_names(std::string_view list);
    void read_numbers(std::string_view list);
    void read_details(std::string_view list);
    std::string terms_for_names(std::string_view text) const;
    std::string terms_for_any(std::string_view text) const;
    std::string terms_for_number(const directory_query& query) const;
};

} // namespace tarv_os
