#include "common/protocol/sip/negotiation/sip_call_hold.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

using sdp::direction;

bool sip_call_hold::is_held_by_peer() const {
    return call_.state() == sip_call_state::suspended || mode_ == direction::recvonly;
}

bool sip_call_hold::is_mutual() const {
    return call_.state() == sip_call_state::suspended && app_hold_ == app_hold::requested;
}

bool sip_call_hold::peer_holds_on() const {
    return call_.state() == sip_call_state::suspended && app_hold_ == app_hold::none &&
           peer_knows_hold_;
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
    call_.note("sip_call::change_media_mode(0x%X) %s -> %s ", call_.call_number,
               sdp::direction_name(mode_), sdp::direction_name(next));
    mode_ = next;
    apply_to_channel();
}

void sip_call_hold::peer_answers(direction answered) {
    const bool suspended = call_.state() == sip_call_state::suspended;
    if (!suspended && call_.state() != sip_call_state::connected)
        return;
    if (suspended ? answered != direction::inactive : mode_ == direction::inactive)
        change_mode(direction::sendrecv);
    if (answered == direction::inactive) {
        change_mode(direction::inactive);
        return peer_holds();
    }
    peer_retrieves();
    if (answered == direction::sendonly && mode_ == direction::sendrecv) {
        change_mode(direction::recvonly);
        call_.report_facility(fty_event_hold_notify{});
    } else if (answered == direction::sendrecv && mode_ == direction::recvonly) {
        change_mode(direction::sendrecv);
        call_.report_facility(fty_event_retrieve_notify{});
    }
}

void sip_call_hold::peer_offers(direction offered) {
    if (call_.state() == sip_call_state::holding)
        return;
    const direction before = mode_;
    switch (offered) {
    case direction::sendrecv:
        if (before == direction::inactive && call_.state() == sip_call_state::disconnected)
            return;
        change_mode(direction::sendrecv);
        if (before == direction::inactive)
            peer_retrieves();
        else if (before == direction::recvonly)
            call_.report_facility(fty_event_retrieve_notify{});
        return;
    case direction::inactive:
        change_mode(direction::inactive);
        return peer_holds();
    case direction::recvonly:
        return held_peer_retrieves();
    case direction::sendonly:
        if (before != direction::sendrecv && before != direction::inactive)
            return;
        if (before == direction::inactive)
            peer_retrieves();
        if (call_.state() == sip_call_state::holding)
            return;
        change_mode(direction::recvonly);
        return call_.report_facility(fty_event_hold_notify{});
    }
}

void sip_call_hold::restore(direction before) {
    if (before == mode_)
        return;
    peer_offers(before == direction::recvonly   ? direction::sendonly
                : before == direction::sendonly ? direction::recvonly
                                                : before);
}

void sip_call_hold::peer_holds() {
    if (call_.state() != sip_call_state::connected || call_.sig_app.has(sip_option::no_remote_hold))
        return;
    call_.change_state(sip_call_state::suspended);
    call_.report_facility(fty_event_remote_hold{});
}

void sip_call_hold::peer_retrieves() {
    if (call_.state() != sip_call_state::suspended)
        return;
    call_.change_state(sip_call_state::connected);
    call_.report_facility(fty_event_remote_retrieve{});
    if (app_hold_ == app_hold::requested) {
        call_.change_state(sip_call_state::holding);
        change_mode(direction::inactive);
    } else if (app_hold_ == app_hold::notified) {
        change_mode(direction::sendonly);
    }
}

void sip_call_hold::held_peer_retrieves() {
    const bool held = is_held_by_peer(), by_notice = mode_ == direction::recvonly;
    peer_retrieves();
    if (call_.state() == sip_call_state::holding)
        return;
    change_mode(direction::sendonly);
    if (!held || !std::exchange(peer_knows_hold_, false))
        return;
    if (by_notice)
        call_.report_facility(fty_event_retrieve_notify{});
    // The other party has retrieved the call, too, but the peer hasn't been notified.
    if (app_hold_ == app_hold::none)
        call_.postponed_facilities.add_notice(fty_event_retrieve_notify{});
}

void sip_call_hold::on_facility(const event& facility) {
    const auto turn = [&](direction from, direction to) {
        if (mode_ == from)
            change_mode(to);
    };
    peer_knows_hold_ |= facility.is<fty_event_hold_notify, fty_event_remote_hold>();
    if (facility.is<fty_event_hold_notify>()) {
        app_hold_ = app_hold::notified;
        hold_notice_ = notice::in_sdp;
        turn(direction::sendrecv, direction::sendonly);
    } else if (facility.is<fty_event_retrieve_notify>()) {
        app_hold_ = app_hold::none;
        hold_notice_ = notice::none;
        turn(direction::sendonly, direction::sendrecv);
    } else if (facility.is<fty_event_remote_hold>()) {
        if (call_.state() == sip_call_state::connected)
            call_.change_state(sip_call_state::holding);
        app_hold_ = app_hold::requested;
        if (mode_ == direction::recvonly)
            retrieve_notify_due_ = true;
        change_mode(direction::inactive);
    } else if (facility.is<fty_event_remote_retrieve>()) {
        app_hold_ = app_hold::none;
        if (call_.state() == sip_call_state::holding)
            call_.change_state(sip_call_state::connected);
        turn(direction::inactive, direction::sendrecv);
    }
}

} // namespace tarv_os
