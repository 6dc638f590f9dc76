// The outgoing leg: its route, its call and channel, and its setup.
#include "common/lib/str.h"
#include "common/relay/call/call_setup.h"
#include "common/relay/call/relay_call_flow.h"
#include "common/relay/call/relayfty.h"
#include "common/relay/media/media_relay.h"
#include "common/relay/media/moh_relay.h"
#include "common/relay/service/enum_routing.h"
#include "common/relay/service/facilities.h"
#include "common/relay/service/relay_transfer.h"

namespace tarv_os {

// ---- Number maps of interfaces

party_number map_at(const relay_connector& leg, map_direction way, number_role role,
                    const party_number& number) {
    const gk_interface* at = leg.interface();
    if (!at)
        return number;
    const interface_maps& maps = at->settings().maps;
    return role == number_role::calling ? maps.map_cgpn(way, number) : maps.map_cdpn(way, number);
}

party_number map_across(const relay_connector& from, number_role role, const party_number& number) {
    return map_at(from.other(), map_direction::out, role,
                  map_at(from, map_direction::in, role, number));
}

call_numbers map_numbers(relay_entity& call, const gk_interface& at, map_direction way,
                         const call_numbers& numbers) {
    const interface_maps& maps = at.settings().maps;
    call_numbers mapped{maps.map_cgpn(way, numbers.calling), maps.map_cdpn(way, numbers.called),
                        maps.map_cgpn(way, numbers.diverting)};
    if (const route_trace trace = call.relay.records.trace_of_routing(call.relay.gk, call)) {
        const char* side = way == map_direction::in ? "In" : "Out";
        const text& name = at.settings().name;
        trace(lib_string("INTERFACE MAP if=%.4s%s CGPN-%s %n->%n, CDPN-%s %n->%n, DGPN-%s %n->%n",
                         lib_string("%I", at.id()), name.empty() ? "" : lib_string(":'%s'", name),
                         side, numbers.calling, mapped.calling, side, numbers.called, mapped.called,
                         side, numbers.diverting, mapped.diverting));
    }
    return mapped;
}

// ---- Routing

namespace {

bool fail_with(relay_entity& call, cause_ie cause, const char* word) {
    call.routing.fail(cause);
    call.relay.records.call_event(word, call);
    return false;
}

bool wait_for_digits(relay_entity& call) {
    if (call.routing.number_is_complete())
        return fail_with(call, routing_cause(cause_invalid_number), "No-Route");
    return true;
}

gk_route_result evaluate(relay_entity& call) {
    relay_context& relay = call.relay;
    gk_route_result found = call.routing.next(relay.routes, relay.interfaces,
                                              relay.records.trace_of_routing(relay.gk, call));
    call.outgoing.local = found.calling;
    call.outgoing.remote = found.called;
    call.outgoing.diverting = call.diversion.last ? found.diverting : party_number();
    return found;
}

void set_destination(relay_entity& call, const gk_route_result& found) {
    const gk_interface& to = *found.destination;
    relay_connector& leg = call.outgoing;
    leg.at = to.for_leg();
    leg.at.set_time = to.settings().set_time;
    leg.at.private_net = !to.is_registrar() && to.static_reg() &&
                         call.relay.interfaces.is_private(to.static_reg()->addr);
    leg.reg_name = found.name;
    leg.peer_addr = to.settings().type == voip_type::gateway ? to.settings().addr : ip_addr();
    call.attempt.post_dial = found.post_dial;
    call.attempt.enum_suffix = to.settings().enum_suffix;
    if (call.has_media())
        leg.count_on(found.map->counter);
}

// Returns none if more digits are needed to find the registered endpoint.
std::optional<sig_event_setup> build_setup(relay_entity& call, const gk_interface& to,
                                           const gk_map& map) {
    const relay_context& relay = call.relay;
    relay_connector& leg = call.outgoing;
    const call_numbers numbers =
        map_numbers(call, to, map_direction::out, {leg.local, leg.remote, leg.diverting});
    const auto called = relay.registrar.find_called(to, numbers.called, leg.reg_name);
    if (called.incomplete)
        return std::nullopt;
    if (const gk_registration* endpoint = relay.registrar.find(called.handle))
        leg.at.private_net = relay.interfaces.is_private(endpoint->addr);

    sig_event_setup setup = call.request.setup;
    setup.cgpn = numbers.calling;
    setup.cdpn = numbers.called;
    setup.redirecting = call.diversion.last ? numbers.diverting : party_number();
    setup.sending_complete = call.routing.number_is_complete();
    const ucs2_text& caller = call.request.calling_name;
    setup.source_email = caller ? caller : relay.interfaces.alias_name(numbers.calling);
    setup.dest_email = leg.reg_name ? leg.reg_name : call.request.called_name;
    setup.reference = called.handle;
    setup.clear_addresses();
    setup.addr = leg.peer_addr;
    setup.conf_id = setup.call_id = std::nullopt;
    setup.media.command = channels_command::proposal;
    setup.media.channel = call.request.channel;
    if (setup.user_user.empty() && !map.uui.empty())
        setup.user_user = octets(byte_view('\3' + map.uui)); // 3: the protocol discriminator

    const size_t comma = setup.cdpn.digits().find(',');
    if (leg.at.scn && call.attempt.post_dial.empty() && comma != std::string_view::npos) {
        call.attempt.post_dial = setup.cdpn.digits().substr(comma);
        setup.cdpn = with_digits(setup.cdpn, setup.cdpn.digits().substr(0, comma));
    }
    return setup;
}

void translate_facilities(relay_entity& call, const gk_interface& to, sig_event_setup& setup) {
    event carrier = sig_event_setup{};
    setup.facilities = receive_fty(call.incoming, carrier, std::move(setup.facilities));
    if (call.transfer.at == call_transfer::step::rerouting)
        setup.facilities = transfer_setup_facility(call);
    if (!call.diversion.last || !setup.redirecting.digit_count())
        return;
    fty_event_diverting_leg2 diversion = *call.diversion.last;
    diversion.diverting.number = setup.redirecting;
    if (to.protocol() == voip_protocol::h323) // H.450.3 can't send a party as withheld
        for (auto [party, name] : {std::pair(&diversion.diverting, &diversion.redirecting_info),
                                   {&diversion.original_called, &diversion.original_called_info}})
            if (party->number.is_restricted()) {
                *party = {};
                *name = {};
            }
    if (packet encoded = call.outgoing.encode(std::move(diversion)))
        setup.facilities.add(std::move(encoded));
}

uint32_t options_of_route(const gk_interface& to, const map_flags& flags) {
    return to.call_options() | (flags.has(map_flag::interpret) ? 0x40 : 0) |
           (flags.has(map_flag::deflect) ? 0x200 : 0);
}

void give_up_attempt(relay_entity& call) {
    if (relay_media_relay* forwarding = call.media_relay.take())
        forwarding->detach();
    call.outgoing.close();
    call.relay.calls.end_lookup(call.attempt.lookup);
    call.attempt = {};
}

// True if the call is only for a service, and the next line can't carry the request for it.
bool has_lost_request(const relay_entity& call, const sig_event_setup& setup) {
    return !call.has_media() && setup.facilities.empty() && !call.request.setup.facilities.empty();
}

bool place_call(relay_entity& call, gk_interface& to, uint32_t options, sig_event_setup setup) {
    if (dtmffty_ep* features = to.features()) {
        hook_features(*features, call.outgoing).user_event(std::move(setup));
        return true;
    }
    if (const auto sent = call.relay.completions.send_request(call, to, options, setup))
        return *sent;
    if (has_lost_request(call, setup)) // without it, a SIP phone would ring
        return fail_with(call, cause_ie::of(cause_facility_not_implemented), "No-Route");
    if (!make_call(call, to, options, setup))
        return false;
    call.attempt.held_setup = std::move(setup);
    if (call.attempt.enum_suffix)
        return start_enum(call);
    send_held_setup(call);
    return true;
}

} // namespace

bool route_call(relay_entity& call) {
    using outcome = gk_route_result::outcome;
    call.outgoing.release_counter();
    if (replace_another_call(call))
        return true;
    const gk_route_result found = evaluate(call);
    if (found.is == outcome::none && !found.cause.empty())
        return fail_with(call, found.cause, "DISC");
    if (found.is == outcome::none) {
        if (call.routing.cause().empty())
            fail_with(call, routing_cause(cause_unallocated_number), "No-Route");
        return false;
    }
    if (found.is == outcome::incomplete)
        return wait_for_digits(call);

    gk_interface& to = *found.destination;
    give_up_attempt(call); // frees the media relay that a transferred leg has left
    set_destination(call, found);
    const uint32_t options = options_of_route(to, found.map->flags);
    std::optional<sig_event_setup> setup = build_setup(call, to, *found.map);
    if (!setup)
        return wait_for_digits(call);
    call.outgoing.create_facility_entity(*to.sig().get());
    translate_facilities(call, to, *setup);
    if (call.retired()) // a path replacement has moved the caller to another call
        return true;
    if (place_call(call, to, options, std::move(*setup)))
        return true;
    give_up_attempt(call);
    return false;
}

void refuse_unrouted(relay_entity& call) {
    relay_connector& leg = call.incoming;
    leg.play(tone::busy);
    leg.send(sig_event_disc{.cause = call.routing.cause(), .in_band_info = leg.generates_tones()});
    release_if_idle(call);
}

void await_digits(relay_entity& call) {
    if (call.routing.collects_digits() && !call.outgoing.is_in_use())
        call.timer.start(call.routing.dial_timeout());
}

void route_again(relay_entity& call) {
    if (!route_call(call))
        return refuse_unrouted(call);
    if (call.routing.collects_digits() && call.outgoing.is_in_use())
        call.timer.stop();
    await_digits(call);
}

void reset_for_retry(relay_entity& call, retry_at where) {
    relay_connector& leg = call.outgoing;
    if (relayfty_call* hook = leg.hook.take())
        hook->end();
    give_up_attempt(call);
    static_cast<leg_properties&>(leg) = {};
    call.routing.retry(where, call.incoming.sending_complete);
    call.progress.dial();
}

// ---- The call, and its setup

static bool open_outgoing_channel(relay_entity& call, const gk_interface& to,
                                  sig_event_setup& setup) {
    relay_connector &from = call.incoming, &leg = call.outgoing;
    leg.media = to.media_settings(setup.bc);
    if (!leg.create_channel(leg.media.channel_kind, "RELAY-CH-OUT"))
        return false;
    if (from.media.moh && leg.at.scn)
        return start_music_source(call);
    if (from.media.moh)
        return true;
    const bool crosses_networks = from.at.private_net != leg.at.private_net;
    if (!from.at.scn && !leg.at.scn &&
        (from.media.media_relay || leg.media.media_relay || crosses_networks))
        return start_media_relay(call, setup.media.channels);
    leg.send_coder_settings(leg.media);
    return true;
}

bool make_call(relay_entity& call, gk_interface& to, uint32_t options, sig_event_setup& setup) {
    relay_connector& leg = call.outgoing;
    leg.is_called = true;
    if (leg.create_call(to.sig(), options, "R_CALL"))
        leg.get_call()->conf_id = call.ids.conference_id();
    if (!leg.has_call() || (call.has_media() && !open_outgoing_channel(call, to, setup))) {
        leg.close();
        return fail_with(
            call,
            cause_ie::of(cause_channel_unavailable, cause_location::public_network_of_remote_user),
            "No-Channel");
    }
    if (call.has_media() && leg.at.id == str::to_id8("TONE"))
        leg.play(tone::ringback);
    leg.create_facility_entity(*to.sig().get());
    if (call.incoming.paused) { // after CHANNEL_UNPAUSE, the two channels exchange new offers
        setup.media.channels = {};
        setup.media.faststart = {};
    }
    return true;
}

static void send_dtmf(relay_connector& leg, char digit) {
    leg.send_to_channel(ph_event_dtmf_start{dtmf_digit(digit)});
    leg.send_to_channel(ph_event_dtmf{dtmf_digit(digit)});
}

void send_held_setup(relay_entity& call) {
    if (!call.attempt.held_setup || (call.media_relay && !call.media_relay->setup_may_go()))
        return;
    sig_event_setup setup = *std::exchange(call.attempt.held_setup, std::nullopt);
    relay_connector& leg = call.outgoing;
    adjust_media(call.incoming, setup.media);
    const bool has_offer = static_cast<bool>(setup.media.channels);
    leg.send(std::move(setup));
    if (std::exchange(call.incoming.paused, false) || !has_offer)
        call.unpause_both();

    std::string& digits = call.attempt.post_dial;
    if (digits.starts_with(",,")) {
        for (const char digit : std::exchange(digits, {}))
            if (digit != ',')
                send_dtmf(leg, digit);
    }
    digits.erase(0, digits.starts_with(','));
    leg.is_transfer_target = call.transfer.at == call_transfer::step::rerouting;
    call.relay.records.call_event("Call", leg);
}

void send_next_post_dial_digit(relay_entity& call) {
    constexpr uint32_t between_digits = 15;
    std::string& digits = call.attempt.post_dial;
    if (digits.empty())
        return;
    const char next = digits[0];
    digits.erase(0, 1);
    const bool pauses = next == '^' || next == ',';
    if (!pauses)
        send_dtmf(call.outgoing, next);
    call.timer.start(pauses ? ticks_per_second : between_digits);
}

} // namespace tarv_os
