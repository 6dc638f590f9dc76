// The state of a PBX as XML. Each listing appends its elements to the packet. Where a name selects
// one element, the empty name and "*" select all.
#pragma once

#include "common/os/kernel.h"
#include "common/pbx/admin/user_element.h"

namespace tarv_os {

class pbx_api;
class xml_body_element;

// The reply to <show>: the listings that its children ask for.
packet xml_show(pbx_api& pbx, xml_body_element command, with_secrets secrets);

// ---- Users: user_listings.cpp

// All users are also selected by a name that begins with '*' or has only one character.
void xml_users(packet& out, pbx_api& pbx, std::string_view cn, user_view view,
               with_secrets secrets);
void xml_user_by_guid(packet& out, pbx_api& pbx, const guid& id, std::string_view hw_id,
                      with_secrets secrets);

struct user_search {
    std::string_view text;     // the beginning of a name, or digits as dialled in the root
    std::string_view location; // if given, only users of this location
    std::string_view group;    // if given, only members of this group
    std::string_view sort;
};
void xml_search(packet& out, pbx_api& pbx, const user_search& search, with_secrets secrets);
void xml_location_users(packet& out, pbx_api& pbx, std::string_view location,
                        std::string_view group, with_secrets secrets);
void xml_node_users(packet& out, pbx_api& pbx, std::string_view node, with_secrets secrets);

void xml_regs(packet& out, pbx_api& pbx, std::string_view cn, std::string_view sort,
              with_secrets secrets);
void xml_unknown(packet& out, pbx_api& pbx); // registrations without a user object
void xml_user_diversions(packet& out, pbx_api& pbx, const guid& id);

// ---- Calls, one element per leg: call_listings.cpp

namespace call_listing {
enum : uint32_t { ordinary_only = 1, with_media_only = 2 };
}
void xml_calls(packet& out, pbx_api& pbx, uint32_t flags = 0);
// Lists the call to which the leg with that id belongs. If `conference` is the call's conference
// id, also releases the call and returns true.
bool xml_call(packet& out, pbx_api& pbx, uint32_t leg_id, const guid* conference = nullptr);

// ---- Other listings

// "." selects the local location.
void xml_locs(packet& out, pbx_api& pbx, std::string_view name = {});
void xml_loc_tree(packet& out, pbx_api& pbx); // each location inside the one above it
// An empty name selects the local location.
void xml_loc_groups(packet& out, pbx_api& pbx, std::string_view location);
void xml_admin(packet& out, pbx_api& pbx);
void xml_filters(packet& out, pbx_api& pbx, std::string_view name = {});
void xml_bools(packet& out, pbx_api& pbx, std::string_view name = {});
void xml_templates(packet& out, pbx_api& pbx, std::string_view name = {});
void xml_access(packet& out, pbx_api& pbx);
void xml_access_pwd(packet& out, pbx_api& pbx);
void xml_voip(packet& out, pbx_api& pbx);
void xml_reg_parms(packet& out, pbx_api& pbx);
void xml_ctrl(packet& out, pbx_api& pbx);         // the SOAP sessions
void xml_session_info(packet& out, pbx_api& pbx); // the client sessions
void xml_pseudo_types(packet& out);
void xml_activities(packet& out);
void xml_presence(packet& out);

} // namespace tarv_os
