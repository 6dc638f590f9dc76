#include "common/relay/call/call_setup.h"

#include "common/relay/call/relay_call_flow.h"
#include "common/relay/call/relayfty.h"
#include "common/relay/media/moh_relay.h"
#include "common/relay/service/enum_routing.h"
#include "common/relay/service/facilities.h"
#include "common/relay/service/relay_transfer.h"
#include "common/voip/fty_event.h"
#include "common/voip/media/channels.h"
#include "common/voip/port_identification.h"

namespace tarv_os {

constexpr size_t max_dialled_digits = 30;

static void copy_properties(const gk_interface& from, relay_connector& leg,
                            context_t registration) {
    const relay_context& relay = leg.entity.relay;
    const interface_settings& settings = from.settings();
    const gk_registration* peer = relay.registrar.find(registration);
    peer = peer ? peer : from.static_reg();
    leg.at = from.for_leg();
    leg.at.private_net = peer && relay.interfaces.is_private(peer->addr);
    leg.at.early_connect = settings.early_connect;
    leg.at.generate_time = settings.generate_time;
    leg.at.setup_ack = settings.setup_ack;
}

// ---- Taking a call

static bool open_incoming_channel(relay_connector& leg, const gk_interface& from,
                                  sig_event_setup& setup) {
    auto bearer = setup.bc;
    leg.media = from.media_settings(bearer);
    if (!leg.create_channel(leg.media.channel_kind, "RELAY-CH-IN"))
        return false;
    leg.send_coder_settings(leg.media);
    if (channel_ctrl* own =
            setup.media.channels ? nullptr : get_interface<channel_ctrl>(*leg.channel()))
        setup.media.channels = own->make_channels({.dtmf = true});
    return true;
}

// Only a device of the same vendor at which the relay registers gets a hop count over H.323. But a
// call keeps its conference identifier from one relay to the next. Each round may put further
// digits in front of the number.
static bool goes_in_circles(const relay_context& relay, const sig_event_setup& setup) {
    constexpr int most_rounds = 64;
    const auto is_earlier_round = [&](const relay_entity& other) {
        const party_number& number = other.request.setup.cdpn; // none after the answer
        return number ? setup.cdpn.digits().ends_with(number.digits()) : !setup.cdpn;
    };
    return setup.conf_id && std::ranges::count_if(relay.calls.with_conference_id(*setup.conf_id),
                                                  is_earlier_round) > most_rounds;
}

void accept_setup(relay_context& relay, gk_interface& from, serial* listener,
                  sig_event_setup& setup) {
    using use = relay_entity::use;
    const int16_t channel = setup.media.channel;
    relay_entity& call = relay.calls.create(relay, channel ? use::application : use::signalling);
    relay_connector& leg = call.incoming;
    const auto refuse = [&](uint8_t cause) {
        relay.self.send(listener, sig_event_accept{.cause = cause_ie::of(cause)});
    };
    if (!from.listens())
        return relay.calls.remove(call);
    copy_properties(from, leg, setup.reference);
    // Disabled ports still get calls, and refuse them.
    const bool is_disabled = from.settings().disabled;
    if (is_disabled || (!channel && setup.bc != bearer_without_media)) {
        refuse(is_disabled ? cause_destination_out_of_order : cause_user_busy);
        return relay.calls.remove(call);
    }
    if (goes_in_circles(relay, setup)) {
        refuse(cause_routing_error);
        return relay.calls.remove(call);
    }
    call.progress.dial();
    call.request.channel = channel > 0 ? any_channel : channel;
    call.request.type = channel ? relay_call_type::media : relay_call_type::control;
    call.request.setup.bc = setup.bc;
    if (setup.conf_id)
        call.ids.set_conference_id(*setup.conf_id);
    relay.records.log(call, "Alloc");

    if (!leg.create_call(from.sig(), from.call_options(), "R_ACCEPT") ||
        (channel && !open_incoming_channel(leg, from, setup))) {
        leg.close();
        refuse(cause_resource_unavailable);
        return release_if_idle(call);
    }
    leg.create_facility_entity(*from.sig().get());
    relay.self.send(listener, sig_event_accept{.taker = leg.get_call()});

    if (leg.media.moh && join_music(call))
        return;
    if (dtmffty_ep* features = from.features())
        hook_features(*features, leg).incoming_call(std::move(setup));
    else
        route_setup(call, from, std::move(setup));
}

void accept_register(relay_context& relay, gk_interface& from, serial* listener,
                     sig_event_register& request) {
    relay.trace("relay::sig_register() event.fty=%x ...", request.facilities.size());
    relay_entity& call = relay.calls.create(relay, relay_entity::use::application);
    relay_connector& leg = call.incoming;
    if (!from.listens() || !from.sig())
        return relay.calls.remove(call);
    copy_properties(from, leg, 0);
    leg.create_facility_entity(*from.sig().get());
    const std::vector<event> asked =
        leg.facilities() ? leg.facilities()->decode_list(request.facilities) : std::vector<event>();
    const auto found = std::ranges::find_if(asked, &event::is<fty_event_q950_cc_t_request>);
    if (found == asked.end() || !leg.create_call(from.sig(), from.call_options(), "R_ACCEPT")) {
        relay.self.send(listener,
                        sig_event_accept{.cause = cause_ie::of(cause_facility_not_implemented)});
        return relay.calls.remove(call);
    }
    call.progress.dial();
    relay.self.send(listener, sig_event_accept{.taker = leg.get_call()});
    const auto& completion = *found->as<fty_event_q950_cc_t_request>();
    route_setup(call, from,
                {.bc = bearer_without_media,
                 .cgpn = completion.calling,
                 .cdpn = completion.destination,
                 .facilities = std::move(request.facilities)});
}

void dummy_call(relay_context& relay, gk_interface& registered) {
    relay_entity& call = relay.calls.create(relay, relay_entity::use::signalling);
    copy_properties(registered, call.outgoing, 0);
    if (!call.outgoing.create_call(registered.sig(), registered.call_options(), "R_DUMMY"))
        return relay.calls.remove(call);
    call.outgoing.send(port_identification());
}

// ---- The incoming setup

static void set_parties(relay_entity& call, const gk_interface& from,
                        const sig_event_setup& setup) {
    const relay_context& relay = call.relay;
    relay_connector& leg = call.incoming;
    leg.peer_addr = setup.addr;
    leg.peer_port = setup.port;
    leg.src_name = setup.source_email;
    leg.dst_name = setup.dest_email;
    leg.url = setup.src_url;
    leg.reg_name = relay.registrar.name_of(from, setup.reference);
    const auto& diversion = call.diversion.last;
    const fty_party diverting = diversion ? diversion->diverting : fty_party();
    leg.div_url = diverting.id;
    call_numbers mapped =
        map_numbers(call, from, map_direction::in, {setup.cgpn, setup.cdpn, diverting.number});
    const auto or_alias = [&](const party_number& number, const ucs2_text& name) {
        return !number && name ? relay.interfaces.alias_number(name) : number;
    };
    leg.local = or_alias(mapped.called, leg.dst_name);
    leg.remote = or_alias(mapped.calling, leg.src_name);
    // A map may add digits even to the empty number of a call that nobody has forwarded.
    leg.diverting = diversion ? mapped.diverting : party_number();
    leg.no_cdpn = !setup.cdpn;
    leg.sending_complete = setup.sending_complete || leg.dst_name;

    call.request.calling_name = leg.src_name;
    call.request.called_name = leg.dst_name;
    call.routing.begin({leg.at.slot_bit, leg.local, leg.remote, mapped.diverting, leg.reg_name,
                        leg.sending_complete});
}

static void acknowledge_setup(relay_entity& call) {
    relay_connector& leg = call.incoming;
    if (!call.has_media())
        return;
    if (call.routing.number_is_complete())
        return leg.send(sig_event_call_proc{media_selected(), leg.generates_tones()});
    leg.send(sig_event_setup_ack{.in_band_info = leg.generates_tones(), .media = media_selected()});
    // The features of the phone may already have chosen the special dial tone.
    if (!leg.local.digit_count() && call.progress.is(relay_call_state::dialing))
        leg.play(leg.playing == tone::special_dial ? tone::special_dial : tone::dial);
}

void route_setup(relay_entity& call, gk_interface& from, sig_event_setup setup) {
    call.relay.records.call_event("Call", call.incoming);
    extract_diversion(call, setup);
    set_parties(call, from, setup);
    call.request.setup = std::move(setup);

    const bool at_once = call.incoming.at.setup_ack;
    if (at_once)
        acknowledge_setup(call);
    if (!route_call(call))
        return refuse_unrouted(call);
    if (!at_once)
        acknowledge_setup(call);
    await_digits(call);
}

// ---- Further digits

static std::optional<tone> tone_of_signal(uint8_t signal) {
    static constexpr std::pair<uint8_t, tone> tones[] = {
        {call_signal::dial, tone::dial},
        {call_signal::ringback, tone::ringback},
        {call_signal::busy, tone::busy},
        {call_signal::confirm, tone::confirm},
        {call_signal::call_waiting, tone::call_waiting},
        {call_signal::hold, tone::hold},
        {call_signal::system1, tone::system1},
        {call_signal::system2, tone::system2},
        {call_signal::reorder, tone::reorder},
        {call_signal::special_dial, tone::special_dial}};
    for (const auto& [value, played] : tones)
        if (value == signal)
            return played;
    return std::nullopt;
}

void play_signal(relay_connector& leg, uint8_t signal) {
    leg.play(tone_of_signal(signal));
}

static void append_digits(party_number& number, std::string_view digits) {
    if (!number)
        number = party_number(party_number::isdn_plan, "");
    number.append(digits.substr(0, max_dialled_digits -
                                       std::min(max_dialled_digits, number.digits().size())));
}

// If the setup had no called number, the interface's maps apply to all digits dialled since.
// Returns the mapped digits that are new.
static std::string map_dialled_digits(relay_entity& call, const party_number& digits) {
    relay_connector& leg = call.incoming;
    party_number& dialled = call.request.dialled;
    const gk_interface* from = leg.interface();
    if (!leg.no_cdpn || !from || dialled.digits().size() >= max_dialled_digits)
        return std::string(digits.digits());
    dialled.append(digits);
    const party_number mapped =
        map_numbers(call, *from, map_direction::in, {.called = dialled}).called;
    if (!mapped.digits().starts_with(leg.local.digits())) {
        call.relay.records.call_event("Overlap-CDPN-In-Map-Mismatch", leg);
        leg.local = {};
    }
    return std::string(mapped.digits().substr(leg.local.digit_count()));
}

static void add_to_held_setup(relay_entity& call, const std::string& digits, bool complete) {
    call.attempt.held_setup->sending_complete |= complete;
    if (call.attempt.enum_suffix)
        enum_more_digits(call, digits);
    else
        append_digits(call.attempt.held_setup->cdpn, digits);
}

void on_info(relay_connector& from, sig_event_info& info) {
    relay_entity& call = from.entity;
    relay_connector& to = from.other();
    if (!info.cdpn.digit_count() && !info.sending_complete) {
        if (!info.signal.empty())
            play_signal(to, info.signal.octets[0]);
        if (!info.keypad.empty())
            to.deliver(sig_event_info{.keypad = std::move(info.keypad)});
        return;
    }
    if (!from.is_incoming())
        return;
    if (info.sending_complete) {
        from.sending_complete = true;
        call.routing.complete_number();
    }
    if (from.playing == tone::dial || from.playing == tone::special_dial)
        from.play({});
    const party_number before = from.local;
    const std::string digits = info.cdpn.digit_count() ? map_dialled_digits(call, info.cdpn) : "";
    if (!digits.empty())
        append_digits(from.local, digits);
    if (info.cgpn)
        call.routing.set_calling(from.remote = info.cgpn);
    call.routing.set_called(from.local);

    if (!to.is_in_use()) {
        if (call.progress.is(relay_call_state::dialing))
            route_again(call);
        return;
    }
    if (call.routing.bars_digits_after(before, call.relay.routes, call.relay.interfaces))
        return;
    append_digits(to.remote, digits);
    if (call.attempt.held_setup)
        add_to_held_setup(call, digits, info.sending_complete);
    else if (!digits.empty() || info.sending_complete)
        to.deliver(
            sig_event_info{.cdpn = digits.empty() ? party_number() : with_digits(info.cdpn, digits),
                           .sending_complete = info.sending_complete});
}

// ---- The timers

void on_deadline(relay_entity& call, const p_timer& timer) {
    if (&timer == call.attempt.redirect_deadline.get()) {
        call.attempt.redirect_deadline.reset(); // a later refusal mustn't release the call again
        if (!call.progress.is(relay_call_state::connected))
            call.outgoing.send(sig_event_rel{});
    } else if (&timer == call.transfer.join_deadline.get() && awaits_join(call)) {
        finish_join(call);
    }
}

void on_call_timer(relay_entity& call) {
    if (call.outgoing.has_call())
        return send_next_post_dial_digit(call);
    if (!call.incoming.has_call())
        return;
    if (call.attempt.preempts) {
        // Another call has released its channel for this call.
        reset_for_retry(call, retry_at::same_destination);
    } else if (call.routing.collects_digits() && !call.progress.is(relay_call_state::clearing)) {
        call.relay.records.call_event("Overlap-Timeout", call.incoming);
        call.incoming.sending_complete = true;
        call.routing.complete_number();
    } else {
        return;
    }
    if (route_call(call))
        return;
    call.incoming.play(tone::busy);
    call.incoming.send(sig_event_rel{.cause = call.routing.cause()});
}

} // namespace tarv_os
