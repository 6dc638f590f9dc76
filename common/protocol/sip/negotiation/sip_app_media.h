// The call layer's side of the exchange: its channels come and go in events.
#pragma once

#include "common/protocol/sip/negotiation/sip_call_media.h"
#include "common/protocol/sip/negotiation/sip_media_events.h"

namespace tarv_os {

// What the exchange keeps of the call layer's last channels beside their description.
struct sip_app_channels {
    channels_type type = channels_type::none; // LOCAL, REMOTE or RELAY once it is known
    channels_descriptor offer{sip_side::app}; // the last PROPOSAL
    channels_command wanted_answer = channels_command::select; // of the peer; none: it has chosen
    bool had_sdp = false;    // the last event, whether or not it had channels
    bool no_address = false; // which is why this side only sends
    bool pauses = false;     // the party there has taken its media down
    bool moved = false;      // the next ones are news, whatever they say
};

class sip_app_media {
public:
    sip_app_media(sip_call& call, sip_descriptions& said) : call_(call), said_(said) {}

    channels_type type() const { return last_.type; }
    bool is_local() const { return media_end_here(last_.type); }
    const channels_descriptor& last_offer() const { return last_.offer; }
    bool had_sdp() const { return last_.had_sdp; }
    // It answers no offer of the peer before it goes on. Only what was open then may get an answer.
    bool pauses() const { return last_.pauses; }
    // Else it doesn't hear what the peer has said last.
    bool listens() const { return !last_.pauses && last_.wanted_answer != channels_command::none; }

    void begin_exchange() { last_.wanted_answer = channels_command::select; }

    enum class result : uint8_t { nothing, processed, awaits_ports };
    // What an event says of media enters the exchange: sip_app_media_in.cpp. The event that must
    // come before this one can pass, or null.
    const event_type* take(event& e);

    // What the exchange has for the call layer joins an event on its way there. False: the event
    // was to bring channels, and there are none.
    bool complete(event& e);
    call_media channels_out(); // without channels when there is nothing to give
    void give_channels();      // SIG_CHANNELS, filled from channels_out() when it passes

    void offer_music(); // all that was said is forgotten, and the peer only listens
    void expect_news() { last_.moved = true; }

private:
    result take_channels(const private_event_media& given);
    const event_type* await_first_offer(const packet& request);
    void fill(call_media& media);
    call_media hand_out(channels_command command, const channels& record) const;
    channels active_channels() const;

    sip_call& call_;
    sip_descriptions& said_;
    sip_app_channels last_;
};

} // namespace tarv_os
