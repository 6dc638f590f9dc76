// The life of a mobility call: the mobile's leg, its tones, what other parties do, and the end.
#include "common/pbx/mobility/mobility_call.h"

#include "common/pbx/legs/leg_table.h"
#include "common/pbx/mobility/mobility.h"
#include "common/pbx/module/pbx_settings.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/call_offer.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/users/user_table.h"
#include "common/voip/fty_event.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

class pbx_mobility_call::watcher final : public pbx_intercept {
public:
    explicit watcher(pbx_mobility_call& call) : call_(call) {}

private:
    bool intercept_xmit(event& e) override {
        if (e.is<sig_event_conn>() && !call_.out_)
            call_.answer_mobile();
        return true;
    }

    bool intercept_recv(event& e) override {
        const auto* key = e.as<ph_event_dtmf>();
        if (key)
            call_.press(key->digit);
        return !key;
    }

    void leg_ended(pbx_connector_api& leg) override {
        call_.watcher_ = nullptr;
        call_.close(leg.state().cause());
    }

    pbx_mobility_call& call_;
};

pbx_mobility_call::pbx_mobility_call(pbx_mobility_user& object, pbx_user& owner,
                                     mobile_identity mobile)
    : object_(object), pbx_(owner.pbx()), owner_(owner), config_(object.config()),
      identity_(std::move(mobile)), digits_(*this, config_.r_key, identity_.highest_key),
      waiting_tone_timer_(pbx_,
                          [this] {
                              if (pbx_connector_api* other = party())
                                  lines_.active()->media().join_unpause(*other);
                          }),
      delay_timer_(pbx_, [this] { on_delay(); }), ring_timer_(pbx_, [this] { on_ringing_time(); }),
      feature_timer_(pbx_, [this] { digits_.feature('#'); }), dial_timer_(pbx_, [this] { dial(); }),
      alive_timer_(pbx_, [this] { release_mobile(); }), close_timer_(pbx_, [this] { close(); }) {
    owner.add_holder(*this);
}

// ---- Its legs

pbx_connector_api* pbx_mobility_call::party() const {
    return lines_.active() ? lines_.active()->links().peer() : nullptr;
}

pbx_connector_api* pbx_mobility_call::mobile() const {
    pbx_connector_api* leg = watcher_ ? watcher_->leg() : nullptr;
    return leg && !leg->released() ? leg : nullptr;
}

void pbx_mobility_call::watch(pbx_connector_api* leg) {
    if (watcher_)
        std::exchange(watcher_, nullptr)->remove();
    if (leg && !leg->ended() && !closed_)
        watcher_ = &leg->intercepts().make<watcher>(*this);
}

pbx_mobility_local& pbx_mobility_call::make_line() {
    return pbx_.legs().make<pbx_mobility_local>(*this, owner_, identity_.device);
}

pbx_mobility_out& pbx_mobility_call::make_out() {
    out_ = &pbx_.legs().make<pbx_mobility_out>(*this, pbx_);
    out_->owner().set(object_.entry());
    out_->marks().has_media = true;
    return *out_;
}

void pbx_mobility_call::activate(pbx_mobility_local& line) {
    if (closed_ || line.ended())
        return;
    lines_.activate(line);
    line.links().set_pair(mobile());
}

// ---- The mobile calls in

route_result pbx_mobility_call::take_mobile(pbx_connector_api& leg, sig_event_setup setup,
                                            party_number preset) {
    preset_number_ = std::move(preset);
    called_in_ = true;
    watch(&leg);
    pbx_mobility_local& line = make_line();
    activate(line);
    alive_timer_.start(config_.alive_timeout);
    line.begin(pbx_mobility_local::direction::from_user, leg.ids().conference);

    const route_result result = closed_
                                    ? route_result::refused(cause_normal_unspecified)
                                    : connect_to_tones(leg, std::move(setup), pbx_tone::dialling);
    if (!result) {
        watch(nullptr); // the router refuses its call
        close(result.cause);
    }
    return result;
}

// The source of the dial tone has answered. It plays on, but is no longer the mobile's peer.
void pbx_mobility_call::answer_mobile() {
    constexpr uint32_t preset_pause = 25;
    pbx_connector_api* leg = mobile();
    if (!leg)
        return;
    if (pbx_connector_api* source = leg->links().peer())
        source->marks().plays_tone = true;
    leg->links().set_peer(&make_out());
    if (!preset_number_ || !lines_.active())
        return;
    lines_.active()->parties().remote.number = std::exchange(preset_number_, {});
    dial_in(preset_pause);
    change_tone(pbx_tone::stop);
}

// ---- Tones

route_result pbx_mobility_call::connect_to_tones(pbx_connector_api& leg, sig_event_setup setup,
                                                 pbx_tone tone) {
    setup.user_user = pbx_.settings().tone_command(tone);
    pbx_user* source = config_.tone.empty() ? nullptr : pbx_.users().find_user_by_cn(config_.tone);
    return source ? pbx_.router().route_call(object_.entry(), leg, std::move(setup), {}, source)
                  : pbx_.router().call_tone_source(leg, std::move(setup));
}

void pbx_mobility_call::play_tone(pbx_tone tone) {
    if (pbx_connector_api* leg = mobile())
        leg->media().unjoin();
    if (pbx_connector_api* leg = mobile(); leg && leg->links().peer()) {
        sig_event_setup setup;
        setup.media.channel = -1;
        connect_to_tones(*leg, std::move(setup), tone);
    }
}

void pbx_mobility_call::change_tone(pbx_tone tone) {
    if (pbx_connector_api* leg = mobile())
        leg->media_peer_xmit(sig_event_user_info{.user_user = pbx_.settings().tone_command(tone)});
}

// ---- Other parties

void pbx_mobility_call::add_waiting(pbx_connector_api& caller, const sig_event_setup& setup,
                                    const pbx_mobility_api::ringing& how,
                                    mobile_ringing_time time) {
    constexpr uint32_t tone_length = 20;
    const bool first = !lines_.first_waiting();
    pbx_mobility_local& line = make_line();
    line.known().ringing = time;
    lines_.add_waiting(line);
    line.begin_for(caller, setup, how.no_reply_time);
    line.alert({.facilities = {{event_to_packet(fty_event_call_waiting{})}}});
    if (!first || !party() || !mobile())
        return;
    party()->media().pause();
    play_tone(pbx_tone::busy);
    waiting_tone_timer_.start(tone_length);
}

void pbx_mobility_call::party_alerts(pbx_mobility_local& line, bool in_band) {
    if (&line != lines_.active())
        return;
    if (called_in_)
        change_tone(pbx_tone::ringback);
    else if (!in_band || !party_plays(line))
        play_tone(pbx_tone::ringback);
}

// A mobile that has called in stays with its source of tones until the answer.
bool pbx_mobility_call::party_plays(pbx_mobility_local& line) {
    const std::vector<pbx_connector_api*> called = line.links().dependents();
    if (&line != lines_.active() || called_in_ || !mobile() || called.size() != 1 ||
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
    if (!mobile())
        close(disc.cause);
    else if (line.known().clears_mobile && !lines_.next())
        mobile()->xmit(std::move(disc));
    else
        lose_party();
}

void pbx_mobility_call::line_ended(pbx_mobility_local& line) {
    const bool was_active = &line == lines_.active(), was_held = &line == lines_.held();
    lines_.remove(line);
    if (was_held)
        lines_.move_up();
    if (closed_)
        return;
    if (!was_active) {
        if (!lines_.active() && !lines_.next())
            alive_timer_.start(config_.alive_timeout);
    } else if (mobile() && (lines_.next() || !line.known().clears_mobile)) {
        lose_party();
    } else {
        drop_mobile(line.state().cause());
        close();
    }
}

void pbx_mobility_call::lose_party() {
    waiting_tone_timer_.stop();
    if (!lines_.next())
        alive_timer_.start(config_.alive_timeout);
    play_tone(pbx_tone::busy);
}

// ---- The end

// The end of its leg closes the call.
void pbx_mobility_call::release_mobile(const cause_ie& cause) {
    if (pbx_connector_api* leg = mobile())
        leg->release(cause);
}

// Whether it rings or has answered; nothing more is heard of it.
void pbx_mobility_call::drop_mobile(const cause_ie& cause) {
    pbx_connector_api* leg = mobile();
    watch(nullptr);
    if (out_)
        std::exchange(out_, nullptr)->dismiss(cause);
    if (leg)
        leg->release(cause);
}

void pbx_mobility_call::join_directly() {
    pbx_connector_api *leg = mobile(), *other = party();
    if (!leg || !other || other->released() || !leg->links().peer())
        return;
    watch(nullptr);
    lines_.active()->links().set_pair(nullptr);
    leg->links().set_peer(other);
    if (leg->media().partner() != &other->media().end())
        leg->media().join_unpause(*other);
}

bool pbx_mobility_call::begin_closing() {
    if (std::exchange(closed_, true))
        return false;
    stop_observing();
    for (pbx_timer* timer : {&waiting_tone_timer_, &delay_timer_, &ring_timer_, &feature_timer_,
                             &dial_timer_, &alive_timer_, &close_timer_})
        timer->stop();
    object_.retire_call(*this);
    return true;
}

void pbx_mobility_call::close(const cause_ie& cause) {
    if (!begin_closing())
        return;
    join_directly();
    drop_mobile(cause);
    if (lines_.active() && lines_.active()->is_in_call() && lines_.held())
        transfer(*lines_.held(), *lines_.active());

    // What is left moves first: the active leg's end may bring the next call for this mobile.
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
    drop_mobile();
    for (pbx_mobility_local* line : lines_.all())
        line->hang_up();
}

void pbx_mobility_call::user_ends(pbx_user&) {
    drop_mobile();
    close_for_good();
}

void pbx_mobility_call::recall(mobility_lines left) {
    lines_ = std::move(left);
    for (pbx_mobility_local* line : lines_.all())
        line->move_to(this);
    pbx_mobility_local& first = *lines_.next();
    lines_.activate(first);
    lines_.move_up();
    ringing_time_ = std::exchange(first.known().ringing, {});
    delay_timer_.start(3 * ticks_per_second);
}

} // namespace tarv_os
