// A user or another object of the PBX, as stored in the directory.
//
//     user_parts.h      devices, forks, diversions and the other lists of a user
//     user_settings.h   settings that can be inherited from templates
//     object_update.h   a change of some fields
//     admin_record.h    the PBX's own entry: secrets, filters, access networks
//     pbx_filter.h      evaluates number filters
//     record_xml.h      XML elements as text
#pragma once

#include "common/os/kernel.h"
#include "common/pbx/record/user_parts.h"
#include "common/pbx/record/user_settings.h"
#include "common/protocol/ldap/ldap_event.h"

#include <functional>

namespace tarv_os {

class xml_body_element;

// The rights of an administrator. Each level after `full` allows less than the one before.
enum class admin_level : uint8_t { none, full, all_objects, non_critical, cf_grp, view };
const char* admin_level_name(admin_level level); // null for admin_level::none
admin_level admin_level_from_name(std::string_view name);

using stored_password = std::array<uint8_t, 24>; // encrypted with the PBX's key

constexpr std::string_view admin_cn = "_ADMIN_";

// An empty text stands for none.
struct user_record {
    std::string cn;
    tarv_os::guid guid{};
    std::string dn; // display name
    std::string h323;
    std::string e164;
    std::string hw_id;
    std::vector<std::string> emails;
    bool h323_email = false; // the H.323 name is an e-mail address too
    std::string loc;         // the PBX that serves the user; empty: this PBX
    std::string node;        // where the number is valid; empty: the local location
    bool hide = false;
    std::vector<std::string> rep;  // PBXs that keep a copy of the entry
    std::vector<std::string> phys; // locations of the phones
    std::string repsrc;            // external directory from which the entry was copied

    std::string type; // "gw": a gateway, which also receives the digits after its number
    user_settings settings;
    std::string config; // templates, separated by ','
    std::string fake;   // number presented instead of the user's own
    std::string text;
    std::string url;
    bool local = false;
    std::string gi; // group whose calls are shown on the user's phones
    std::optional<stored_password> password;
    admin_level admin = admin_level::none;
    std::string admin_node; // if set, the rights are limited to this node
    std::string admin_pbx;  // if set, the rights are limited to this PBX
    bool critical = false;
    bool no_dev = false;    // no devices are derived from hw-id and H.323 name
    bool gives_way = false; // other objects with the same number or name keep it

    std::vector<membership_record> groups;
    std::vector<diversion_record> diversions;
    std::vector<fork_record> forks;
    std::vector<profile_record> profiles;
    std::vector<allow_record> allows;
    std::vector<device_record> devices;
    std::vector<presence_record> presence;
    std::vector<wakeup_record> wakeups;

    // XML for other modules, stored unchanged.
    std::string pseudo;              // <pseudo>: makes it a special object
    std::string phone;               // <phone>: phone configuration
    std::vector<std::string> others; // <gw> and unknown elements
    // Further attributes of <user>.
    std::vector<std::pair<std::string, std::string>> other_attributes;

    bool is_gateway() const { return type == "gw"; }
    std::string pseudo_type() const; // empty for a plain user
    // Devices derived from hw-id and H.323 name, then the listed ones; each id once.
    std::vector<device_record> all_devices() const;
    // Leaves out the derived devices, which entries and exports list as well.
    void unlist_derived_devices();
    std::vector<std::string> template_names() const; // names of at most four templates

    std::string email_text() const; // ".;anna@example.com": the marker, then the addresses
    void set_email_text(std::string_view list);

    // ---- As an entry of the directory

    static const std::vector<std::string>& attribute_names(); // attributes that searches request
    static user_record read(const ldap_entry& entry);
    static constexpr char element_name[] = "user";
    bool layout(record_io& io); // the attributes of <user>, the first value of `pbx`
    void read_child(xml_body_element element, std::string_view source); // later values of `pbx`
    // Modifications for an add-or-replace of the stored entry, from which `before` was read. For a
    // new entry, `before` is null. They don't include cn, guid and repsrc.
    ldap_mods write(const user_record* before) const;
    ldap_mod guid_mod() const; // identifies the entry, so that it can be renamed

    bool operator==(const user_record&) const = default;
};

// ---- Templates

// Returns the record of the configuration template of that name, or null.
using template_finder = std::function<const user_record*(const std::string& name)>;

// The templates that a user inherits from, by descending priority: the fourth to the first, each
// followed by its own templates.
std::vector<const user_record*> templates_of(const user_record& user, const template_finder& find);
user_settings inherited_settings(const user_record& user, const template_finder& find);
user_settings effective_settings(const user_record& user, const template_finder& find);

} // namespace tarv_os
