// The life of a mobility call: how the mobile calls in, what other parties do, and the end.
#include "common/pbx/mobility/mobility_call.h"

#include "common/pbx/legs/leg_table.h"
#include "common/pbx/mobility/mobility.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/hold.h"
#include "common/pbx/routing/joining.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

pbx_mobility_call::pbx_mobility_call(pbx_mobility_user& object, pbx_user& owner,
                                     mobile_identity mobile)
    : serial(owner.pbx().own_serial(), "PBX-MOBILITY-CALL", 0), object_(object), owner_(owner),
      identity_(std::move(mobile)), phone_(*this, object.entry(), object.config().tone),
      timers_{.waiting_tone{owner.pbx(), [this] { control_.waiting_tone_ends(); }},
              .delay{owner.pbx(), [this] { on_delay(); }},
              .ringing{owner.pbx(), [this] { on_ringing_time(); }},
              .feature{owner.pbx(), [this] { control_.no_feature_follows(); }},
              .dialling{owner.pbx(), [this] { control_.dial(); }},
              .alive{owner.pbx(), [this] { phone_.release(); }}},
      control_(owner, object.config(), identity_.max_scramble_key, phone_, lines_, timers_,
               [this]() -> pbx_mobility_local& { return make_line(); }) {
    owner.add_holder(*this);
}

pbx_mobility_local& pbx_mobility_call::make_line() {
    return owner_.pbx().legs().make<pbx_mobility_local>(*this, owner_, identity_.device);
}

// ---- The mobile calls in

route_result pbx_mobility_call::accept_mobile(pbx_connector_api& leg, sig_event_setup setup,
                                              party_number preset) {
    preset_number_ = std::move(preset);
    called_in_ = true;
    phone_.follow(&leg);
    pbx_mobility_local& line = make_line();
    lines_.activate(line);
    line.links().set_mobility_pair(phone_.leg());
    line.begin(pbx_mobility_local::direction::from_user, leg.ids().conference);

    const route_result result =
        closed_ ? route_result::refused(cause_normal_unspecified)
                : phone_.connect_to_tones(leg, std::move(setup), pbx_tone::dialling);
    if (result) {
        control_.await_call();
    } else {
        phone_.follow(nullptr); // the router then refuses the mobile's call
        close(result.cause);
    }
    return result;
}

void pbx_mobility_call::mobile_hears_tones() {
    control_.dial_preset(std::exchange(preset_number_, {}));
}

// ---- Other parties

void pbx_mobility_call::add_waiting(pbx_connector_api& caller, const sig_event_setup& setup,
                                    const pbx_mobility_api::ringing& how,
                                    mobile_ringing_time time) {
    const bool first = !lines_.first_waiting();
    pbx_mobility_local& line = make_line();
    line.known().ringing = time;
    lines_.add_waiting(line);
    line.begin_for(caller, setup);
    line.wait();
    if (first)
        control_.call_waits();
    line.await_answer(how.no_reply_time);
}

void pbx_mobility_call::party_alerts(pbx_mobility_local& line, bool in_band) {
    if (&line != lines_.active())
        return;
    if (called_in_)
        phone_.change(pbx_tone::ringback);
    else if (!in_band || !connect_early_media(line))
        phone_.play(pbx_tone::ringback);
}

// A mobile that has called in keeps hearing its source of tones until the other party answers.
bool pbx_mobility_call::connect_early_media(pbx_mobility_local& line) {
    const std::vector<pbx_connector_api*> called = line.links().called_legs();
    if (&line != lines_.active() || called_in_ || !phone_.leg() || called.size() != 1 ||
        !called[0]->is_media_end())
        return false;
    if (line.media().partner() != called[0])
        line.media().join_unpause(*called[0]);
    line.media().set_needs_new_media(); // the answer may come with other media
    return true;
}

void pbx_mobility_call::party_disconnects(pbx_mobility_local& line, sig_event_disc disc) {
    if (&line != lines_.active())
        return;
    if (!phone_.leg())
        close(disc.cause);
    else if (line.known().clears_mobile && !lines_.next())
        phone_.leg()->xmit(std::move(disc));
    else
        control_.party_has_gone();
}

void pbx_mobility_call::line_ended(pbx_mobility_local& line) {
    const bool was_active = &line == lines_.active(), was_held = &line == lines_.held();
    lines_.remove(line);
    if (was_held)
        lines_.hold_first_waiting();
    if (closed_)
        return;
    if (!was_active) {
        if (!lines_.active() && !lines_.next())
            control_.await_call();
    } else if (phone_.leg() && (lines_.next() || !line.known().clears_mobile)) {
        control_.party_has_gone();
    } else {
        phone_.drop(line.state().cause());
        close();
    }
}

// ---- The end

void pbx_mobility_call::join_directly() {
    pbx_connector_api *leg = phone_.leg(), *other = party();
    if (!leg || !other || other->released() || !leg->links().peer() ||
        (never_hangs_up(*leg) && never_hangs_up(*other)))
        return;
    phone_.follow(nullptr);
    lines_.active()->links().set_mobility_pair(nullptr);
    leg->links().set_peer(other);
    if (leg->media().partner() != &other->media().end())
        connect_media(*leg, *other);
}

bool pbx_mobility_call::begin_closing() {
    if (std::exchange(closed_, true))
        return false;
    stop_observing();
    for (pbx_timer* timer : {&timers_.waiting_tone, &timers_.delay, &timers_.ringing,
                             &timers_.feature, &timers_.dialling, &timers_.alive})
        timer->stop_receiving();
    object_.retire_call(*this);
    return true;
}

void pbx_mobility_call::serial_event(serial*, event&) {
    close();
}

void pbx_mobility_call::close(const cause_ie& cause) {
    if (!begin_closing())
        return;
    join_directly();
    phone_.drop(cause);
    if (lines_.active() && lines_.active()->is_in_call() && lines_.held())
        transfer(*lines_.held(), *lines_.active());

    // Move the remaining lines first: ending the active leg may bring the mobile's next call.
    pbx_mobility_local* active = lines_.active();
    if (active)
        lines_.remove(*active);
    if (lines_.next())
        if (pbx_mobility_call* again = object_.make_call(owner_, identity_))
            again->recall(std::exchange(lines_, {}));
    if (active)
        active->hang_up(cause);
    for (pbx_mobility_local* line : lines_.all())
        line->hang_up();
}

void pbx_mobility_call::close_for_good() {
    if (!begin_closing())
        return;
    join_directly();
    phone_.drop();
    for (pbx_mobility_local* line : lines_.all())
        line->hang_up();
}

void pbx_mobility_call::object_ends() {
    close_for_good();
    timers_.dialling.stop();
}

void pbx_mobility_call::user_ends(pbx_user&) {
    phone_.drop();
    close_for_good();
}

void pbx_mobility_call::recall(mobility_lines left) {
    lines_ = std::move(left);
    for (pbx_mobility_local* line : lines_.all())
        line->move_to(this);
    pbx_mobility_local& first = *lines_.next();
    lines_.activate(first);
    lines_.hold_first_waiting();
    ringing_time_ = std::exchange(first.known().ringing, {});
    timers_.delay.start(3 * ticks_per_second);
}

} // namespace tarv_os
