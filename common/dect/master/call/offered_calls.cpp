#include "common/dect/master/call/offered_calls.h"

#include "common/dect/dectuser_if.h"
#include "common/dect/handset_checks.h"
#include "common/dect/master/call/call_event_rules.h"
#include "common/dect/master/call/dectmaster_call.h"
#include "common/dect/master/call/dectmaster_radio_call.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/context/master_statistics.h"
#include "common/dect/master/handover/handover_table.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/radios/broadcast_gatekeeper.h"
#include "common/dect/master/radios/radio_gatekeeper.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/dect/master/system_call/system_calls.h"
#include "common/dect/master/trunks/trunk_table.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

static bool may_call(const dectmaster_reg* radio) {
    return radio && (radio->kind() == radio_kind::fixed || radio->kind() == radio_kind::dynamic);
}

void offered_calls::refuse(const offered& call, uint8_t cause) {
    master_.self.send(call.listener,
                      sig_event_accept{.cause = cause ? cause_ie::of(cause) : cause_ie()});
}

void offered_calls::offer(serial* listener, sig_event_setup& setup) {
    if (!listener)
        return;
    const dectmaster_reg* radio = master_.radios.find_handle(setup.reference);
    const std::string ipei(setup.cgpn.digits().substr(0, ipei_digits));
    dectmaster_ep* endpoint = may_call(radio) ? master_.endpoints.find(ipei) : nullptr;
    signaling* const on = master_.gatekeeper.stack();
    if (!endpoint || !endpoint->handset() || !on)
        return master_.self.send(*listener, sig_event_accept{});

    offered call{*listener, setup, *radio, ipei,
                 on->create_facility_entity(master_.self, 0, master_.self.level(), "RADIOS-FTY",
                                            master_.self.trace)};
    const bool deploying = master_.role.deploying();
    if (!deploying && hand_over(call, *endpoint))
        return;
    if (deploying || endpoint->handset()->is_anonymous())
        serve(call, *endpoint);
    else
        call_pbx(call);
}

// ---- Handover

const dectmaster_reg_if* offered_calls::holder_of_call(const dectmaster_ep& endpoint) const {
    const auto legs = master_.calls.running_legs(endpoint);
    if (legs.empty())
        return master_.radios.destination(master_.system.radio_of(endpoint));
    const dectmaster_reg_if* at = master_.radios.destination(legs.front()->radio());
    const dectmaster_reg_if* broadcast = at ? master_.broadcast.find_name(at->name()) : nullptr;
    return broadcast ? broadcast : at;
}

// True if the setup asks for a handover. Otherwise keeps only its transfer and diversion
// facilities.
bool offered_calls::hand_over(offered& call, const dectmaster_ep& endpoint) {
    if (!call.has_media() || call.setup.facilities.empty())
        return false;
    std::vector<event> facilities = call.entity->decode_list(call.setup.facilities);
    const bool asked = std::ranges::any_of(
        facilities, [](const event& each) { return each.is<fty_event_tarvelonics_handover>(); });
    if (!asked) {
        std::erase_if(facilities, [](const event& each) {
            return !each.is<fty_event_ct_setup, fty_event_diverting_leg2>();
        });
        call.kept = std::move(facilities);
        call.setup.facilities = {};
        return false;
    }

    const dectmaster_reg_if* to = holder_of_call(endpoint);
    if (!to) {
        refuse(call);
        return true;
    }
    master_.log.trace(master_trace::handovers)(
        "DECTMASTER: forward handover fty for ep %s from radio %s to radio %s", call.ipei,
        call.radio.name(), to->name());
    ++master_.statistics.handovers;
    master_.handovers.start(call.radio, *to, call.ipei, &call.listener, call.setup);
    if (master_.role.started_as_member())
        master_.locations.refresh(*master_.endpoints.find(call.ipei),
                                  *master_.radios.find_handle(call.radio.handle()));
    return true;
}

// ---- Calls served by the master itself

void offered_calls::serve(offered& call, dectmaster_ep& endpoint) {
    if (call.has_media())
        return master_.system.start(call.radio, endpoint, &call.listener, call.setup);
    if (dectmaster_call_if* to = taken_by_monitor(call, endpoint))
        connect(call, *to);
    else
        refuse(call);
}

dectmaster_call_if* offered_calls::taken_by_monitor(const offered& call, dectmaster_ep& endpoint) {
    dectmaster_call_if* taken = nullptr;
    master_.radios.monitors().notify([&](dectmaster_radios_monitor& monitor) {
        taken = taken ? taken : monitor.accept_radio_call(endpoint, call.setup);
    });
    return taken;
}

// ---- Calls to the PBX

void offered_calls::call_pbx(offered& call) {
    const party_number& caller = call.setup.cgpn;
    const bool tells_location = caller.length() < 2 || !(caller.octet3() & 1);
    if (dectmaster_ep* endpoint = master_.endpoints.find(call.ipei);
        master_.role.started_as_member() && tells_location && !master_.system.serves(*endpoint))
        master_.locations.called(*master_.radios.find_handle(call.radio.handle()), call.ipei);

    // Look the endpoint up again, since it may have been replaced.
    dectmaster_ep* const endpoint = master_.endpoints.find(call.ipei);
    if (!endpoint || !prepare_for_pbx(call, *endpoint))
        return refuse(call, cause_channel_unavailable);
    dectmaster_call_if* to = taken_by_monitor(call, *endpoint);
    if (!to && !call.has_media())
        return refuse(call);
    if (!to)
        to = &master_.calls.add(*endpoint, endpoint->pbx().shared(),
                                master_call_table::from::handset, call.setup);
    connect(call, *to);
}

// Addresses the call over the endpoint's trunk, even if that is down. Returns false if the endpoint
// has no trunk.
bool offered_calls::choose_trunk(dectmaster_ep& endpoint, sig_event_setup& setup) {
    const running_trunk* trunk = master_.trunks.at(endpoint.pbx().stack());
    if ((!trunk || !trunk->is_healthy()) && master_.options.pbx_kind() == pbx_type::zuk)
        endpoint.refresh_registration({.force = true});
    trunk = master_.trunks.at(endpoint.pbx().stack());
    if (trunk)
        trunk->address(setup);
    return trunk;
}

// Prepares an offered call for the PBX. Returns false if no trunk leads to the PBX.
bool offered_calls::prepare_for_pbx(offered& call, dectmaster_ep& endpoint) {
    sig_event_setup& setup = call.setup;
    setup.clear_addresses();
    const bool has_trunk = !master_.trunk_mode() || choose_trunk(endpoint, setup);
    if (!call.has_media())
        return true;
    if (!has_trunk)
        return false;
    if (!master_.options.allow_rtp_dtmf && setup.media.channels)
        drop_rtp_dtmf(setup.media.channels);
    constexpr uint8_t telephony[] = {0x91, 0x81};
    setup.hlc = octets(telephony, sizeof telephony);
    return endpoint.pbx().stack();
}

void offered_calls::connect(offered& call, dectmaster_call_if& to) {
    dectmaster_radio_call* leg =
        master_.calls.add_leg(call.radio, call.has_media(), std::move(call.entity));
    if (!leg) {
        refuse(call, cause_channel_unavailable);
        return to.radio_event(nullptr, sig_event_rel{});
    }
    leg->hold_facilities(std::move(call.kept));
    to.legs.select(*leg);
    master_.self.send(call.listener, sig_event_accept{.taker = leg->radio_call()});

    const dectmaster_ep* endpoint = master_.endpoints.find(call.ipei);
    const dectuser_if* user = endpoint ? endpoint->user() : nullptr;
    call.setup.cgpn = user ? user->address.number : party_number();
    call.setup.source_email = user ? user->address.h323 : ucs2_text();
    to.radio_event(leg, std::move(call.setup));
}

} // namespace tarv_os
