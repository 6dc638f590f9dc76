// What the mobile does with its keys: it dials, holds, toggles and transfers.
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/mobility/mobility_call.h"
#include "common/pbx/module/pbx_settings.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/pbx_filter.h"
#include "common/pbx/routing/call_offer.h"
#include "common/pbx/routing/hold.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/users/user_identity.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

void pbx_mobility_call::press(char key) {
    if (mobile())
        digits_.press(key);
}

// ---- Several calls

static bool has_party(const pbx_mobility_local* line) {
    return line && line->links().peer();
}

// Holds the party that the mobile has, and gives it a line without one.
pbx_mobility_local& pbx_mobility_call::open_line() {
    pbx_mobility_local* former = lines_.active();
    pbx_mobility_local& line = make_line();
    activate(line);
    if (former)
        hold(*former);
    line.begin(pbx_mobility_local::direction::to_user, {});
    return line;
}

void pbx_mobility_call::switch_to(pbx_mobility_local& line) {
    pbx_mobility_local* former = lines_.active();
    alive_timer_.stop();
    waiting_tone_timer_.stop();
    activate(line);
    if (former)
        hold(*former);
    if (&line == lines_.active())
        line.connect();
}

void pbx_mobility_call::return_to_held() {
    if (pbx_mobility_local* former = lines_.active())
        former->hang_up();
    if (pbx_mobility_local* line = lines_.next()) {
        switch_to(*line);
        lines_.move_up();
    }
}

void pbx_mobility_call::transfer_held() {
    lines_.active()->known().clears_mobile = true;
    if (transfer(*lines_.held(), *lines_.active()) && !lines_.active())
        return_to_held();
}

bool pbx_mobility_call::on_r_key() {
    dial_timer_.stop();
    const pbx_mobility_local* active = lines_.active();
    if (lines_.held() ? active && active->is_in_call() : lines_.first_waiting() != nullptr) {
        feature_timer_.start(3 * ticks_per_second);
        return false;
    }
    if (lines_.held())
        return_to_held();
    else
        on_feature('#');
    return true;
}

void pbx_mobility_call::on_feature(char digit) {
    dial_timer_.stop();
    feature_timer_.stop();
    if (!mobile())
        return;
    pbx_mobility_local *active = lines_.active(), *held = lines_.held();
    pbx_mobility_local* waiting = lines_.first_waiting();
    if (digit == '#' && has_party(active)) {
        if (held)
            held->known().clears_mobile = true;
        open_line();
        play_tone(pbx_tone::dialling);
    } else if (digit == '0' && waiting) {
        if (pbx_connector_api* caller = waiting->links().served())
            caller->release();
        waiting->hang_up();
    } else if (digit == '1' && has_party(held)) {
        return_to_held();
    } else if (digit == '2' && has_party(active) && (has_party(held) || waiting)) {
        switch_to(has_party(held) ? *held : *waiting);
    } else if (digit == '4' && has_party(held) && active && active->is_in_call()) {
        transfer_held();
    }
}

void pbx_mobility_call::hold_line(pbx_mobility_local& line) {
    if (&line != lines_.active())
        return;
    lines_.hold_active();
    line.links().set_pair(nullptr);
    hold(line);
    if (pbx_connector_api* leg = mobile())
        leg->media().pause();
}

void pbx_mobility_call::retrieve_line(pbx_mobility_local& line) {
    if (mobile() && &line != lines_.active() && (!lines_.active() || party()))
        switch_to(line);
}

pbx_connector_api* pbx_mobility_call::add_call(sig_event_setup setup) {
    if (!mobile() || (lines_.active() && !party()))
        return nullptr;
    pbx_mobility_local& line = open_line();
    line.parties().remote.set_number(setup.cdpn);
    line.parties().remote.h323 = setup.dest_email;
    route(line, std::move(setup));
    return line.ended() ? nullptr : &line;
}

// ---- Dialling

bool pbx_mobility_call::on_plain_key() {
    if (lines_.active() && alive_timer_.running())
        alive_timer_.start(config_.alive_timeout);
    return lines_.active() && mobile();
}

void pbx_mobility_call::on_digit(char digit) {
    constexpr uint32_t pause_after_last_digit = 75;
    pbx_mobility_local& line = *lines_.active();
    if (party())
        return line.recv(ph_event_dtmf{.digit = digit});

    const party_number dialled(party_number::unknown, {&digit, 1});
    party_number& called = line.parties().remote.number;
    if (!called.digit_count())
        change_tone(pbx_tone::stop);
    called.append(dialled);
    line.state().report(call_message_name(line.state().message_of_state()), true);
    event info = sig_event_info{.cdpn = dialled};
    if (!line.intercepts().intercept_recv(info) || &line != lines_.active())
        return;

    if (!line.links().has_dependents()) {
        if (!line.known().routed)
            dial_in(pause_after_last_digit);
    } else if (check_filter(line)) {
        for (pbx_connector_api* dependent : line.links().dependents()) {
            dependent->parties().own.number.append(dialled);
            dependent->xmit(info.clone());
        }
    }
}

void pbx_mobility_call::dial_in(uint32_t ticks) {
    dial_timer_.start(ticks);
    if (alive_timer_.running())
        alive_timer_.start(config_.alive_timeout + ticks);
}

// Releases the mobile when its user may not call what it has dialled.
bool pbx_mobility_call::check_filter(const pbx_mobility_local& line) {
    const device_record* device = owner_.identity().find_device(identity_.device);
    const std::optional<std::string>& filter = owner_.settings().filter;
    if (!filter || (device && device->no_filter) ||
        pbx_.filters().allows(*filter, line.parties().remote.number))
        return true;
    release_mobile(cause_ie::of(cause_outgoing_calls_barred));
    return false;
}

static party_number in_private_plan(const party_number& number) {
    constexpr uint8_t type_bits = 0x70, private_plan = 0x89;
    if (!number.octet3())
        return number;
    party_number changed((number.octet3() & type_bits) | private_plan, number.digits());
    if (number.is_restricted())
        changed.set_restricted(true);
    return changed;
}

void pbx_mobility_call::dial() {
    pbx_mobility_local* line = lines_.active();
    if (!line || !mobile() || line->known().routed || !check_filter(*line))
        return;
    const party_number& given = digits_.calling_number();
    line->marks().calling_number_given = static_cast<bool>(given);
    line->parties().own.number = given ? given : in_private_plan(owner_.calling_number());

    call_offer offer = call_offer::of_party_at(*line);
    offer.setup.cdpn = line->parties().remote.number;
    if (given)
        offer.setup.source_email = {};
    else
        offer.setup.facilities = event_to_packet(std::move(offer.facilities));
    if (route(*line, std::move(offer.setup)))
        digits_.forget_calling_number();
}

// The mobile has its media already, so they are agreed anew when the call is answered.
bool pbx_mobility_call::route(pbx_mobility_local& line, sig_event_setup setup) {
    if (&line != lines_.active())
        return false;
    setup.media = call_offer::of_party_at(line).setup.media;
    setup.call_id = line.ids().call;
    setup.conf_id = line.ids().conference;
    line.media().set_needs_new_media();
    std::vector<event> facilities = fty_packets_to_events(setup.facilities);
    const route_result result =
        pbx_.router().route(owner_, line, std::move(setup), std::move(facilities));
    if (&line != lines_.active())
        return false;
    if (result) {
        line.known().routed = true;
        alive_timer_.stop();
    } else if (!result.cause.is(cause_invalid_number)) { // else more digits may follow
        play_tone(pbx_tone::busy);
    }
    return static_cast<bool>(result);
}

} // namespace tarv_os
