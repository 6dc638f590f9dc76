#include "common/pbx/routing/visible_parties.h"

#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"

#include <algorithm>

namespace tarv_os {

const pbx_location& dialling_node(pbx_api& pbx, const pbx_user* user) {
    return user && !pbx.peers().is_pbx(*user) ? user->node() : pbx.numbers().root();
}

pbx_destination dialled_by(const pbx_user& user, const party_number& number,
                           const ucs2_text& name) {
    pbx_api& pbx = user.pbx();
    return pbx.numbers().find(dialling_node(pbx, &user), number, name);
}

void name_by_number(pbx_api& pbx, endpoint_addr& party) {
    if (party.h323 || !party.dn.empty() || party.number.is_restricted())
        return;
    if (const pbx_user* known = pbx.numbers().find_user_by_number(party.number.digits())) {
        const party_number number = party.number;
        party = known->address();
        party.number = number;
    }
}

sig_party user_seen_by(const pbx_user& user, const pbx_user* viewer) {
    pbx_api& pbx = user.pbx();
    return {pbx.numbers().as_dialled(user, dialling_node(pbx, viewer)), user.address().h323};
}

party_number number_seen_by(const pbx_connector_api& leg, const party_number& number,
                            const pbx_user* viewer) {
    pbx_api& pbx = leg.pbx();
    return pbx.numbers().redialled(number, dialling_node(pbx, leg.user()),
                                   dialling_node(pbx, viewer));
}

endpoint_addr address_seen_by(const pbx_connector_api& leg, const pbx_user* viewer) {
    endpoint_addr address = leg.parties().own;
    if (!leg.marks().calling_number_given)
        address.number = number_seen_by(leg, address.number, viewer);
    if (leg.marks().no_name)
        address.cn = address.dn = {};
    return address;
}

endpoint_addr remote_seen_by(const pbx_connector_api& leg, const pbx_user* viewer) {
    endpoint_addr remote = leg.parties().remote;
    remote.number = number_seen_by(leg, remote.number, viewer);
    return remote;
}

static void keep_withheld_from(pbx_connector_api& viewer, pbx_connector_api& party) {
    auto& withheld = viewer.parties().withheld;
    party_number& number = party.parties().own.number;
    const bool is_restricted = number.is_restricted();
    if (!is_restricted && withheld.empty())
        return;
    const endpoint_addr seen = address_seen_by(party, viewer.user());
    std::vector<std::string> ids{std::string(seen.number.digits())};
    // The user may get a new number. Names of outside parties identify nobody.
    if (party.user() && party.user()->kind() == user_kind::user)
        ids.push_back(seen.h323.utf8());
    std::erase(ids, "");
    if (is_restricted)
        withheld.insert(ids.begin(), ids.end());
    else if (std::ranges::any_of(ids, [&](const auto& id) { return withheld.contains(id); }))
        number.set_restricted(true);
}

void keep_withheld(pbx_connector_api& one, pbx_connector_api& other) {
    keep_withheld_from(one, other);
    keep_withheld_from(other, one);
}

void set_remote_party(pbx_connector_api& leg, pbx_connector_api& party) {
    keep_withheld(leg, party);
    leg.parties().remote = address_seen_by(party, leg.user());
}

const text& display_name(const endpoint_addr& party) {
    return party.dn.empty() ? party.cn : party.dn;
}

bool is_outside_line(const pbx_user* user) {
    return user && user->kind() == user_kind::gateway && !user->is_reserved() &&
           !user->pbx().peers().is_pbx(*user) &&
           (!user->pseudo() || user->record().pseudo_type() == "trunk");
}

bool is_withheld(const pbx_api& pbx, const party_number& number, const pbx_user* viewer) {
    return number.is_restricted() && (!pbx.settings().int_no_clir || is_outside_line(viewer));
}

sig_party shown_party(const pbx_api& pbx, const endpoint_addr& party, const pbx_user* viewer) {
    return is_withheld(pbx, party.number, viewer) ? sig_party() : party_of(party);
}

} // namespace tarv_os
