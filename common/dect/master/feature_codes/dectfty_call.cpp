#include "common/dect/master/feature_codes/dectfty_call.h"

#include "common/voip/fty_event.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

dectfty_call::dectfty_call(dectfty_ep& endpoint)
    : dtmffty_call(endpoint, 0), module_(endpoint.module()) {
    module_.add(*this);
}

dectmaster_ep* dectfty_call::get_ep() const {
    return endpoint() ? static_cast<dectfty_ep*>(endpoint())->endpoint() : nullptr;
}

void dectfty_call::ended() {
    fty_module_call::remove();
    legs.withdraw();
    legs.release_all(sig_event_rel{});
    if (dectmaster_call_if* to_pbx = call()) {
        to_pbx->radio_event(this, sig_event_rel{});
        to_pbx->legs.remove(*this);
    }
}

void dectfty_call::call_from_pbx(const sig_event_setup& setup) {
    pbx_offer_ = &setup.media;
    incoming_call(setup);
    pbx_offer_ = nullptr;
}

bool dectfty_call::is_alone(const leg* but) const {
    return !call() && legs.offered().empty() && (!legs.selected() || legs.selected() == but);
}

// ---- From the radios

void dectfty_call::radio_event(leg* from, event e) {
    if (retired())
        return;
    if (auto* rel = e.as<sig_event_rel>())
        return leg_released(from, std::move(*rel));
    if (from && e.is<sig_event_disc>())
        return from->send(sig_event_rel{});
    if (from && e.is<sig_event_alert, sig_event_conn>()) {
        if (!legs.selected())
            select_leg(*from, e.is<sig_event_conn>() || sig_media_of(e)->channels);
        rings_ = e.is<sig_event_alert>();
    }
    user_event(std::move(e));
}

void dectfty_call::leg_released(leg* from, sig_event_rel rel) {
    if (!is_alone(from)) {
        if (offer_after_move(rel.cause))
            return;
        user_event(std::move(rel));
        if (retired() || !is_alone(from))
            return;
    }
    if (from)
        legs.remove(*from);
    end();
}

// If the handset has moved to another radio before it sent media, the call is offered there, too.
bool dectfty_call::offer_after_move(const cause_ie& cause) {
    if (!legs.offered().empty()) { // the call is already offered there
        legs.release_selected();
        return true;
    }
    dectmaster_ep* const endpoint = get_ep();
    if (!unconfirmed_ || cause.value() != cause_answered_elsewhere || !legs.setup() || !endpoint)
        return false;
    legs.release_selected();
    module_.master().start_radio_legs(*this, endpoint, *legs.setup(), legs.facilities());
    return true;
}

void dectfty_call::select_leg(leg& chosen, bool has_media) {
    legs.select(chosen);
    for (packet& facility : held_facilities_from_pbx_)
        peer_event(sig_event_facility{.facilities = {{std::move(facility)}}});
    held_facilities_from_pbx_ = {};
    unconfirmed_ = !has_media;
    if (display_)
        chosen.send(sig_event_info{.display = std::exchange(display_, {})});
}

void dectfty_call::radio_channel_event(leg*, event e) {
    if (call())
        call()->radio_channel_event(this, std::move(e));
}

// ---- From the master call

const char* dectfty_call::radio_name() const {
    return legs.selected() ? legs.selected()->radio_name() : leg::radio_name();
}

context_t dectfty_call::radio() const {
    return legs.selected() ? legs.selected()->radio() : 0;
}

std::vector<event> dectfty_call::take_held_facilities() {
    return legs.selected() ? legs.selected()->take_held_facilities() : std::vector<event>();
}

void dectfty_call::send(event e) {
    if (retired())
        return;
    if (e.is<sig_event_disc, sig_event_rel>())
        legs.withdraw();
    auto* const facility = e.as<sig_event_facility>();
    if (facility && !legs.selected() && !legs.offered().empty()) {
        for (packet& each : facility->facilities)
            held_facilities_from_pbx_.add(std::move(each));
        return;
    }
    const bool released = e.is<sig_event_rel>();
    if (released && call())
        call()->legs.remove(*this);
    peer_event(std::move(e));
    if (released && legs.empty())
        end();
}

void dectfty_call::send_channel(event e) {
    if (legs.selected())
        legs.selected()->send_channel(std::move(e));
}

// ---- The engine's side towards the PBX

void dectfty_call::network_setup(sig_event_setup& setup, const std::vector<event>& request) {
    if (dectmaster_ep* from = get_ep())
        module_.master().create_master_call(*this, *from, setup, request);
}

void dectfty_call::send_network(event e) {
    add_answer(e, &crossed_offers::to_second);
    if (call())
        call()->radio_event(this, std::move(e));
}

std::vector<event> dectfty_call::decode_network_facility(const packet_list& packets) {
    return call() ? call()->fty_decode(packets) : std::vector<event>();
}

packet_list dectfty_call::encode_network_facility(const std::vector<event>& facilities) {
    return call() ? call()->fty_encode(facilities) : packet_list();
}

// ---- The engine's side towards the handset

void dectfty_call::user_setup(sig_event_setup setup, const std::vector<event>& facilities) {
    if (dectmaster_ep* to = get_ep())
        module_.master().start_radio_legs(*this, to, setup, facilities);
    else
        radio_event(nullptr, sig_event_rel{.cause = cause_ie::of(cause_subscriber_absent)});
}

void dectfty_call::send_user(event e) {
    add_answer(e, &crossed_offers::to_first);
    const auto* const disc = e.as<sig_event_disc>();
    // A ringing handset that moves is called at two radios.
    if (disc || e.is<sig_event_rel>())
        release_offered(disc ? cause_ie() : e.as<sig_event_rel>()->cause);
    if (leg* const to = legs.selected()) {
        if (disc && rings_) // the user hasn't answered, so wouldn't hear a busy tone
            return to->send(sig_event_rel{.cause = disc->cause});
        return to->send(std::move(e));
    }
    const std::vector<leg*> offered = legs.offered();
    if (auto* info = e.as<sig_event_info>()) {
        if (info->display)
            display_ = std::move(info->display);
        for (leg* to : offered)
            to->send(sig_event_info{.cdpn = info->cdpn,
                                    .keypad = info->keypad,
                                    .signal = info->signal,
                                    .cgpn = info->cgpn});
    } else if (const auto* facility = e.as<sig_event_facility>()) {
        const std::vector<event> facilities = fty_packets_to_events(facility->facilities);
        for (leg* to : offered)
            to->send(sig_event_facility{.facilities = to->fty_encode(facilities)});
    } else if (e.is<sig_event_user_info>()) {
        for (leg* to : offered)
            to->send(e.clone());
    }
}

void dectfty_call::release_offered(const cause_ie& cause) {
    const std::vector<leg*> offered = legs.offered();
    for (leg* to : offered)
        to->send(sig_event_rel{.cause = cause});
}

std::vector<event> dectfty_call::decode_user_facility(const packet_list& packets) {
    return legs.selected() ? legs.selected()->fty_decode(packets) : std::vector<event>();
}

// While several legs ring, facilities stay unencoded: send_user() encodes them for each leg.
packet_list dectfty_call::encode_user_facility(const std::vector<event>& facilities) {
    if (legs.selected())
        return legs.selected()->fty_encode(facilities);
    packet_list plain;
    for (const event& each : facilities)
        plain.add(event_to_packet(each.clone()));
    return plain;
}

// ---- Joining two calls: they exchange their PBX sides

void dectfty_call::join(dtmffty_call& other) {
    auto& theirs = static_cast<dectfty_call&>(other);
    dectmaster_call_if *const here = call(), *const there = theirs.call();
    if (here)
        here->legs.release_selected();
    if (there)
        there->legs.select(*this);
    if (here)
        here->legs.select(theirs);
    if (pbx_offer_) // the other call has picked up this one
        theirs.crossed_ = cross_offers(theirs.offer(), *pbx_offer_);
    if (!theirs.crossed_) {
        ask_for_media();
        theirs.ask_for_media();
    }
    if (is_alone(nullptr)) // the other call had no PBX side yet
        end();
}

void dectfty_call::add_answer(event& e, call_media crossed_offers::*side) {
    auto* const conn = e.as<sig_event_conn>();
    if (conn && crossed_ && (*crossed_.*side).channels && !conn->media.channels)
        conn->media = std::exchange(*crossed_.*side, {});
}

void dectfty_call::ask_for_media() {
    if (call() && legs.selected())
        legs.selected()->send(
            sig_event_channels{.media = {.channels = packet_from_type(channels_type::remote),
                                         .command = channels_command::request}});
}

// ---- Interception

// The argument is a one-character type, optionally followed by "*" and four more characters.
cause_ie dectfty_call::interception(const party_number& own,
                                    const std::optional<std::string>& argument) {
    const cause_ie refused = cause_ie::of(cause_destination_out_of_order);
    const serial_ref& service = module_.interception();
    if (!service.get())
        return refused;
    if (!argument) {
        serial::send(service, fty_event_interception_deactivate{.e164 = own.digits()});
        return {};
    }
    const bool with_code = argument->size() == 6 && (*argument)[1] == '*';
    if (argument->size() != 1 && !with_code)
        return refused;
    serial::send(service, fty_event_interception_activate{
                              .e164 = own.digits(),
                              .info = with_code ? argument->substr(2) : std::string(),
                              .code = static_cast<uint8_t>((*argument)[0])});
    return {};
}

} // namespace tarv_os
