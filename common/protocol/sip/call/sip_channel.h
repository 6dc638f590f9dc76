// The media channel of a SIP call.
#pragma once

#include "common/media/medialib.h"
#include "common/protocol/sip/call/channels_descriptor.h"
#include "common/protocol/sip/provider/sip_debug.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

// Keeps the call layer's coder preferences, selects the coders of an exchange and, where the media
// end or are relayed here, drives the media engine. Its call object owns it until the call layer
// closes it.
class sip_channel final : public serial, public medialib, public sip_debug {
public:
    MEM_CLASS(sip_channel, "sip_channel")

    enum class state_id : uint8_t { active, paused, unpausing, closed };

    sip_channel(sip_call_user& owner, const char* name, bool traced);
    ~sip_channel() override;

    void serial_event(serial* sender, event& e) override;

    state_id state() const { return state_; }
    bool unpause_pending() const; // it holds the reference of an unpause that hasn't ended
    void request_close();         // PH-DEACTIVATE tells its user when it has closed

    // The local channels go to the call as if the call layer had sent them.
    void get_local_offer();
    void get_local_answer();
    void update_local_media_addr(const ip_addr& addr);
    void restore_active_coders(); // those before the last exchange

    coder_entry active_audio, active_video; // coder 0 for none
    bool local_fax = false;

private:
    sip_call_user& owner_;
    state_id state_ = state_id::active;
};

} // namespace tarv_os
