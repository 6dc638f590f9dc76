#include "common/pbx/routing/routed_setup.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/pbx_connector.h"
#include "common/pbx/registrar/pbx_registration.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/pbx_user.h"
#include "common/voip/channel_event.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

routed_setup routed_setup::of_party_at(const pbx_connector_api& leg) {
    routed_setup routed;
    routed.setup.bc = speech_bearer;
    routed.setup.media.channel = leg.marks().has_media ? any_channel : 0;
    routed.set_calling(leg);
    return routed;
}

routed_setup routed_setup::clone() const {
    return {setup, clone_facilities(facilities), sent_on};
}

void routed_setup::set_calling(const pbx_connector_api& leg) {
    const endpoint_addr& party = leg.parties().own;
    setup.cgpn = party.number;
    setup.source_email = party.h323;
    // FTY_CT_COMPLETE names the former caller if an application has ordered the call.
    erase_facilities<fty_event_name_identification, fty_event_ct_complete>(facilities);
    if (const text& name = party.dn.empty() ? party.cn : party.dn;
        !name.empty() && !leg.marks().no_name)
        facilities.emplace_back(fty_event_name_identification{
            .name = name, .restricted = party.number.is_restricted()});
}

void routed_setup::set_called(const sig_party& party) {
    setup.cdpn = party.number;
    setup.dest_email = party.name;
    setup.sending_complete = true;
}

void routed_setup::send_on(const pbx_user& by, const sig_party& to) {
    sent_on.emplace_back(by.ref(), to);
    set_called(to);
}

void routed_setup::add_diversion(const sig_party& by, const std::string& name, uint16_t reason) {
    fty_event_diverting_leg2 now{.counter = 1,
                                 .reason = reason,
                                 .diverting = {by.number, by.name},
                                 .redirecting_info = name};
    if (const auto* last = find_facility<fty_event_diverting_leg2>(facilities);
        last && last->counter) {
        const bool first = last->counter == 1;
        now.counter = last->counter + 1;
        now.original_reason = first ? last->reason : last->original_reason;
        now.original_called = first ? last->diverting : last->original_called;
        now.original_called_info = first ? last->redirecting_info : last->original_called_info;
    }
    erase_facilities<fty_event_diverting_leg2>(facilities);
    facilities.emplace_back(std::move(now));
}

// Calls visit() with the number, the name and the display name of each party in the facilities.
static void for_each_party(std::vector<event>& facilities, auto visit) {
    text none;
    const auto visit_mailbox = [&](auto& request) {
        visit(request.served_user.number, request.served_user.name, none);
        visit(request.message_centre.number, request.message_centre.name, none);
    };
    for (event& facility : facilities) {
        if (auto* diversion = facility.as<fty_event_diverting_leg2>()) {
            visit(diversion->diverting.number, diversion->diverting.name,
                  diversion->redirecting_info);
            visit(diversion->original_called.number, diversion->original_called.name,
                  diversion->original_called_info);
        } else if (auto* transfer = facility.as<fty_event_ct_setup>()) {
            visit(transfer->transferring, transfer->name, none);
        } else if (auto* order = facility.as<fty_event_ct_complete>()) {
            visit(order->redirection.number, order->redirection.name, none);
        } else if (auto* message = facility.as<fty_event_tarvelonics_message>()) {
            visit(message->from.number, message->from.name, none);
        } else if (auto* pickup = facility.as<fty_event_cp_pick_exe>()) {
            visit(pickup->picking_up.number, pickup->picking_up.name, none);
            visit(pickup->party_to_retrieve.number, pickup->party_to_retrieve.name, none);
        } else if (auto* waiting = facility.as<fty_event_mwi_activate>()) {
            visit_mailbox(*waiting);
            visit(waiting->originating.number, waiting->originating.name, none);
        } else if (auto* read = facility.as<fty_event_mwi_deactivate>()) {
            visit_mailbox(*read);
        } else if (auto* question = facility.as<fty_event_mwi_interrogate>()) {
            visit_mailbox(*question);
        }
    }
}

void routed_setup::show_to(const pbx_user* viewer, const pbx_connector_api& caller) {
    if (!caller.marks().calling_number_given)
        setup.cgpn = number_seen_by(caller, setup.cgpn, viewer);
    for_each_party(facilities, [&](party_number& number, ucs2_text& name, text& display) {
        const bool is_viewer = viewer && name && name == viewer->address().h323;
        if (is_withheld(caller.pbx(), number, viewer) && !is_viewer) {
            number = {};
            name = {};
            display = {};
        }
        number = number_seen_by(caller, number, viewer);
    });
}

bool routed_setup::is_ordinary() const {
    const auto describes_a_call = [](const event& facility) {
        return facility.is<fty_event_name_identification, fty_event_diverting_leg2,
                           fty_event_diversion_override, fty_event_ct_setup, fty_event_forked,
                           fty_event_cp_pick_exe, fty_event_cp_pick_direct, fty_event_cli_override,
                           fty_event_tarvelonics_pbx_control>();
    };
    return setup.media.channel != 0 || std::ranges::all_of(facilities, describes_a_call);
}

bool routed_setup::may_be_diverted() const {
    return is_ordinary() && !find_facility<fty_event_diversion_override>(facilities);
}

bool routed_setup::repeats_diversion(const pbx_user& by, const sig_party& target) const {
    constexpr uint32_t most_diversions = 15; // H.450.3 has 4 bits for their number
    const auto* last = find_facility<fty_event_diverting_leg2>(facilities);
    return std::ranges::count(sent_on, std::pair(by.ref(), target)) ||
           (last && last->counter >= most_diversions);
}

// ---- Placing

leg_target leg_target::of(const pbx_registration& registration) {
    return {.sig = registration.sig(),
            .reference = registration.setup_reference(),
            .user = &registration.user(),
            .device = registration.endpoint().hw,
            .accepts_key_presses = registration.origin() == registration_origin::line};
}

static void name_parties(pbx_connector_api& leg, const pbx_connector_api* caller,
                         const endpoint_addr* called, const sig_event_setup& setup) {
    leg_parties& parties = leg.parties();
    if (leg.user())
        parties.own = leg.user()->address();
    if (!leg.user() || leg.user()->kind() == user_kind::gateway) {
        parties.own.set_number(setup.cdpn);
        parties.own.h323 = setup.dest_email;
    }
    if (called) {
        parties.own.cn = called->cn;
        parties.own.dn = called->dn;
    }
    if (caller && !caller->marks().no_name)
        parties.remote = caller->parties().own;
    parties.remote.set_number(setup.cgpn);
    parties.remote.h323 = setup.source_email;

    const pbx_connector_api* waits_at = caller ? caller->links().peer() : nullptr;
    if (waits_at && waits_at->state().is_parked())
        parties.replaced_leg = waits_at->id();
}

// A call that an application has ordered for a user names the caller a second time, for SIP.
static void name_caller_again(const pbx_connector_api* caller, routed_setup& routed) {
    if (!caller || !caller->user() || caller->user()->kind() != user_kind::user)
        return;
    const party_number& number = routed.setup.cgpn;
    for (event& facility : routed.facilities)
        if (auto* order = facility.as<fty_event_ct_complete>())
            order->redirection =
                number.is_restricted() ? fty_party() : fty_party(number, routed.setup.source_email);
}

pbx_connector_api* place_leg(pbx_api& pbx, pbx_connector_api* caller, const leg_target& target,
                             routed_setup routed) {
    if (caller && caller->released())
        return nullptr;
    name_caller_again(caller, routed);
    sig_event_setup& setup = routed.setup;
    pbx_connector* leg = pbx_connector::create(pbx, target.sig, setup, "PBX-OUT");
    if (!leg)
        return nullptr;
    setup.reference = target.reference;
    setup.clear_addresses();
    if (!setup.hops) // protocol stacks read 0 as "no limit"
        setup.hops = 1;
    erase_facilities<fty_event_tarvelonics_pbx_control>(routed.facilities);

    if (target.user)
        leg->owner().set(*target.user, target.reference);
    name_parties(*leg, caller, target.called, setup);
    const call_ids of_caller = caller ? caller->ids() : call_ids();
    leg->set_ids(
        {setup.call_id.value_or(of_caller.call), setup.conf_id.value_or(of_caller.conference)});
    leg->parties().device = target.device;
    leg->marks().accepts_key_presses = target.accepts_key_presses;
    leg->marks().is_ordinary = caller && !caller->marks().plays_tone && routed.is_ordinary();
    leg->owner().set_counted(leg->marks().is_ordinary);
    leg->setup().facilities = std::move(routed.facilities);
    leg->links().set_calling_leg(caller);
    leg->owner().add_call(
        {.setup = &setup, .facilities = &leg->setup().facilities, .to_endpoint = true});

    // Tells the stack not to wait for the media offer that this setup lacks.
    if (!setup.media.channels && !leg->released())
        leg->channel_xmit(channel_event_pause{});
    setup.facilities = event_to_packet(clone_facilities(leg->setup().facilities));
    leg->xmit(std::move(setup));
    return leg;
}

} // namespace tarv_os
