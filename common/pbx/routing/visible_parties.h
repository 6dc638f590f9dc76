// Parties of a call as phones, lamps, clients, applications and outside lines show them. Two rules
// hold everywhere:
//
// 1. A number leads back to its party when the viewer dials it. So a leg has all its numbers as its
//    user dials them: those of its own party and the remote one, and those in its setup. They are
//    converted when they pass to another leg or viewer.
// 2. A party that withholds its number isn't named to others. Its legs keep number and name, with
//    the number marked as restricted, because a call may come back to the party itself. The number
//    stays withheld from the other party for the rest of that party's call, even if the other party
//    is transferred and comes back.
#pragma once

#include "common/voip/endpoint_addr.h"

namespace tarv_os {

class pbx_api;
class pbx_connector_api;
class pbx_location;
class pbx_user;
struct pbx_destination;

// The node in which the user dials. It is the root node for another PBX, and without a user.
const pbx_location& dialling_node(pbx_api& pbx, const pbx_user* user);
// The object that the user reaches with this number or, if it has no digits, with this name.
pbx_destination dialled_by(const pbx_user& user, const party_number& number,
                           const ucs2_text& name = {});

// H.323 passes on only the number of a user whom another PBX connects. Adds the names if this PBX
// knows the number.
void name_by_number(pbx_api& pbx, endpoint_addr& party);

const text& display_name(const endpoint_addr& party);

// ---- Numbers and parties as the viewer dials them

party_number number_seen_by(const pbx_connector_api& leg, const party_number& number,
                            const pbx_user* viewer);
sig_party user_seen_by(const pbx_user& user, const pbx_user* viewer);
// The party at the leg's endpoint.
endpoint_addr address_seen_by(const pbx_connector_api& leg, const pbx_user* viewer);
// The party with whom the leg is connected.
endpoint_addr remote_seen_by(const pbx_connector_api& leg, const pbx_user* viewer);

// Call this when two parties are connected. Each leg remembers the parties that have withheld their
// number from its own party. If such a party comes back, its number is restricted again.
void keep_withheld(pbx_connector_api& one, pbx_connector_api& other);
void set_remote_party(pbx_connector_api& leg, pbx_connector_api& party);

// Whether calls to that object, if there is one, leave the system of PBXs.
bool is_outside_line(const pbx_user* user);
// Whether the party with this number must not be named to the viewer. The option `int-no-clir` lets
// users see withheld numbers, but not people outside. Without a viewer, the party is shown to
// users.
bool is_withheld(const pbx_api& pbx, const party_number& number, const pbx_user* viewer = nullptr);
// The party for a message to the viewer: nobody if it withholds its number.
sig_party shown_party(const pbx_api& pbx, const endpoint_addr& party,
                      const pbx_user* viewer = nullptr);

} // namespace tarv_os
