#include "common/dect/master/call/incoming_calls.h"

#include "common/dect/dectuser_if.h"
#include "common/dect/master/call/dectmaster_call.h"
#include "common/dect/master/call/paging.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/dect/master/trunks/trunk_table.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

// On a trunk, the called number identifies the handset.
dectmaster_ep* incoming_calls::called_over_trunk(const sig_event_setup& setup) const {
    const dectendpoint* handset = master_.users.handsets().find_number(setup.cdpn);
    const bool is_here = handset && handset->get_user()->address.is_prefix_of(setup.cdpn) &&
                         !master_.locations.radios_of(handset->ipei).empty();
    return is_here ? master_.endpoints.find(handset->ipei) : nullptr;
}

// Adds the prefix that the handset must dial to call back.
void incoming_calls::adapt_caller(sig_event_setup& setup) const {
    party_number& caller = setup.cgpn;
    if (!caller.digit_count())
        return;
    const bool is_international = caller.type() == party_number::international_type;
    const bool is_national = caller.type() == party_number::national_type;
    const text& prefix =
        is_international ? master_.options.prefix_int.value() : master_.options.prefix_nat.value();
    if ((is_international || is_national) && !prefix.empty()) {
        caller = caller.of_unknown_type();
        caller.prefix(prefix);
    }
    if (master_.trunk_mode() && setup.signal == element<1>{call_signal::ring_external})
        caller.prefix(master_.options.prefix_ars.value());
}

void incoming_calls::choose_ring(sig_event_setup& setup) const {
    const uint8_t given = setup.signal.empty() ? 0 : setup.signal.octets[0];
    if (master_.trunk_mode()) {
        if (given == call_signal::ring_recall)
            setup.signal = {call_signal::ring_special};
        return;
    }
    if (!setup.signal.empty() && given != call_signal::call_waiting)
        return;
    const uint32_t longest = master_.options.int_num_len;
    const uint32_t digits = setup.cgpn.digit_count();
    setup.signal = {digits && (setup.cgpn.is_private() || digits <= longest)
                        ? call_signal::ring_internal
                        : call_signal::ring_external};
}

void incoming_calls::offer(dectmaster_ep& at, serial* listener, sig_event_setup& setup) {
    if (!at.pbx().stack() || !listener)
        return;
    const auto refuse = [&](cause_ie cause) {
        master_.self.send(*listener, sig_event_accept{.cause = cause});
    };
    if (at.what() == dectmaster_ep::serves::emergency)
        return refuse({});
    dectmaster_ep* const endpoint = master_.trunk_mode() ? called_over_trunk(setup) : &at;
    if (!endpoint)
        return refuse(cause_ie::of(cause_subscriber_absent));
    adapt_caller(setup);
    if (master_.options.check_cdpn) {
        const dectuser_if* user = endpoint->user();
        if (!user || !user->address.is_prefix_of(setup.cdpn))
            return refuse(cause_ie::of(cause_unallocated_number));
    }

    dectmaster_call& call =
        master_.calls.add(*endpoint, at.pbx().shared(), master_call_table::from::pbx, setup);
    if (!call.pbx().get_call()) {
        refuse(cause_ie::of(cause_temporary_failure));
        return call.radio_event(nullptr, sig_event_rel{}); // ends the call
    }
    master_.self.send(*listener, sig_event_accept{.taker = call.pbx().get_call()});
    call.pbx().send(sig_event_call_proc{
        .media = {.command = channels_command::select, .channel = any_channel}});
    choose_ring(setup);
    ring_handset(call, *endpoint, setup);
}

void incoming_calls::ring_handset(dectmaster_call& call, dectmaster_ep& endpoint,
                                  const sig_event_setup& setup) {
    bool taken = false;
    master_.radios.monitors().notify([&](dectmaster_radios_monitor& monitor) {
        taken = taken || monitor.accept_pbx_call(endpoint, call, setup);
    });
    if (taken)
        return;
    const std::vector<event> facilities = call.fty_decode(setup.facilities);
    if (setup.media.channel)
        return master_.pages.start(call, &endpoint, setup, facilities);
    // Only feature codes show text messages. A release without a cause would confirm this one.
    const bool is_text = std::ranges::any_of(facilities, &event::is<fty_event_tarvelonics_message>);
    call.pbx().send(
        sig_event_rel{.cause = is_text ? cause_ie::of(cause_service_not_implemented) : cause_ie()});
}

} // namespace tarv_os
