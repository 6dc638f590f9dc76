// The media channel of a SIP call.
#pragma once

#include "common/protocol/sip/description/sip_channel_coders.h"
#include "common/protocol/sip/description/sip_channel_preferences.h"
#include "common/protocol/sip/negotiation/sip_channel_pause.h"
#include "common/protocol/sip/negotiation/sip_local_media.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/voip/ph_event.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// The call layer's end of the media. The call object owns the channel until the call layer closes
// it.
class sip_channel final : public serial {
public:
    MEM_CLASS(sip_channel, "sip_channel")

    enum class state_id : uint8_t { active, paused, unpausing, closed };

    sip_channel(sip_call_user& owner, const char* name, bool traced);
    ~sip_channel() override;

    void serial_event(serial* sender, event& e) override;

    state_id state() const { return state_; }
    void request_close(); // PH-DEACTIVATE notifies the channel's user when the channel has closed
    bool close_requested() const { return close_requested_; }

    // Asks the IP stack about the address.
    const coder_config& get_preferences(const ip_addr& remote) const;

    sip_channel_preferences preferences;
    sip_channel_coders coders;

    // ---- For `media` and `pause`

    sip_call* call() const; // null if the call now has another channel
    void change_state(state_id next);
    void media_closed();
    // Sends channels to the call as if they came from the call layer.
    void send_channels(packet channels, channels_command command);

    // Traces what a function does for this channel: "sip_channel::init(CHANNEL.0) ...".
    template <class... Values>
    void note_function(const char* function, format_for<Values...> what,
                       const Values&... values) const {
        if (note)
            note("sip_channel::%s(%s.%u) %s", function, name(), level(),
                 lib_string(what, values...));
    }
    void note_function(const char* function) const { note_function(function, "..."); }

    trace_switch note; // enabled by the provider's "/dbg-trace"
    sip_call_user& owner;
    sip_provider& provider;
    sip_local_media media{*this};
    sip_channel_pause pause{*this};

private:
    void try_deactivate();
    void init(channel_event_init& e);
    void ph_dtmf(ph_event_dtmf& e);
    void on_digit_start(ph_event_dtmf_near_start& e);
    void on_digit(ph_event_dtmf_near& e);
    void on_config_failed(channel_event_media_config_failed& e);
    void on_message(channel_event_msg& e);

    state_id state_ = state_id::active;
    bool close_requested_ = false;
};

// Returns the channel's current codec, or G.711 if there is none. This codec is used if the peer
// failed to give a description.
coder_entry sip_current_coder(const sip_call& call);

} // namespace tarv_os
