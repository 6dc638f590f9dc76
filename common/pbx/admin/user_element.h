// A user as XML, for listings, editors and exports.
#pragma once

#include "common/lib/packet.h"
#include "common/pbx/admin/hidden_passwords.h"

namespace tarv_os {

class pbx_pseudo_handler;
class pbx_user;
class xml_body_node;

// Whether to include passwords. All stored ones are encrypted with the same key stream, so anyone
// who knows one of them could read all. Those in phone configurations are in clear text.
enum class with_secrets : bool { no, yes };

enum class user_view : uint8_t {
    effective, // the values in force, with inherited ones, and the current state
    stored,    // only the object's own values
};

struct user_listing {
    user_view view = user_view::effective;
    bool single = false;   // only this user is listed, in more detail
    bool exported = false; // also lists a trunk's devices, which editors don't show
    with_secrets secrets = with_secrets::no;
    // Name of the attribute to copy into the attribute `sort`, or "pseudo/type".
    std::string_view sort;
    std::string_view hw_id; // hardware id, written instead of the name and guid
};

// Each function appends its elements, each followed by CR LF. Reserved objects have no <user>,
// except "_ADMIN_" in the stored view.
void write_user_xml(packet& out, const pbx_user& user, const user_listing& how);
void write_registrations_xml(packet& out, const pbx_user& user, const user_listing& how); // <reg>
void write_export_xml(packet& out, const pbx_user& user, with_secrets secrets);

packet groups_xml(const pbx_user& user); // the user's <grp> elements
void write_pseudo_common(xml_body_node parent, const pbx_pseudo_handler& handler);

} // namespace tarv_os
