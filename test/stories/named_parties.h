// Checks that the numbers that a phone is shown lead to the right parties.
#pragma once

#include "common/pbx/pbx_api.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"
#include "common/voip/fty_event.h"
#include "test/stories/story.h"
#include "test/unit/rig/fake_stack.h"

namespace tarv_os {

// Calls `visit` with the event, number and name of each party in a call's events.
inline void visit_parties(auto& call, auto visit) {
    for (event& e : call.events) {
        if (const auto* setup = e.as<sig_event_setup>())
            visit(e, setup->cgpn, setup->source_email);
        if (const auto* answer = e.as<sig_event_conn>())
            visit(e, answer->cn, answer->cn_name);
        const packet_list* facilities = sig_facilities_of(e);
        if (!facilities)
            continue;
        for (const event& each : fty_packets_to_events(*facilities)) {
            const auto party = [&](const auto& one) { visit(each, one.number, one.name); };
            if (const auto* diversion = each.as<fty_event_diverting_leg2>()) {
                party(diversion->diverting);
                party(diversion->original_called);
            } else if (const auto* transfer = each.as<fty_event_ct_setup>()) {
                visit(each, transfer->transferring, transfer->name);
            } else if (const auto* other = each.as<fty_event_ct_identify_result>()) {
                visit(each, other->rerouting, other->name);
            } else if (const auto* moved = each.as<fty_event_ct_complete>()) {
                party(moved->redirection);
            } else if (const auto* parked = each.as<fty_event_cp_park_result>()) {
                party(parked->parked_to);
            } else if (const auto* pickup = each.as<fty_event_cp_pick_exe>()) {
                party(pickup->picking_up);
                party(pickup->party_to_retrieve);
            } else if (const auto* lamp = each.as<fty_event_cp_group_indication_on>()) {
                party(lamp->member);
                party(lamp->parked_calling);
                party(lamp->parked_to_alerting);
            }
        }
    }
}

// If the viewer dials a number that the phone showed together with a user's name, that user is
// called.
inline void check_numbers_lead(fake_call& call, const pbx_user& viewer) {
    pbx_api& pbx = viewer.pbx();
    visit_parties(call, [&](const event& e, const party_number& number, const ucs2_text& name) {
        const pbx_user* named = name ? pbx.users().find_user_by_h323(name.utf8()) : nullptr;
        if (named && number.digit_count() &&
            pbx.numbers().find(viewer.node(), number).object != named)
            wrong(lib_string("a number in %s leads elsewhere", e.type()->name),
                  lib_string("%s sees %s as %s", viewer.cn(), name.utf8(), number.digits()));
    });
}

} // namespace tarv_os
