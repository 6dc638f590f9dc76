// The call to the mobile, until it answers or is given up.
#include "common/os/kernel.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/mobility/mobility.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/joining.h"
#include "common/pbx/routing/routed_setup.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/user_presence.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

route_result pbx_mobility_call::ring(pbx_connector_api& caller, const sig_event_setup& setup,
                                     const pbx_mobility_api::ringing& how,
                                     mobile_ringing_time time) {
    ringing_time_ = time;
    pbx_mobility_local& line = make_line();
    lines_.activate(line);
    line.begin_for(caller, setup);
    route_result result = route_result::placed();
    if (how.delay && !closed_)
        timers_.delay.start(how.delay * ticks_per_second);
    else
        result = call_mobile();
    if (result) {
        line.await_answer(how.no_reply_time);
    } else {
        // The router handles the returned failure, so close() must not release the caller.
        line.links().set_calling_leg(nullptr);
        close(result.cause);
    }
    return result;
}

pbx_connector_api* pbx_mobility_call::call_back(sig_event_setup setup) {
    if (!setup.conf_id)
        setup.conf_id = kernel::create_guid();
    pbx_mobility_local& line = make_line();
    line.parties().remote.set_number(setup.cdpn);
    line.parties().remote.h323 = setup.dest_email;
    line.known().routed = true;
    stored_setup_ = std::move(setup);
    lines_.activate(line);
    line.begin(pbx_mobility_local::direction::from_user, *stored_setup_->conf_id);
    if (const route_result result = call_mobile(); !result)
        close(result.cause);
    return line.ended() ? nullptr : &line;
}

void pbx_mobility_call::on_delay() {
    if (const route_result result = call_mobile(); !result)
        close(result.cause);
}

bool pbx_mobility_call::delays(const pbx_mobility_local& line) const {
    return &line == lines_.active() && timers_.delay.is_pending();
}

void pbx_mobility_call::skip_delay() {
    if (timers_.delay.running())
        timers_.delay.start(1);
}

// The setup has no media offer. Media are negotiated when the user answers, but not when a mailbox
// does.
route_result pbx_mobility_call::call_mobile() {
    pbx_mobility_local* line = lines_.active();
    if (closed_ || !line || !(line->links().peer_or_caller() || stored_setup_))
        return route_result::refused(cause_normal_unspecified);
    answer_counts_ = !ringing_time_.min;

    pbx_connector_api& out = phone_.make_caller();
    leg_parties& parties = out.parties();
    parties.own = line->parties().remote;
    if (const pbx_connector_api* caller = line->links().peer_or_caller())
        parties.own.number = address_seen_by(*caller, out.user()).number;
    if (stored_setup_)
        parties.own.set_number(user_seen_by(owner_, out.user()).number);
    parties.remote.set_number(identity_.address.number);
    parties.remote.h323 = identity_.address.name;
    out.set_ids({.call = kernel::create_guid(), .conference = line->ids().conference});

    sig_event_setup setup = routed_setup::of_party_at(out).setup;
    setup.cdpn = identity_.address.number;
    setup.dest_email = identity_.address.name;
    setup.sending_complete = true;
    setup.user_user = line->known().user_user;
    setup.hops = line->known().hops;
    setup.call_id = out.ids().call;
    setup.conf_id = out.ids().conference;

    const sig_party owner = user_seen_by(owner_, out.user());
    std::vector<event> facilities = facility_list(
        fty_event_forked{}, fty_event_diverting_leg2{.counter = 1,
                                                     .reason = diversion_reason::unconditional,
                                                     .diverting = {owner.number, owner.name}});
    if (!parties.own.dn.empty())
        facilities.emplace_back(fty_event_name_identification{
            .name = parties.own.dn, .restricted = parties.own.number.is_restricted()});
    const route_result result =
        owner_.pbx().router().route(owner_, out, std::move(setup), std::move(facilities));
    if (!result)
        timers_.alive.stop();
    return result;
}

void pbx_mobility_call::on_mobile_event(event& e) {
    if (const auto* release = e.as<sig_event_rel>()) {
        if (phone_.leg()) // the mobile's call goes on with another party
            phone_.follow(nullptr);
        mobile_fails(release->cause);
    } else if (e.is<sig_event_call_proc>()) {
        proceeding_ = true;
        pbx_connector_api* caller =
            lines_.active() ? lines_.active()->links().calling_leg() : nullptr;
        if (caller && caller->state().code() < call_state::complete)
            caller->xmit(sig_event_call_proc{});
    } else if (const auto* progress = e.as<sig_event_progress>()) {
        // SIP lines send no SIG_CALL_PROC. The caller doesn't get the network's ringing tone.
        if (object_.config().no_alert && (proceeding_ || progress->in_band_info))
            mobile_alerts({});
    } else if (auto* alert = e.as<sig_event_alert>()) {
        proceeding_ = true;
        mobile_alerts(std::move(*alert));
    } else if (auto* conn = e.as<sig_event_conn>()) {
        mobile_answers(std::move(*conn));
    } else if (const auto* carrier = e.as<sig_event_facility>()) {
        const std::vector<event> told = fty_packets_to_events(carrier->facilities);
        pass_hold_notices(told);
        if (!find_facility<fty_event_ct_complete>(told) || !phone_.is_reached() ||
            !phone_.called_leg())
            return;
        // The mobile has transferred its call. Let the transfer join the media first.
        phone_.follow(phone_.called_leg());
        send(*this, serial_event_close{.closing = this});
    }
}

// The mobile's network holds and retrieves the call. The party may already have learnt of the hold
// from the mobile's media.
void pbx_mobility_call::pass_hold_notices(const std::vector<event>& told) {
    if (std::exchange(passes_notices_, true))
        return; // transfers have joined calls to mobiles in a circle
    for (const event& each : told) {
        pbx_mobility_local* line = lines_.active();
        pbx_connector_api* party = line ? line->links().peer() : nullptr;
        const bool holds = each.is<fty_event_hold_notify, fty_event_remote_hold>();
        if (!party || !(holds || each.is<fty_event_retrieve_notify, fty_event_remote_retrieve>()))
            continue;
        party->xmit_fty(each.clone());
        if (each.is<fty_event_remote_hold, fty_event_remote_retrieve>())
            line->marks().last_request = holds ? hold_request::hold : hold_request::retrieve;
        line->state().set_flag(call_flag::holding, holds);
    }
    passes_notices_ = false;
}

void pbx_mobility_call::mobile_alerts(sig_event_alert alert) {
    pbx_mobility_local* line = lines_.active();
    if (phone_.is_reached() || !line || !line->links().peer_or_caller() ||
        std::exchange(alerted_, true))
        return;
    alert.media = {}; // the caller doesn't hear the network's tones, so its phone must play one
    alert.in_band_info = false;
    alert.progress = {};
    alert.facilities = {};
    if (owner_.pbx().settings().alert_presence)
        for (fty_event_presence_notify& entry : owner_.presence().current())
            alert.facilities.add(event_to_packet(std::move(entry)));
    line->alert(std::move(alert));
    if (const uint32_t seconds = answer_counts_ ? ringing_time_.max : ringing_time_.min)
        timers_.ringing.start(seconds * ticks_per_second);
}

void pbx_mobility_call::mobile_answers(sig_event_conn conn) {
    if (phone_.is_reached())
        return;
    timers_.ringing.stop();
    phone_.follow(phone_.called_leg());
    // An announcement can't answer as a mobile. Two connected ones would play for ever.
    const bool is_announcement = phone_.leg() && phone_.leg()->marks().plays_tone;
    pbx_mobility_local* line = lines_.active();
    if (!line || !answer_counts_ || is_announcement)
        return give_up();
    line->links().set_mobility_pair(phone_.leg());
    if (!stored_setup_) {
        conn.cn = {};
        conn.media = {};
        return line->answer(std::move(conn));
    }
    sig_event_setup setup = std::move(*stored_setup_);
    stored_setup_.reset();
    phone_.play(pbx_tone::off);
    if (!control_.route(*line, std::move(setup)))
        timers_.alive.stop();
}

void pbx_mobility_call::on_ringing_time() {
    if (std::exchange(answer_counts_, true))
        give_up();
    else if (ringing_time_.max > ringing_time_.min)
        timers_.ringing.start((ringing_time_.max - ringing_time_.min) * ticks_per_second);
}

void pbx_mobility_call::give_up() {
    phone_.drop();
    if (pbx_mobility_local* line = lines_.active(); line && line->rings_alone())
        line->no_reply();
    close(cause_ie::of(cause_no_user_responding));
}

// The user's other phones stop ringing if the call was declined, or if the mobile is busy and a
// single call makes the user busy. If the call was declined, or no other phone rings, the user
// counts as busy, whatever the cause.
void pbx_mobility_call::mobile_fails(const cause_ie& cause) {
    const pbx_mobility_local* line = lines_.active();
    const pbx_connector_api* caller = line ? line->links().calling_leg() : nullptr;
    if (!caller)
        return close(cause);

    // If a SIP line has sent only tones, they may have said that the mobile is busy.
    const bool declined =
        line->state().has_seen(call_message::x_alert) &&
        (cause.is(cause_call_rejected) || (cause.is(cause_user_busy) && proceeding_));
    const bool busy_for_all =
        cause.is(cause_user_busy) && owner_.settings().is_busy_with_any_phone();
    if (declined || busy_for_all) {
        std::vector<pbx_connector_api*> others = caller->links().called_legs();
        std::erase(others, line);
        unlink_and_release(others);
    }
    // The router then follows the user's busy rule.
    close(declined || line->rings_alone() ? cause_ie::of(cause_user_busy) : cause);
}

} // namespace tarv_os
