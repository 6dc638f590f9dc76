#include "common/pbx/mobility/mobility_control.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/mobility/mobile_phone.h"
#include "common/pbx/mobility/mobility_legs.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/pbx_filter.h"
#include "common/pbx/routing/call_attempt.h"
#include "common/pbx/routing/hold.h"
#include "common/pbx/routing/joining.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/number_plan.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

mobility_control::mobility_control(pbx_user& owner, const mobility_config& config,
                                   uint8_t max_scramble_key, mobile_phone& phone,
                                   mobility_lines& lines, mobility_timers& timers,
                                   line_maker new_line)
    : owner_(owner), alive_timeout_(config.alive_timeout), phone_(phone), lines_(lines),
      timers_(timers), new_line_(std::move(new_line)),
      digits_(*this, config.r_key, max_scramble_key) {}

void mobility_control::press(char key) {
    if (phone_.leg())
        digits_.press(key);
}

// ---- Several calls

static bool has_party(const pbx_mobility_local* line) {
    return line && line->links().peer();
}

void mobility_control::activate(pbx_mobility_local& line) {
    if (line.ended())
        return;
    lines_.activate(line);
    line.links().set_mobility_pair(phone_.leg());
}

void mobility_control::hold_active() {
    pbx_mobility_local* line = lines_.active();
    if (!line)
        return;
    lines_.hold_active();
    line->links().set_mobility_pair(nullptr);
    hold(*line);
}

// Holds the mobile's party, and gives the mobile a new line without one. Null if an observer of the
// hold has ended the mobile's call.
pbx_mobility_local* mobility_control::open_line() {
    hold_active();
    if (!phone_.leg())
        return nullptr;
    pbx_mobility_local& line = new_line_();
    activate(line);
    line.begin(pbx_mobility_local::direction::to_user, {});
    line.owner().count(call_message::x_setup); // the user makes this call, so it counts from now on
    return &line;
}

void mobility_control::switch_to(pbx_mobility_local& line) {
    pbx_mobility_local* former = lines_.active();
    waiting_tone_plays_ = false;
    activate(line);
    if (former)
        hold(*former);
    if (&line == lines_.active())
        line.connect();
}

void mobility_control::return_to_held() {
    if (pbx_mobility_local* former = lines_.active())
        former->hang_up();
    if (pbx_mobility_local* line = lines_.next()) {
        switch_to(*line);
        lines_.hold_first_waiting();
    }
}

void mobility_control::transfer_held() {
    lines_.active()->known().clears_mobile = true;
    if (transfer(*lines_.held(), *lines_.active()) && !lines_.active())
        return_to_held();
}

void mobility_control::hold_and_dial() {
    if (!has_party(lines_.active()))
        return;
    if (lines_.held())
        lines_.held()->known().clears_mobile = true;
    if (open_line())
        phone_.play(pbx_tone::dialling);
}

bool mobility_control::on_r_key() {
    timers_.dialling.stop();
    const pbx_mobility_local* active = lines_.active();
    if (lines_.held() ? active && active->is_in_call() : lines_.first_waiting() != nullptr) {
        timers_.feature.start(3 * ticks_per_second);
        return false;
    }
    if (lines_.held())
        return_to_held();
    else
        hold_and_dial();
    return true;
}

void mobility_control::on_feature(char digit) {
    timers_.dialling.stop();
    timers_.feature.stop();
    if (!phone_.leg())
        return;
    pbx_mobility_local *active = lines_.active(), *held = lines_.held();
    // The held line may be that of a waiting caller who hasn't been answered.
    pbx_mobility_local* waiting = held && !has_party(held) ? held : lines_.first_waiting();
    if (digit == '#') {
        hold_and_dial();
    } else if (digit == '0' && waiting) {
        if (pbx_connector_api* caller = waiting->links().calling_leg())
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

void mobility_control::hold_line(pbx_mobility_local& line) {
    if (&line != lines_.active())
        return;
    hold_active();
    if (pbx_connector_api* leg = phone_.leg())
        leg->media().pause();
}

// Makes room for another call. False if the mobile is dialling, or has hung up.
bool mobility_control::hold_party() {
    if (phone_.leg() && lines_.party())
        hold_line(*lines_.active());
    return phone_.leg() && !lines_.active();
}

void mobility_control::retrieve_line(pbx_mobility_local& line) {
    if (&line != lines_.active() && hold_party())
        switch_to(line);
}

pbx_connector_api* mobility_control::add_call(sig_event_setup setup) {
    pbx_mobility_local* line = hold_party() ? open_line() : nullptr;
    if (!line)
        return nullptr;
    line->parties().remote.set_number(setup.cdpn);
    line->parties().remote.h323 = setup.dest_email;
    if (route(*line, std::move(setup)))
        timers_.alive.stop();
    return line->ended() ? nullptr : line;
}

void mobility_control::call_waits() {
    constexpr uint32_t tone_length = 20;
    if (!lines_.party() || !phone_.leg())
        return;
    lines_.party()->media().pause();
    phone_.play(pbx_tone::busy);
    timers_.waiting_tone.start(tone_length);
    waiting_tone_plays_ = true;
}

void mobility_control::waiting_tone_ends() {
    pbx_connector_api* party = lines_.party();
    if (std::exchange(waiting_tone_plays_, false) && party)
        connect_media(*lines_.active(), *party);
}

void mobility_control::party_has_gone() {
    waiting_tone_plays_ = false;
    phone_.play(pbx_tone::busy);
    if (!lines_.next())
        await_call();
}

void mobility_control::await_call() {
    timers_.alive.start(alive_timeout_);
}

// ---- Dialling

bool mobility_control::on_plain_key() {
    if (lines_.active() && timers_.alive.running())
        await_call();
    return lines_.active() && phone_.leg();
}

void mobility_control::on_digit(char digit) {
    constexpr uint32_t pause_after_last_digit = 75;
    pbx_mobility_local& line = *lines_.active();
    if (lines_.party())
        return line.recv(ph_event_dtmf{.digit = digit});
    if (line.state().was_connected()) // the party is being transferred, so nobody hears the key
        return;

    const party_number dialled(party_number::unknown, {&digit, 1});
    party_number& called = line.parties().remote.number;
    if (!called.digit_count())
        phone_.change(pbx_tone::stop);
    called.append(dialled);
    line.state().repeat();
    event info = sig_event_info{.cdpn = dialled};
    if (!line.intercepts().intercept_recv(info) || &line != lines_.active())
        return;

    if (!line.links().has_called_legs()) {
        if (!line.known().routed)
            dial_in(pause_after_last_digit);
    } else if (admit_number(line)) {
        for (pbx_connector_api* called_leg : line.links().called_legs()) {
            called_leg->parties().own.number.append(dialled);
            if (may_dial_on(line, *called_leg))
                called_leg->xmit(info.clone());
        }
    }
}

void mobility_control::on_wrong_key() {
    phone_.release();
}

void mobility_control::dial_preset(party_number called) {
    constexpr uint32_t pause = 25;
    if (!called || !lines_.active())
        return;
    lines_.active()->parties().remote.number = std::move(called);
    dial_in(pause);
    phone_.change(pbx_tone::stop);
}

void mobility_control::dial_in(uint32_t ticks) {
    timers_.dialling.start(ticks);
    if (timers_.alive.running())
        timers_.alive.start(alive_timeout_ + ticks);
}

// Releases the mobile if its user may not call the dialled number.
bool mobility_control::admit_number(const pbx_mobility_local& line) {
    if (owner_.pbx().filters().allows(filter_at(line, owner_), line.parties().remote.number))
        return true;
    phone_.release(cause_ie::of(cause_outgoing_calls_barred));
    return false;
}

// If the user has dialled an outside line, admit_number() has checked all digits. If the user has
// dialled a name, or another user who diverts calls to a line, only the number of the line's leg
// has all digits that go out.
bool mobility_control::may_dial_on(const pbx_mobility_local& line,
                                   const pbx_connector_api& called_leg) const {
    const pbx_user* user = called_leg.user();
    return !user || user->kind() != user_kind::gateway ||
           is_outside_line(dialled_by(owner_, line.parties().remote.number).object) ||
           owner_.pbx().filters().allows(
               filter_at(line, owner_),
               number_seen_by(called_leg, called_leg.parties().own.number, &owner_));
}

void mobility_control::dial() {
    pbx_mobility_local* line = lines_.active();
    if (!line || !phone_.leg() || line->known().routed)
        return;
    if (!admit_number(*line))
        return;
    const party_number& given = digits_.calling_number();
    line->marks().calling_number_given = static_cast<bool>(given);
    const party_number own = owner_.calling_number();
    line->parties().own.number = given ? given : own.octet3() ? own.in_private_plan() : own;

    routed_setup routed = routed_setup::of_party_at(*line);
    routed.setup.cdpn = line->parties().remote.number;
    if (given)
        routed.setup.source_email = {};
    else
        routed.setup.facilities = event_to_packet(std::move(routed.facilities));
    if (route(*line, std::move(routed.setup))) {
        timers_.alive.stop();
        digits_.forget_calling_number();
    }
}

// The mobile already has media, so they are renegotiated when the call is answered.
bool mobility_control::route(pbx_mobility_local& line, sig_event_setup setup) {
    if (&line != lines_.active())
        return false;
    setup.media = routed_setup::of_party_at(line).setup.media;
    setup.call_id = line.ids().call;
    setup.conf_id = line.ids().conference;
    line.media().set_needs_new_media();
    std::vector<event> facilities = fty_packets_to_events(setup.facilities);
    const route_result result =
        owner_.pbx().router().route(owner_, line, std::move(setup), std::move(facilities));
    if (&line != lines_.active())
        return false;
    if (result)
        line.known().routed = true;
    else if (!result.cause.is(cause_invalid_number)) // an invalid number may only be incomplete
        phone_.play(pbx_tone::busy);
    return static_cast<bool>(result);
}

} // namespace tarv_os
