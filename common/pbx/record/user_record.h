// All that the directory stores of a user or another object of the PBX, as a plain value.
//
//     user_parts.h      devices, forks, diversions and the other lists of a user
//     user_settings.h   what he may inherit from templates
//     object_update.h   a change of some of his fields
//     admin_record.h    the PBX's own entry: secrets, filters, access networks
//     pbx_filter.h      number filters at work
//     record_xml.h      their elements as texts
#pragma once

#include "common/os/kernel.h"
#include "common/pbx/record/user_parts.h"
#include "common/pbx/record/user_settings.h"
#include "common/protocol/ldap/ldap_event.h"

#include <functional>

namespace tarv_os {

class xml_body_element;

// What an administrator may change. Each level from `full` on may do less than the one before.
enum class admin_level : uint8_t { none, full, all_objects, non_critical, cf_grp, view };
const char* admin_level_name(admin_level level); // null for none
admin_level admin_level_from_name(std::string_view name);

using stored_password = std::array<uint8_t, 24>; // enciphered under the PBX's key

constexpr std::string_view admin_cn = "_ADMIN_";

// An empty text stands for none.
struct user_record {
    std::string cn;
    tarv_os::guid guid{};
    std::string dn; // the name to display
    std::string h323;
    std::string e164;
    std::string hw_id;
    std::vector<std::string> emails;
    bool h323_email = false; // the H.323 name is an e-mail address too
    std::string loc;         // the PBX that serves him; none: the local one
    std::string node;        // where his number counts; none: in the local location
    bool hide = false;
    std::vector<std::string> rep;  // the PBXs that keep a copy of him
    std::vector<std::string> phys; // the locations at which his phones are
    std::string repsrc;            // the foreign directory that he was copied from

    std::string type; // "gw": a gateway, which takes further digits along
    user_settings settings;
    std::string config; // his templates, separated by ','
    std::string fake;   // the number that he presents in place of his own
    std::string text;
    std::string url;
    bool local = false;
    std::string gi; // the group whose calls his phones are shown
    std::optional<stored_password> password;
    admin_level admin = admin_level::none;
    std::string admin_node; // as an administrator he is confined to these
    std::string admin_pbx;
    bool critical = false;
    bool no_dev = false; // hw-id and H.323 name make no devices
    bool yields = false; // he came later: the numbers and names that others have too are theirs

    std::vector<membership_record> groups;
    std::vector<diversion_record> diversions;
    std::vector<fork_record> forks;
    std::vector<profile_record> profiles;
    std::vector<allow_record> allows;
    std::vector<device_record> devices;
    std::vector<presence_record> presence;
    std::vector<wakeup_record> wakeups;

    // XML that others read, as it came.
    std::string pseudo;              // <pseudo>: he is a special object
    std::string phone;               // <phone>: the configuration of his phones
    std::vector<std::string> others; // <gw> and all that the PBX doesn't know
    std::vector<std::pair<std::string, std::string>> other_attributes; // of <user>

    bool is_gateway() const { return type == "gw"; }
    std::string pseudo_type() const; // empty for a plain user
    // Those of hw-id and H.323 name, then the listed ones; each id once.
    std::vector<device_record> all_devices() const;
    std::vector<std::string> template_names() const; // at most four

    std::string email_text() const; // ".;anna@example.com": the marker, then the addresses
    void set_email_text(std::string_view list);

    // ---- As an entry of the directory

    static const std::vector<std::string>& attribute_names(); // what a search for him asks for
    static user_record read(const ldap_entry& entry);
    static constexpr char element_name[] = "user";
    bool layout(record_io& io); // its attributes, the first value of `pbx`
    void read_child(xml_body_element element, std::string_view source); // any other value
    // For an add-or-replace over the entry that `before` was read from (null: there is none). cn,
    // guid and repsrc are not among them.
    ldap_mods write(const user_record* before) const;
    ldap_mod guid_mod() const; // with it the entry is renamed, if its name was another

    bool operator==(const user_record&) const = default;
};

// ---- Templates

// The record of the configuration template of that name, or null.
using template_finder = std::function<const user_record*(const std::string& name)>;

// The templates that a user inherits from, the one that counts most first: his fourth to his first,
// each followed by its own.
std::vector<const user_record*> templates_of(const user_record& user, const template_finder& find);
user_settings inherited_settings(const user_record& user, const template_finder& find);
user_settings effective_settings(const user_record& user, const template_finder& find);

} // namespace tarv_os
