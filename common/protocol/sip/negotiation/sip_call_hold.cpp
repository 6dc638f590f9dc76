#include "common/protocol/sip/negotiation/sip_call_hold.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

using sdp::direction;

sip_call_hold::hold sip_call_hold::with_pause(hold by_other_party) const {
    if (!is_paused_)
        return by_other_party;
    return std::max(by_other_party, call_.provider.settings.hold_notify_as_inactive
                                        ? hold::by_request
                                        : hold::by_notice);
}

direction sip_call_hold::mode() const {
    const hold app = with_pause(app_);
    if (!has_media_ || app == hold::by_request)
        return direction::inactive;
    if (!asks_peer_ && peer_ == peer::holds_by_request)
        return direction::inactive;
    if (!app_receives_)
        return direction::sendonly;
    if (asks_peer_ || peer_ == peer::talks)
        return direction::sendrecv;
    if (peer_ == peer::holds_by_notice)
        return direction::recvonly;
    return peer_ == peer::only_listens || app == hold::by_notice ? direction::sendonly
                                                                 : direction::sendrecv;
}

direction sip_call_hold::mode_of_own_hold() const {
    switch (app_holds()) {
    case hold::no:
        return direction::sendrecv;
    case hold::by_notice:
        return direction::sendonly;
    case hold::by_request:
        break;
    }
    return direction::inactive;
}

void sip_call_hold::apply_to_channel() {
    sip_channel* channel = call_.channel();
    if (!channel)
        return;
    const direction now = mode();
    const bool renegotiating =
        !call_.exchange.is_idle() && call_.state() >= sip_call_state::connected;
    if (now == direction::inactive || renegotiating)
        channel->media.media_inactive();
    else if (now == direction::recvonly && !call_.provider.settings.no_recvonly)
        channel->media.media_recvonly();
    else if (now == direction::sendonly)
        channel->media.media_sendonly();
    else
        channel->media.media_sendrecv();
}

void sip_call_hold::follow_change(direction before) {
    const direction now = mode();
    if (now == before)
        return;
    call_.note_function("change_media_mode", "%s -> %s ", sdp::direction_name(before),
                        sdp::direction_name(now));
    apply_to_channel();
}

// ---- The peer

// While the holding party's media are closed, "recvonly" is answered with "inactive". The held peer
// may then offer the same.
bool sip_call_hold::limits_media_on_hold() const {
    return call_.state() == sip_call_state::holding
               ? peer_ != peer::talks
               : peer_ == peer::only_listens && call_.app_media.has_closed_media();
}

bool sip_call_hold::begins_hold_by_notice(direction offered) const {
    return offered == direction::sendonly && (peer_ != peer::holds_by_notice || asks_peer_);
}

bool sip_call_hold::is_changed_by(direction offered) const {
    const bool listens = offered == direction::sendrecv || offered == direction::recvonly;
    return begins_hold_by_notice(offered) ||
           (is_held_by_peer() ? listens : offered == direction::inactive && peer_ == peer::talks);
}

void sip_call_hold::peer_offers(direction offered) {
    if (offered == direction::inactive && limits_media_on_hold())
        return;
    switch (offered) {
    case direction::sendrecv:
        return peer_offers_to_talk();
    case direction::recvonly:
        return held_peer_retrieves();
    case direction::sendonly:
        if (begins_hold_by_notice(offered))
            peer_holds(peer::holds_by_notice);
        return;
    case direction::inactive: // the call state can show only one hold by request
        return peer_holds(call_.state() == sip_call_state::holding ? peer::holds_by_notice
                                                                   : peer::holds_by_request);
    }
}

void sip_call_hold::peer_answers(direction answered) {
    const bool suspended = call_.state() == sip_call_state::suspended;
    if (!suspended && call_.state() != sip_call_state::connected)
        return;
    if (answered == direction::inactive)
        return peer_holds(peer::holds_by_request);
    if (suspended || mode() == direction::inactive) {
        report_retrieval();
        peer_does(peer::accepts);
    }
    if (answered == direction::sendonly && (suspended || mode() == direction::sendrecv))
        peer_holds(peer::holds_by_notice);
    else if (answered == direction::sendrecv && mode() == direction::recvonly)
        peer_offers_to_talk();
}

void sip_call_hold::peer_does(peer what) {
    const direction before = mode();
    if (std::exchange(has_new_party_, false))
        app_ = hold::no;
    peer_ = what;
    asks_peer_ = false;
    follow_change(before);
}

void sip_call_hold::peer_holds(peer how) {
    if (sip_channel* channel = call_.channel())
        channel->media.peer_holds();
    const bool by_notice = how == peer::holds_by_notice;
    if (by_notice)
        report_retrieval();
    peer_does(how);
    if (by_notice)
        return call_.report_facility(fty_event_hold_notify{});
    if (call_.state() != sip_call_state::connected || call_.sig_app.has(sip_option::no_remote_hold))
        return;
    call_.change_state(sip_call_state::suspended);
    call_.report_facility(fty_event_remote_hold{});
}

void sip_call_hold::report_retrieval() {
    if (call_.state() != sip_call_state::suspended)
        return;
    call_.change_state(app_holds() == hold::by_request ? sip_call_state::holding
                                                       : sip_call_state::connected);
    call_.report_facility(fty_event_remote_retrieve{});
}

void sip_call_hold::peer_offers_to_talk() {
    if (mode() == direction::inactive && call_.state() == sip_call_state::disconnected)
        return;
    const peer before = peer_;
    report_retrieval();
    const bool keeps_our_hold =
        app_holds() == hold::by_notice &&
        (before == peer::holds_by_request || call_.app_media.has_closed_media_to_hold() ||
         sip_has_paused_media(call_));
    peer_does(keeps_our_hold ? peer::accepts : peer::talks);
    if (before == peer::holds_by_notice)
        call_.report_facility(fty_event_retrieve_notify{});
}

void sip_call_hold::held_peer_retrieves() {
    const peer before = peer_;
    report_retrieval();
    peer_does(peer::only_listens);
    if (before == peer::holds_by_notice && peer_was_held_)
        call_.report_facility(fty_event_retrieve_notify{});
    if (peer_may_miss_retrieval()) {
        peer_was_held_ = is_paused_;
        call_.postponed_facilities.add_notice(fty_event_retrieve_notify{});
    }
}

void sip_call_hold::peer_joins_parties() {
    if (mode() == direction::recvonly)
        peer_offers_to_talk();
}

void sip_call_hold::report_retrieval_by_answer() {
    if (peer_ != peer::holds_by_notice || mode() != direction::sendrecv)
        return;
    peer_does(peer::accepts);
    call_.report_facility(fty_event_retrieve_notify{});
}

void sip_call_hold::restore() {
    const auto before = before_;
    if (is_hold(before.what) && before.what != peer_)
        peer_holds(before.what);
    else if (!is_hold(before.what) && is_hold(peer_))
        peer_offers_to_talk();
    const direction mode_before = mode();
    peer_ = before.what;
    asks_peer_ = before.is_asked;
    offer_retrieves_ = before.offer_retrieves;
    follow_change(mode_before);
}

// ---- The call layer

void sip_call_hold::on_facility(const event& facility) {
    const direction before = mode();
    if (facility.is<fty_event_hold_notify>()) {
        app_ = hold::by_notice;
        hold_notice_ = notice::in_sdp;
    } else if (facility.is<fty_event_retrieve_notify>()) {
        app_ = hold::no;
        app_receives_ = true;
        asks_peer_ = peer_ == peer::holds_by_request;
        hold_notice_ = notice::none;
    } else if (facility.is<fty_event_remote_hold>()) {
        app_ = hold::by_request;
        if (call_.state() == sip_call_state::connected)
            call_.change_state(sip_call_state::holding);
    } else if (facility.is<fty_event_remote_retrieve>()) {
        app_ = hold::no;
        asks_peer_ = is_held_by_peer();
        if (call_.state() == sip_call_state::holding)
            call_.change_state(sip_call_state::connected);
    }
    if (app_ != hold::no) {
        peer_was_held_ = true;
        asks_peer_ = false;
        offer_retrieves_ = false;
    }
    has_new_party_ = false;
    if (!is_held_by_peer())
        peer_ = peer::accepts;
    follow_change(before);
}

void sip_call_hold::begin_pause() {
    const direction before = mode();
    is_paused_ = peer_was_held_ = true;
    pause_is_due_ = false;
    asks_peer_ = false;
    if (!is_held_by_peer())
        peer_ = peer::accepts;
    follow_change(before);
}

void sip_call_hold::end_pause() {
    const direction before = mode();
    is_paused_ = false;
    app_receives_ = true;
    if (!is_held_by_peer())
        peer_ = peer::accepts;
    follow_change(before);
}

void sip_call_hold::app_describes(bool receives) {
    const direction before = mode();
    has_media_ = true;
    app_receives_ = receives;
    follow_change(before);
}

void sip_call_hold::notify_new_party() const {
    if (call_.state() == sip_call_state::suspended)
        call_.report_facility(fty_event_remote_hold{});
    else if (peer_ == peer::holds_by_notice)
        call_.report_facility(fty_event_hold_notify{});
}

} // namespace tarv_os
