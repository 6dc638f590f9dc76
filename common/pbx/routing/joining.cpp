#include "common/pbx/routing/joining.h"

#include "common/os/log_events.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/call_attempt.h"
#include "common/pbx/routing/hold.h"
#include "common/pbx/routing/pbx_transfering.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

void unlink_and_release(pbx_connector_api& leg, const cause_ie& cause) {
    leg.links().set_calling_leg(nullptr);
    leg.links().set_peer(nullptr);
    leg.release(cause);
}

void unlink_and_release(const std::vector<pbx_connector_api*>& ringing, const cause_ie& cause) {
    for (pbx_connector_api* leg : ringing)
        leg->links().set_calling_leg(nullptr);
    for (pbx_connector_api* leg : ringing)
        unlink_and_release(*leg, cause);
}

void release_if_alone(pbx_connector_api& party, const cause_ie& cause) {
    if (!party.links().far_leg() && !pbx_transfering::of(party))
        party.release(cause);
}

bool never_hangs_up(const pbx_connector_api& party) {
    return party.marks().plays_tone || party.marks().is_conference || party.state().is_parked();
}

bool is_for_all_phones(const pbx_connector_api& leg) {
    const std::vector<event>& request = leg.setup().facilities;
    return !leg.marks().has_media && (find_facility<fty_event_mwi_activate>(request) ||
                                      find_facility<fty_event_mwi_deactivate>(request) ||
                                      find_facility<fty_event_tarvelonics_message>(request));
}

void party_found(pbx_connector_api& leg) {
    if (call_attempt* attempt = call_attempt::of(leg))
        attempt->end();
    if (pbx_transfering* transfer = pbx_transfering::of(leg))
        transfer->succeeded();
    for (pbx_connector_api* called_leg : leg.links().called_legs())
        if (is_for_all_phones(*called_leg))
            called_leg->links().set_calling_leg(nullptr);
        else
            unlink_and_release(*called_leg, cause_ie::of(cause_answered_elsewhere));
}

static void link_legs(pbx_connector_api& a, pbx_connector_api& b) {
    for (auto [leg, other] : {std::pair(&a, &b), std::pair(&b, &a)}) {
        leg->marks().left_on_hold = former_hold::none; // the held party leaves
        if (pbx_connector_api* former = leg->links().peer()) {
            end_hold(*former);
            if (leg->marks().last_request == hold_request::retrieve)
                leg->marks().last_request = hold_request::none;
        }
        leg->links().set_calling_leg(nullptr);
        set_remote_party(*leg, *other);
        leg->state().note_new_party();
    }
    a.links().set_peer(&b);
    party_found(a);
    party_found(b);
    // An observer may have ended one of the legs before they were linked. The other leg must then
    // end, too.
    if (a.ended() || b.ended()) {
        unlink_and_release(a);
        unlink_and_release(b);
    }
}

static void resume_media(pbx_connector_api& a, pbx_connector_api& b) {
    begin_media(a, b);
    a.state().report_new_party();
    b.state().report_new_party();
}

void make_peers(pbx_connector_api& a, pbx_connector_api& b) {
    pbx_connector_api* const formers[] = {a.links().peer(), b.links().peer()};
    link_legs(a, b);
    for (pbx_connector_api* former : formers)
        if (former)
            former->release(cause_ie::of(cause_answered_elsewhere));
}

void replace_peer(pbx_connector_api& leg, pbx_connector_api& new_peer) {
    make_peers(leg, new_peer);
    resume_media(leg, new_peer);
}

static void notify_new_party(pbx_connector_api& leg, transfer_end::kind end,
                             bool shows_other_name) {
    if (leg.state().was_connected() || leg.state().to_endpoint())
        return send_ct_complete(leg, end);
    const endpoint_addr& party = leg.parties().remote;
    sig_event_conn answer{.cn = party.number,
                          .cn_name = shown_party(leg.pbx(), party, leg.user()).name};
    if (shows_other_name)
        add_connected_name(leg, answer);
    leg.xmit(std::move(answer));
}

void connect_transferred(pbx_connector_api& transferred, pbx_connector_api& target) {
    const call_attempt* attempt = call_attempt::of(transferred);
    const bool shows_other_name = attempt && attempt->caller_sees_other_name(target);
    make_peers(transferred, target);
    // The target comes first: if it is a leg inside the PBX, it may pass the message on.
    notify_new_party(target, transfer_end::secondary, false);
    notify_new_party(transferred, transfer_end::primary, shows_other_name);
    resume_media(transferred, target);
}

// ---- Permissions and notifications

bool may_join(const pbx_connector_api& leg, const pbx_user* other) {
    constexpr uint32_t error_external_transfer = 0x20003;
    pbx_api& pbx = leg.pbx();
    if (!pbx.settings().no_external_transfer || !is_outside_line(leg.user()) ||
        !is_outside_line(other))
        return true;
    pbx.own_serial().send(pbx.links().log,
                          log_event_error{.code = error_external_transfer,
                                          .message = "External Call Transfer no allowed",
                                          .source = pbx.own_serial().name()});
    return false;
}

void add_connected_name(const pbx_connector_api& leg, sig_event_conn& conn) {
    const endpoint_addr& party = leg.parties().remote;
    const text& name = display_name(party);
    if (name.empty() || is_withheld(leg.pbx(), party.number, leg.user()) ||
        find_facility<fty_event_name_identification>(fty_packets_to_events(conn.facilities)))
        return;
    conn.facilities.add(
        event_to_packet(fty_event_name_identification{.kind = name_kind::connected, .name = name}));
}

void send_ct_complete(pbx_connector_api& leg, transfer_end::kind end) {
    const endpoint_addr& party = leg.parties().remote;
    if (is_withheld(leg.pbx(), party.number, leg.user()))
        return leg.xmit_fty(fty_event_ct_complete{.end_designation = transfer_end::secondary});

    const text& name = display_name(party);
    std::vector<event> facilities =
        facility_list(fty_event_ct_complete{.end_designation = end,
                                            .redirection = {party.number, party.h323},
                                            .redirection_info = ucs2_text::from_utf8(name, 128)});
    if (!name.empty())
        facilities.emplace_back(
            fty_event_name_identification{.kind = name_kind::connected, .name = name});
    leg.xmit(sig_event_facility{.facilities = event_to_packet(std::move(facilities))});
}

} // namespace tarv_os
