#include "common/pbx/routing/call_flow.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/routing/call_attempt.h"
#include "common/pbx/routing/endpoint_requests.h"
#include "common/pbx/routing/hold.h"
#include "common/pbx/routing/incoming_call.h"
#include "common/pbx/routing/joining.h"
#include "common/pbx/routing/pbx_transfering.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/voip/fty_event.h"
#include "common/voip/media/channels.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

namespace {

bool names_party(event& e) {
    const packet_list* carried = sig_facilities_of(e);
    return carried && find_facility<fty_event_name_identification>(fty_packets_to_events(*carried));
}

// Sends an event from a called leg to the caller. If the event names a party, the caller's phone
// shows that name. Some SIP phones name their user only after the ringing.
void pass_to_caller(pbx_connector_api& leg, pbx_connector_api& caller, event& e) {
    call_attempt* attempt = call_attempt::of(caller);
    if (attempt && names_party(e))
        attempt->caller_sees_name(leg);
    caller.xmit(std::move(e));
}

// Sends the event to the peer. Before the answer: to the calling leg, or to the called legs.
void pass_onward(pbx_connector_api& leg, event& e) {
    if (pbx_connector_api* peer = leg.links().peer())
        return peer->xmit(std::move(e));
    if (pbx_connector_api* caller = leg.links().calling_leg()) {
        if (!caller->state().was_connected())
            pass_to_caller(leg, *caller, e);
    } else if (!leg.state().was_connected()) {
        for (pbx_connector_api* called_leg : leg.links().called_legs())
            called_leg->xmit(e.clone());
    }
}

// ---- Before the answer

// A caller's media offer can have only one answer: the first called leg with early media gives it.
// For other legs, removes the event's media and returns false.
bool admit_early_media(pbx_connector_api& leg, pbx_connector_api& caller, call_media& media) {
    if (!media.channels)
        return true;
    leg.setup().early_media = {}; // the event brings newer media
    if (!caller.media().partner())
        caller.media().join(leg);
    if (caller.media().partner() == &leg.media().end())
        return true;
    media = {};
    return false;
}

void keep_for_answer(pbx_connector_api& leg, call_media& media) {
    if (media.channels)
        leg.setup().early_media = std::exchange(media, {});
}

void complete_media(pbx_connector_api& leg, call_media& media) {
    if (!media.channels && leg.setup().early_media.channels)
        media = std::move(leg.setup().early_media);
}

// Sends the kept events about early media after the media themselves. While those are still held
// back, pass_on() keeps the events again.
void pass_early_media_events(pbx_connector_api& leg) {
    for (event& kept : std::exchange(leg.setup().early_media_events, {}))
        leg.media().pass_on(kept);
}

bool is_in_band(const event& e) {
    const auto* alert = e.as<sig_event_alert>();
    const auto* progress = e.as<sig_event_progress>();
    return alert ? alert->in_band_info : progress && progress->in_band_info;
}

bool others_are_called(const pbx_connector_api& leg, const pbx_connector_api& caller) {
    return std::ranges::any_of(caller.links().called_legs(), [&](const pbx_connector_api* other) {
        return other != &leg && !other->released();
    });
}

// True if media without a tone wait for the answer. An H.323 phone that has got those of a DECT
// handset can't change to those of a SIP line, so the caller wouldn't hear the line. In other calls
// such media aren't kept back, so that the caller hears the first word after the answer. A SIP
// caller gets them only with the answer anyway, so this doesn't ask for the caller's protocol. Call
// this only for media: the user's rules may ask for the time, which scripts see.
bool line_may_follow(const pbx_connector_api& caller) {
    const call_attempt* attempt = call_attempt::of(caller);
    return attempt && attempt->may_go_on_to_line();
}

// True if the caller should hear the tone of this leg. Otherwise the caller's phone plays the
// ringing tone itself. It must while others are called, too: most phones don't return to their own
// ringing tone when the leg declines. So must an H.323 phone that can't change its media, as when
// the only DECT handset has deflected the call to a SIP line.
bool caller_hears_tone(pbx_connector_api& leg, pbx_connector_api& caller, const packet& offered) {
    const channels_type type = channels_packet_peek(offered).type;
    const bool is_h323 = type == channels_type::h323 || type == channels_type::h323efc;
    return !others_are_called(leg, caller) &&
           (!offered || is_h323 || !caller.media().needs_new_media() ||
            !caller.keeps_early_media());
}

// Lets the caller's phone play the ringing tone.
void replace_tone(pbx_connector_api& leg, event& e) {
    keep_for_answer(leg, *sig_media_of(e));
    e = sig_event_alert{.facilities = std::move(*sig_facilities_of(e))};
}

void pass_progress(pbx_connector_api& leg, pbx_connector_api& caller, event& e) {
    call_attempt* attempt = call_attempt::of(caller);
    if (attempt && e.is<sig_event_call_proc, sig_event_alert>())
        attempt->called_leg_proceeds(leg);
    // A SIP endpoint that sends its own ringing tone may send no alert.
    const bool from_phone = leg.user() && leg.user()->kind() == user_kind::user;
    if (e.is<sig_event_progress>() && is_in_band(e)) {
        if (from_phone && leg.state().code() < call_state::alerting)
            leg.state().set_call_state(call_message::x_alert);
        if (attempt)
            attempt->called_leg_rings(leg);
    }
    if (caller.state().was_connected())
        return;

    // With the media of a further phone that rings, but sends no tone, the caller's phone would
    // play silence instead of the ringing tone.
    const bool rings_already =
        caller.state().code() == call_state::alerting && !e.is<sig_event_progress>();
    if (is_in_band(e)) {
        complete_media(leg, *sig_media_of(e));
        if (!caller_hears_tone(leg, caller, sig_media_of(e)->channels))
            replace_tone(leg, e);
    } else if (sig_media_of(e)->channels && (rings_already || line_may_follow(caller))) {
        keep_for_answer(leg, *sig_media_of(e));
    }
    call_media& media = *sig_media_of(e);
    // Every phone sends these two messages, so they are no progress for the caller. Keep only their
    // media, for the answer.
    if (from_phone && e.is<sig_event_setup_ack, sig_event_call_proc>())
        return keep_for_answer(leg, media);
    admit_early_media(leg, caller, media);
    const std::optional<call_message> message = message_from_endpoint(e);
    if (!message || caller.state().code() < state_after(*message))
        pass_to_caller(leg, caller, e);
    else if (media.channels) // the caller knows the state already, but not the media
        caller.xmit(sig_event_progress{.media = std::move(media), .in_band_info = true});
    pass_early_media_events(leg);
}

// ---- The answer

// True if the caller has dialled a user or an outside line other than the one that answers. At
// another PBX, anybody may answer.
static bool answers_for_another(const pbx_connector_api& leg, const pbx_connector_api& caller) {
    const endpoint_addr& dialled = caller.parties().remote;
    return caller.user() && leg.user() && !leg.pbx().peers().is_pbx(*leg.user()) &&
           dialled_by(*caller.user(), dialled.number, dialled.h323).object != leg.user();
}

void name_connected_party(pbx_connector_api& leg, pbx_connector_api& caller, sig_event_conn& conn) {
    const pbx_user* user = leg.user();
    endpoint_addr& own = leg.parties().own;
    bool is_known = true; // otherwise the caller sees the name that the line has given
    if (!user || user->kind() == user_kind::gateway) {
        if (user && user->pseudo() && conn.cn)
            user->pseudo()->adapt_connected_number(conn.cn);
        if (conn.cn && user && leg.pbx().peers().is_pbx(*user) &&
            conn.cn.digits() != own.number.digits()) { // another user has answered, there or here
            own = {.number = conn.cn, .h323 = conn.cn_name};
            leg.parties().withheld.clear(); // applied to the party that was called
            name_by_number(leg.pbx(), own);
        } else {
            is_known = false;
        }
        if (conn.cn)
            own.set_number(conn.cn);
    } else {
        if (conn.cn.is_restricted())
            own.number.set_restricted(true);
        conn.cn = own.number;
    }
    if (answers_for_another(leg, caller))
        caller.state().note_new_party();
    set_remote_party(caller, leg);
    const endpoint_addr& shown = caller.parties().remote;
    if (conn.cn)
        conn.cn = shown.number;
    if (is_known)
        conn.cn_name = shown_party(leg.pbx(), shown, caller.user()).name;
    if (conn.conf_id)
        for (pbx_connector_api* each : {&leg, &caller})
            each->set_ids({each->ids().call, *conn.conf_id});
}

void pass_answer(pbx_connector_api& leg, pbx_connector_api& caller, sig_event_conn& conn) {
    name_connected_party(leg, caller, conn);
    if (caller.state().was_connected()) {
        make_peers(caller, leg);
        send_ct_complete(caller, transfer_end::primary);
        begin_media(caller, leg);
        caller.state().report_new_party();
        if (leg.links().mobility_pair())
            leg.state().report("r-ct");
        return;
    }

    if (call_attempt* attempt = call_attempt::of(caller)) {
        if (attempt->caller_sees_other_name(leg))
            add_connected_name(caller, conn);
        attempt->end();
    }
    pbx_connector_api* const object = caller.links().peer(); // a fork that has yet to answer
    leg.links().set_calling_leg(nullptr);
    caller.links().set_peer(&leg);
    if (!caller.marks().plays_tone)
        caller.media().join(leg);
    complete_media(leg, conn.media);
    if (caller.media().partner() == &leg.media().end() && caller.media().needs_new_media())
        caller.media().unpause();
    if (leg.links().mobility_pair()) // applications see a mobile's answer as a new party
        for (pbx_connector_api* joined : {&caller, &leg})
            joined->state().report("r-ct");
    caller.xmit(std::move(conn));
    pass_early_media_events(leg);
    party_found(caller);
    if (object)
        object->release(cause_ie::of(cause_answered_elsewhere));
}

// ---- At any time

void pass_digits(pbx_connector_api& leg, event& e) {
    sig_event_info& info = *e.as<sig_event_info>();
    if (leg.setup().held)
        return continue_held_setup(leg, info);
    call_attempt* attempt = leg.state().was_connected() ? nullptr : call_attempt::of(leg);
    if (!attempt || attempt->add_digits(info))
        pass_onward(leg, e);
}

static bool expects_media(const sig_event_channels& channels) {
    const channels_command command = channels.media.command;
    return command == channels_command::proposal || command == channels_command::request;
}

void pass_channels(pbx_connector_api& leg, event& e) {
    sig_event_channels& channels = *e.as<sig_event_channels>();
    // After a request for an offer, a SIP line reports the end of the hold itself.
    if (channels.media.channels && channels.media.command != channels_command::request)
        end_former_hold(leg);
    if (pbx_connector_api* caller = leg.links().calling_leg()) {
        if (caller->state().was_connected())
            return;
        // An H.323 gateway names its media just before the tone.
        if (channels.media.command == channels_command::select &&
            (line_may_follow(*caller) ||
             !caller_hears_tone(leg, *caller, channels.media.channels))) {
            keep_for_answer(leg, channels.media);
        } else if (admit_early_media(leg, *caller, channels.media)) {
            caller->xmit(std::move(e));
            pass_early_media_events(leg);
        }
        return;
    }
    pbx_connector_api* const peer = leg.links().peer();
    if (peer && leg.state().has(call_flag::holding) && !leg.marks().holds_by_pbx)
        peer->marks().got_media_on_hold = true;
    if (pbx_connector_api* partner = leg.media().partner())
        return partner->xmit(std::move(e));

    const bool is_held_by_pbx = leg.marks().holds_by_pbx || (peer && peer->marks().holds_by_pbx);
    if (is_held_by_pbx || (!peer && leg.state().was_connected())) {
        // Nobody else answers: an application holds the call, or the party has left, and the target
        // of the transfer still rings. The first offer of a woken phone waits for the target.
        if (expects_media(channels) && leg.media().needs_new_media())
            leg.xmit(sig_event_channels{{.command = channels_command::close}});
    } else if (!peer || !peer->media().partner()) {
        pass_onward(leg, e);
    }
}

// ---- The end

static bool is_heard(pbx_connector_api& leg) {
    if (const pbx_connector_api* peer = leg.links().peer())
        return !pbx_transfering::of(*peer);
    pbx_connector_api* caller = leg.links().calling_leg();
    return caller && !caller->state().was_connected() &&
           caller_hears_tone(leg, *caller, leg.setup().early_media.channels);
}

// A leg that disconnects stays connected only while the other party can hear its tones or
// announcement.
void pass_disconnect(pbx_connector_api& leg, event& e) {
    if (!e.as<sig_event_disc>()->in_band_info || !is_heard(leg))
        return leg.release();
    if (pbx_connector_api* caller = leg.links().calling_leg();
        caller && leg.setup().early_media.channels) { // they waited while a phone rang
        event announcement = sig_event_progress{.in_band_info = true};
        pass_progress(leg, *caller, announcement);
    }
    pass_onward(leg, e);
}

// A phone that has received a text message ends the call normally.
bool has_received_text(const pbx_connector_api& leg, const cause_ie& cause) {
    return !leg.marks().has_media && cause.is(cause_normal) &&
           find_facility<fty_event_tarvelonics_message>(leg.setup().facilities);
}

void called_leg_ends(pbx_connector_api& leg, pbx_connector_api& caller, sig_event_rel release) {
    leg.links().set_calling_leg(nullptr);
    if (caller.released())
        return;
    if (has_received_text(leg, release.cause)) {
        party_found(caller); // otherwise another phone that refuses the text would count
        return caller.xmit(std::move(release));
    }
    call_attempt* attempt = call_attempt::of(caller);
    if (attempt && attempt->continue_after_failure(leg, release.cause)) {
        // A mobile that rings after a delay needn't wait if no other phone rings.
        const std::vector<pbx_connector_api*> left = caller.links().called_legs();
        if (!left.empty() && std::ranges::all_of(left, &pbx_connector_api::is_delayed))
            left.front()->start_now();
    } else if (pbx_transfering* transfer = pbx_transfering::of(caller)) {
        transfer->failed(release.cause, &leg);
    } else if (pbx_connector_api* peer = caller.links().peer(); !peer) {
        caller.xmit(std::move(release));
    } else if (attempt && peer->state().is_parked()) {
        attempt->end();
        set_remote_party(caller, *peer);
    }
}

} // namespace

bool still_rings(const pbx_connector_api& caller) {
    return !std::ranges::all_of(caller.links().called_legs(), &pbx_connector_api::released);
}

void release_peers(pbx_connector_api& leg, const sig_event_rel& release) {
    if (pbx_connector_api* peer = leg.links().peer()) {
        if (pbx_transfering::of(*peer)) { // the transferring party needn't wait for the outcome
            end_hold(leg);
            leg.links().set_peer(nullptr);
        } else {
            peer->xmit(release);
        }
    }
    for (pbx_connector_api* called_leg : leg.links().called_legs())
        called_leg->xmit(release);
    if (pbx_connector_api* caller = leg.links().calling_leg())
        called_leg_ends(leg, *caller, release);
}

void pass_received(pbx_connector_api& leg, event& e) {
    pbx_connector_api* const caller = leg.links().calling_leg();
    if (caller)
        store_name(leg, e);
    if (caller && !e.is<sig_event_facility>())
        show_diverted_party(leg, e);
    if (auto* setup = e.as<sig_event_setup>()) {
        handle_setup(leg, *setup);
    } else if (caller && e.is<sig_event_setup_ack, sig_event_call_proc, sig_event_progress,
                              sig_event_alert>()) {
        pass_progress(leg, *caller, e);
    } else if (caller && e.is<sig_event_conn>()) {
        if (caller->released()) // the leg answered after the caller had hung up
            leg.release();
        else
            pass_answer(leg, *caller, *e.as<sig_event_conn>());
    } else if (!caller && e.is<sig_event_conn>() && is_for_all_phones(leg)) {
        leg.release(); // another phone has answered for the user
    } else if (e.is<sig_event_info>()) {
        pass_digits(leg, e);
    } else if (e.is<sig_event_channels>()) {
        pass_channels(leg, e);
    } else if (e.is<ph_event_dtmf>()) {
        leg.media().pass_on(e);
    } else if (auto* carrier = e.as<sig_event_facility>()) {
        if (handle_requests(leg, *carrier))
            pass_onward(leg, e);
    } else if (e.is<sig_event_disc>()) {
        pass_disconnect(leg, e);
    } else if (auto* release = e.as<sig_event_rel>()) {
        release->cause = leg.state().cause();
        release_peers(leg, *release);
    } else if (e.is<sig_event_user_info, sig_event_progress, sig_event_alert, sig_event_conn,
                    sig_event_call_proc, sig_event_setup_ack, sig_event_security_info>()) {
        pass_onward(leg, e);
    }
}

} // namespace tarv_os
