// The call layer's side of the exchange. Its offers and answers are called channels, and arrive in
// events of the call.
#pragma once

#include "common/protocol/sip/description/sip_media_events.h"
#include "common/protocol/sip/negotiation/sip_session.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

// Details of the last offer or answer of the call layer, in addition to its description.
struct sip_app_channels {
    // LOCAL, REMOTE or RELAY; none before the first channels.
    channels_type type = channels_type::none;
    channels_descriptor offer{sip_side::app}; // the offer in the last PROPOSAL
    bool came_with_conn = false;              // the last event was SIG_CONN
    bool had_sdp = false;          // the last event brought SDP, with or without channels
    bool are_from_sip = false;     // the other party is a SIP call, too
    bool has_closed_media = false; // the other party has closed its media for now
    bool closes_to_hold = false;   // the other party has closed its media to hold the call
    bool next_is_new = false;      // the next channels count as new, even if they are the same
};

class sip_app_media {
public:
    sip_app_media(sip_call& call, sip_descriptions& descriptions)
        : call_(call), descriptions_(descriptions) {}

    channels_type type() const { return last_.type; }
    bool ends_here() const { return last_.type == channels_type::local; }
    bool has_our_ports() const { return channels_has_our_ports(last_.type); }
    const channels_descriptor& last_offer() const { return last_.offer; }
    bool came_with_conn() const { return last_.came_with_conn; }
    bool had_sdp() const { return last_.had_sdp; }
    // True if the other party is a SIP phone, and the peer gets that phone's own SDP.
    bool passes_sdp_on() const { return last_.are_from_sip && !has_our_ports(); }
    // The other party has closed its media for now. It answers no new offer until it resumes.
    bool has_closed_media() const { return last_.has_closed_media; }
    // The other party has closed its media to hold the call. The peer may still hear music.
    bool has_closed_media_to_hold() const { return last_.closes_to_hold; }
    // The other party has retrieved the call, and will describe its media again.
    void end_silence() { last_.has_closed_media = last_.closes_to_hold = false; }
    // False if the call layer won't be given the peer's latest description.
    bool learns_peer_description() const {
        return !last_.has_closed_media &&
               descriptions_.change.wanted_answer != channels_command::none;
    }

    // Handles the channels of an event from the call layer. If the event has to wait for another
    // event, returns the type of that event, otherwise null.
    const event_type* handle(event& e);

    // Adds the peer's channels to an event on its way to the call layer. Returns false if the event
    // needs channels, but there are none.
    bool complete(event& e);
    call_media channels_out(); // the peer's channels that the call layer waits for; may be empty
    // Sends SIG_CHANNELS; channels_out() fills it on its way to the call layer.
    void report_channels();

    void offer_music(); // forgets both descriptions; the peer will only receive
    // The call layer has moved the call to other media. Its last offer describes the former party,
    // but a relay would still answer the peer with it.
    void treat_next_as_new() {
        last_.next_is_new = true;
        last_.offer.clear();
    }

    // ---- Refused changes: sip_refused_change.cpp

    // True if the peer has refused the call layer's media, and must be offered them once more.
    // After renew_offer() a second refusal counts.
    bool keeps_refused_offer() const;
    void renew_offer();

private:
    const event_type* await_first_offer(const packet& request);
    void fill(call_media& media);
    call_media hand_out(channels_command command, const channels& record) const;
    channels answer_of_peer();
    channels active_channels() const;

    // Defined in sip_refused_change.cpp.
    bool handle_refusal(const private_event_media& given);
    bool must_refuse_change() const;
    void pass_refusal_on();
    void restore_earlier_session();

    sip_call& call_;
    sip_descriptions& descriptions_;
    sip_app_channels last_;
};

} // namespace tarv_os
