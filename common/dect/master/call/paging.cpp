#include "common/dect/master/call/paging.h"

#include "common/dect/master/call/call_event_rules.h"
#include "common/dect/master/call/master_call_table.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/radios/broadcast_gatekeeper.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/voip/fty_event.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

constexpr std::string_view any_handset = "*";
constexpr uint32_t broadcast_interval = 25; // ticks

paging::paging(master_context& master)
    : master_(master), timer_(master.self, [this] { next_turn(); }) {}

// Radios find the handset by the called number, so put its IPEI there.
static sig_event_setup setup_for_radios(sig_event_setup setup, std::string_view ipei,
                                        bool allow_rtp_dtmf) {
    setup.cdpn = party_number(party_number::unknown, ipei);
    packet& offered = setup.media.channels;
    const bool is_to_come = !offered || channels_packet_peek(offered).type == channels_type::none;
    if (is_to_come && setup.media.channel)
        offered = packet_from_type(channels_type::remote); // without this, the radio has no audio
    else if (!is_to_come && !allow_rtp_dtmf)
        drop_rtp_dtmf(offered);
    return setup;
}

void paging::start(dectmaster_call_if& call, dectmaster_ep* endpoint, const sig_event_setup& setup,
                   const std::vector<event>& facilities) {
    call.legs.page(endpoint ? endpoint->ipei() : "");
    if (endpoint)
        endpoint->add(call.legs);
    if (!call.legs.setup())
        call.legs.open(setup_for_radios(setup, endpoint ? endpoint->ipei() : any_handset,
                                        master_.options.allow_rtp_dtmf),
                       facilities);
    if (endpoint && master_.role.started_as_member())
        page_at_locations(call, *endpoint);
    else if (timer_.running())
        waiting_.put_tail(call.legs);
    else
        broadcast(call);
}

static void release_without_leg(dectmaster_call_if& call) {
    if (call.legs.empty())
        call.radio_event(nullptr, sig_event_rel{.cause = cause_ie::of(cause_subscriber_absent)});
}

// ---- Paging at the handset's radios

static bool goes_to_running_call(const leg_offer& offer) {
    return offer.setup()->media.channel != 0 ||
           std::ranges::any_of(offer.facilities(), [](const event& facility) {
               const auto* transfer = facility.as<fty_event_ct_setup>();
               return transfer && transfer->id;
           });
}

// A setup that belongs to a running call of the handset, such as a transfer, is offered to the
// radio that has that call, even if the handset has moved since.
void paging::page_at_locations(dectmaster_call_if& call, const dectmaster_ep& endpoint) {
    if (goes_to_running_call(call.legs))
        for (const dectmaster_radio_call_if* leg : master_.calls.running_legs(endpoint))
            if (leg->call() != &call && master_.radios.find_handle(leg->radio()) &&
                !call.legs.has_radio(leg->radio()))
                master_.calls.offer(call, leg->radio(), leg_offer::leg_kind::paged);
    if (call.legs.empty()) {
        const std::vector<context_t> locations = master_.locations.radios_of(endpoint.ipei());
        for (const context_t radio : locations)
            master_.calls.offer(call, radio, leg_offer::leg_kind::paged);
    }
    release_without_leg(call);
}

// ---- Broadcast to all radios

void paging::broadcast(dectmaster_call_if& call) {
    const auto kind =
        call.legs.paged().empty() ? leg_offer::leg_kind::broadcast : leg_offer::leg_kind::paged;
    for (const dectmaster_reg_if* radio : master_.broadcast.radios())
        master_.calls.offer(call, radio->handle(), kind);
    timer_.start(master_.options.no_broadcast_delay ? 1 : broadcast_interval);
    release_without_leg(call);
}

void paging::next_turn() {
    while (leg_offer* next = waiting_.get_head()) {
        if (next->paged().empty() || master_.endpoints.find(next->paged()))
            return broadcast(next->call());
        release_without_leg(next->call()); // the handset has gone
    }
}

} // namespace tarv_os
