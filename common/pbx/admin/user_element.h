// A user as XML, for listings, editors and exports.
#pragma once

#include "common/lib/packet.h"
#include "common/pbx/admin/hidden_passwords.h"

namespace tarv_os {

class pbx_pseudo_handler;
class pbx_user;
class xml_body_node;

// The stored passwords are enciphered with one stream: who knows one of them can read all. Those in
// the configuration of phones are in clear.
enum class with_secrets : bool { no, yes };

enum class user_view : uint8_t {
    effective, // with what he inherits, and how things stand
    stored,    // what is his own
};

struct user_listing {
    user_view view = user_view::effective;
    bool single = false;   // he is asked for alone, and shown with more detail
    bool exported = false; // nothing may be lost, not even the devices of a trunk
    with_secrets secrets = with_secrets::no;
    std::string_view sort;  // the attribute that `sort` repeats, or "pseudo/type"
    std::string_view hw_id; // he is seen from that device, and stays without name
};

// Each appends its elements, with CR LF behind each. Reserved objects have no <user>, but for the
// stored view of "_ADMIN_".
void write_user_xml(packet& out, const pbx_user& user, const user_listing& how);
void write_registrations_xml(packet& out, const pbx_user& user, const user_listing& how); // <reg>
void write_export_xml(packet& out, const pbx_user& user, with_secrets secrets);

packet groups_xml(const pbx_user& user); // his <grp> elements
void write_pseudo_common(xml_body_node parent, const pbx_pseudo_handler& handler);

} // namespace tarv_os
