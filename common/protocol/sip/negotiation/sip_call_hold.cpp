#include "common/protocol/sip/negotiation/sip_call_hold.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

using sdp::direction;

direction sip_call_hold::mode_of_holds(hold of_peer) const {
    if (of_peer == hold::by_request || app_holds_ == hold::by_request)
        return direction::inactive;
    if (of_peer == hold::by_notice)
        return direction::recvonly;
    return app_holds_ == hold::by_notice ? direction::sendonly : direction::sendrecv;
}

void sip_call_hold::apply_to_channel() {
    sip_channel* channel = call_.channel();
    if (!channel)
        return;
    const bool renegotiating =
        !call_.exchange.is_idle() && call_.state() >= sip_call_state::connected;
    if (mode_ == direction::inactive || renegotiating)
        channel->media.media_inactive();
    else if (mode_ == direction::recvonly && !call_.provider.settings.no_recvonly)
        channel->media.media_recvonly();
    else if (mode_ == direction::sendonly)
        channel->media.media_sendonly();
    else
        channel->media.media_sendrecv();
}

void sip_call_hold::change_mode(direction next) {
    if (next == mode_)
        return;
    call_.note_function("change_media_mode", "%s -> %s ", sdp::direction_name(mode_),
                        sdp::direction_name(next));
    mode_ = next;
    apply_to_channel();
}

// ---- The peer

void sip_call_hold::peer_offers(direction offered) {
    if (call_.state() == sip_call_state::holding)
        return;
    switch (offered) {
    case direction::sendrecv:
        return peer_offers_to_talk();
    case direction::recvonly:
        return held_peer_retrieves();
    case direction::sendonly:
        if (mode_ == direction::sendrecv || mode_ == direction::inactive)
            peer_holds(hold::by_notice);
        return;
    case direction::inactive:
        return peer_holds(hold::by_request);
    }
}

void sip_call_hold::peer_answers(direction answered) {
    const bool suspended = call_.state() == sip_call_state::suspended;
    if (!suspended && call_.state() != sip_call_state::connected)
        return;
    if (answered == direction::inactive)
        return peer_holds(hold::by_request);
    if (suspended || mode_ == direction::inactive) {
        peer_retrieves();
        peer_holds_ = hold::no;
        follow_holds();
    }
    if (answered == direction::sendonly && mode_ == direction::sendrecv)
        peer_holds(hold::by_notice);
    else if (answered == direction::sendrecv && mode_ == direction::recvonly)
        peer_offers_to_talk();
}

void sip_call_hold::peer_holds(hold how) {
    if (how == hold::by_notice) {
        peer_retrieves();
        if (call_.state() == sip_call_state::holding)
            return;
    }
    peer_holds_ = how;
    follow_holds();
    if (how == hold::by_notice)
        return call_.report_facility(fty_event_hold_notify{});
    if (call_.state() != sip_call_state::connected || call_.sig_app.has(sip_option::no_remote_hold))
        return;
    call_.change_state(sip_call_state::suspended);
    call_.report_facility(fty_event_remote_hold{});
}

void sip_call_hold::peer_retrieves() {
    if (call_.state() != sip_call_state::suspended)
        return;
    peer_holds_ = hold::no;
    call_.change_state(app_holds_ == hold::by_request ? sip_call_state::holding
                                                      : sip_call_state::connected);
    call_.report_facility(fty_event_remote_retrieve{});
    if (app_holds_ != hold::no)
        follow_holds();
}

void sip_call_hold::peer_offers_to_talk() {
    if (mode_ == direction::inactive && call_.state() == sip_call_state::disconnected)
        return;
    const hold before = peer_holds_;
    peer_retrieves();
    peer_holds_ = hold::no;
    change_mode(before == hold::by_request ? mode_of_holds(hold::no) : direction::sendrecv);
    if (before == hold::by_notice)
        call_.report_facility(fty_event_retrieve_notify{});
}

void sip_call_hold::held_peer_retrieves() {
    const hold before = peer_holds_;
    peer_retrieves();
    peer_holds_ = hold::no;
    if (call_.state() == sip_call_state::holding)
        return;
    change_mode(direction::sendonly);
    if (before == hold::no || !std::exchange(peer_was_held_, false))
        return;
    if (before == hold::by_notice)
        call_.report_facility(fty_event_retrieve_notify{});
    // The other party has retrieved the call, too, but the peer hasn't been notified.
    if (app_holds_ == hold::no)
        call_.postponed_facilities.add_notice(fty_event_retrieve_notify{});
}

void sip_call_hold::peer_joins_parties() {
    if (mode_ == direction::recvonly)
        peer_offers_to_talk();
}

bool sip_call_hold::take_retrieval_by_answer() {
    if (peer_holds_ != hold::by_notice || mode_ != direction::sendrecv)
        return false;
    peer_holds_ = hold::no;
    return true;
}

void sip_call_hold::restore() {
    const auto before = before_;
    if (before.peer_holds != peer_holds_)
        before.peer_holds == hold::no ? peer_offers_to_talk() : peer_holds(before.peer_holds);
    change_mode(before.mode);
}

// ---- The call layer

void sip_call_hold::on_facility(const event& facility) {
    peer_was_held_ |= facility.is<fty_event_hold_notify, fty_event_remote_hold>();
    if (facility.is<fty_event_hold_notify>()) {
        app_holds_ = hold::by_notice;
        hold_notice_ = notice::in_sdp;
        if (mode_ == direction::sendrecv)
            follow_holds();
    } else if (facility.is<fty_event_retrieve_notify>()) {
        app_holds_ = hold::no;
        hold_notice_ = notice::none;
        if (mode_ == direction::sendonly)
            follow_holds();
    } else if (facility.is<fty_event_remote_hold>()) {
        app_holds_ = hold::by_request;
        if (call_.state() == sip_call_state::connected)
            call_.change_state(sip_call_state::holding);
        follow_holds();
    } else if (facility.is<fty_event_remote_retrieve>()) {
        app_holds_ = hold::no;
        if (call_.state() == sip_call_state::holding)
            call_.change_state(sip_call_state::connected);
        change_mode(direction::sendrecv);
    }
}

void sip_call_hold::notify_new_party() const {
    if (call_.state() == sip_call_state::suspended)
        call_.report_facility(fty_event_remote_hold{});
    else if (peer_holds_ == hold::by_notice)
        call_.report_facility(fty_event_hold_notify{});
}

} // namespace tarv_os
