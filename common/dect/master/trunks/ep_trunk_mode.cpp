// In trunk mode an endpoint has no registration of its own: it uses the registration of a trunk.
// Over that trunk it reports the handset's location to the PBX.
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/idle_displays.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/trunks/registration_pace.h"
#include "common/dect/master/trunks/trunk_operations.h"
#include "common/dect/master/trunks/trunk_table.h"

namespace tarv_os {

bool dectmaster_ep::adopt_trunk() {
    const running_trunk* in_use = master_.trunks.next_in_use();
    if (!in_use) {
        enter(ep_state::registering);
        if (handset_)
            monitors_.notify(&dectmaster_ep_monitor::registration_down,
                             ras_event_registration_down{});
        master_.displays.set_not_registered(*this);
        return false;
    }
    pbx_.use(in_use->endpoint->pbx());
    enter(ep_state::registered);
    offer_registration_up({.addr = in_use->addr});
    return is_registered(); // an observer may have unregistered it
}

void dectmaster_ep::registered_over_trunk() {
    enter(ep_state::registered);
    if (!handset_)
        return;
    send_location_registration();
    if (master_.options.pbx_kind() == pbx_type::wex)
        master_.users.handsets().store_handset_master_id(ipei_, master_.options.id);
    master_.displays.clear(*this, key_not_registered);
}

void dectmaster_ep::refresh_registration(refresh how) {
    const bool registers = state_ == ep_state::registering || state_ == ep_state::registered;
    if (!master_.trunk_mode() || !registers) {
        if (how.start)
            start_registration();
        return;
    }
    const running_trunk* trunk = master_.trunks.at(pbx_.stack());
    const bool works = trunk && trunk->state == trunk_line_state::active;
    const bool keeps_trunk = works && !how.force;
    if (keeps_trunk || adopt_trunk())
        registered_over_trunk();
}

void dectmaster_ep::send_location_registration(signaling* over) {
    signaling* const on = over ? over : pbx_.stack();
    if (!on)
        return;
    master_.self.send(*on, location_registration(user() ? user()->address.number : party_number()));
    if (master_.options.pbx_kind() == pbx_type::wex)
        master_.pace.sent();
}

// ---- Events from the PBX on a trunk

void master_endpoints::trunk_event(dectmaster_ep& trunk, event& e) {
    if (e.is<sig_event_rel, sig_event_status>())
        master_.trunks.answer_received(trunk.pbx().stack());
    else if (const auto* facility = e.as<sig_event_facility>())
        facility_received(trunk, *facility);
}

// The facility is for the handset whose number is called. If no handset has that number, it is for
// the trunk itself.
void master_endpoints::facility_received(dectmaster_ep& trunk, const sig_event_facility& e) {
    dectmaster_ep* const to = e.cdpn.digit_count() ? find_number(e.cdpn.digits()) : &trunk;
    if (!to)
        return;
    const trunk_operation operation = read_trunk_operation(e);
    if (operation.asks_for_status)
        master_.trunks.send_status(*to);
    else if (operation.messages)
        to->monitors().notify(&dectmaster_ep_monitor::mwi_set, *operation.messages);
}

} // namespace tarv_os
