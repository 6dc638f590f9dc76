// The interface between an H.323 call and its media channel.
#pragma once

#include "common/lib/crypto/cipher.h"
#include "common/os/kernel.h"
#include "common/protocol/h323/channel/h245_backlog.h"
#include "common/protocol/h323/h225/media_message.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

class socket_provider;

// Keys that encrypt the media keys of a call in its signalling.
struct h323_key_protection {
    std::optional<des_block> h235_key; // set if the signaling uses H.235 media security
    octets secret; // shared secret of the call, for media keys sent without H.235
};

// Media information received from the peer. The call owns it, as it may arrive before the channel
// exists.
struct h323_peer_media {
    void update(const h323_media_message& received); // the channel calls this once it exists

    call_media offer;       // offer in the peer's SETUP, until the channel reads it
    bool connected = false; // the peer has answered our SETUP
    bool rings = false;     // the peer's call isn't answered yet
    bool holds = false;     // the peer holds the call
    bool is_held = false;   // our call layer holds the peer
    bool efc = false;
    bool tunneling = false;
    ip_addr h245_addr;
    uint16_t h245_port = 0;
    h245_backlog early_h245; // received before the session was up
};

// The media offer of a received SETUP, for the call layer. The offer includes SRTP if its
// descriptor has a key.
call_media faststart_to_channels(const h323_media_message& setup,
                                 const h323_key_protection& protection, bool trace);

struct h323_media_settings {
    // Options of the call.
    bool tunneling = false;
    bool fast_start = false; // enabled, and the peer's version supports it
    bool no_efc = false;
    // Ignore the peer's H.245 address, and never signal fast connect as refused.
    bool plain_peer = false;
    bool keep_master_slave = false;

    // Settings of the call's signaling.
    uint8_t terminal_type = 60;
    // Reports digits in H.245 as DTMF, even if H.245 passes through to the other leg.
    bool user_input_as_dtmf = false;
    bool round_trip_delay = false;
    bool ice_disabled = false;
    bool dtls_disabled = false;
};

struct h323_channel_config {
    const char* name = "";
    uint16_t level = 0;
    module_entity* owner = nullptr;
    serial* ip_provider = nullptr;     // finds the local address for a destination
    std::optional<des_block> h235_key; // turns H.235 media security on
    bool pcap = false;
    bool h245_trace = false;
    bool t38_trace = false;
    bool ice_trace = false;
    bool dtls_trace = false;
};

enum class start_result : uint8_t { ready, failed };

// The call as its channel sees it. The call outlives the channel.
class channel_owner {
public:
    virtual h323_media_settings media_settings() = 0;
    virtual h323_peer_media* peer_media() = 0;   // null while there is no call on the wire
    virtual socket_provider* h245_sockets() = 0; // null while there is no call on the wire
    virtual octets shared_secret() = 0;
    virtual int take_srtp_budget() = 0; // a second call returns 0
    virtual guid conference_id() = 0;
    virtual text stun_server() = 0;
    virtual bool check_local_addr(const ip_addr& addr) = 0;

    // Functions that report to the call layer.
    virtual void deliver(event e) = 0;
    // Media errors that release the call.
    virtual void media_alarm(uint32_t code, const char* message) = 0;
    virtual void media_config_failed() = 0;
    void alarm_incompatible() { media_alarm(0x60006, "Media incompatible"); }

    // Functions that report to the state machine of the call.
    virtual void channel_initialized(start_result result) = 0;
    virtual void mark_channel_initialized() = 0; // the call then waits for channel_initialized()
    virtual void h245_ended() = 0;

    // Functions that send to the peer. The call may be building another message when they are
    // called.
    virtual void h245_tunnel_send(packet_list messages) = 0;
    virtual void efc_send(h323_media_message message) = 0; // sends a separate FACILITY

protected:
    ~channel_owner() = default;
};

} // namespace tarv_os
