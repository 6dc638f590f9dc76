// The media side of an H.323 call.
#pragma once

#include "common/media/medialib.h"
#include "common/protocol/h323/channel/channel_call.h"

namespace tarv_os {

struct h323_channel_config {
    const char* name = "";
    uint16_t level = 0;
    module_entity* owner = nullptr;
    serial* ip_provider = nullptr;     // knows the own address towards a destination
    std::optional<des_block> h235_key; // turns H.235 media security on
    bool pcap = false;
    bool h245_trace = false;
    bool t38_trace = false;
    bool ice_trace = false;
    bool dtls_trace = false;
};

// Agrees on media with the peer. Its call user owns it until the call logic closes it.
class h323_channel final : public serial, public medialib {
public:
    MEM_CLASS(h323_channel, "h323_channel")

    enum class side : uint8_t { sends_setup, answers };

    h323_channel(channel_call& call, const h323_channel_config& config);
    ~h323_channel() override;

    // ---- Start and end. The call awaits channel_initialized() from h245_start() on.

    void h245_start(const packet& descriptor, const ip_addr& local_addr, side own);
    bool h245_user_channels(const call_media& user); // during that wait; false: not taken
    void h245_init();                                // ends the wait without a descriptor
    ip_addr query_local_addr(const ip_addr& destination);
    void h245_end_session(); // h245_ended() follows
    void h245_close();       // PH-DEACTIVATE tells its user when it has closed
    void cancel_close();     // its call user begins a new call

    // ---- The media of the messages of a voice call. Tunnelled H.245 for the message comes by
    // h245_tunnel_send() meanwhile.

    h323_media_message setup_faststart(call_media user);
    // CALL PROCEEDING, ALERTING, PROGRESS and CONNECT, and a FACILITY in their place.
    h323_media_message local_channels(call_media user);
    h323_media_message user_channels_command(call_media user); // the FACILITY for SIG_CHANNELS

    // For every decoded message but a SETUP. The result goes into the message's event, with its
    // command; after a FACILITY into a SIG_CHANNELS, if it has a descriptor.
    call_media message_received(h323_media_message message);

    // Between the two, H.245 messages for the other leg wait: they must not overtake the event that
    // the call is about to deliver.
    void collect_messages();
    void flush_messages();
};

} // namespace tarv_os
