// Events between the call layer and the signalings and calls of a protocol stack: offering,
// answering, holding and clearing calls, and media commands.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"
#include "common/os/event.h"
#include "common/voip/bearer.h"
#include "common/voip/call_signal.h"
#include "common/voip/cause.h"
#include "common/voip/party.h"

#include <optional>

namespace tarv_os {

class call;

using call_identifier = std::array<uint8_t, 16>;

// The request that a channels packet makes to its receiver.
enum class channels_command : uint32_t { none, select, proposal, request, close };
const char* channel_command_name(channels_command command);

// If a party refuses new media, both parties keep their earlier ones: their two SIP calls tell each
// other about the refusal. Other components ignore it.
enum class media_refusal : uint8_t {
    none,
    refused,     // this party has refused the offer, and the channels are the earlier ones
    refused_now, // like `refused`, but the offer may be repeated
    unanswered,  // like `refused`, but this party may still answer the offer
    passed_on,   // the party that made the offer has been told, and keeps its earlier media, too
};

// The R key of a handset, in a keypad element and among dialled digits
inline constexpr char recall_key = 0x15;

// The value of `call_media::channel` for a call that may use any channel.
inline constexpr int16_t any_channel = -1;

// The media members that most of these events have.
struct call_media {
    packet channels; // an encoded channels record, or none
    channels_command command = channels_command::none;
    int16_t channel = 0;   // 0 for a call without media
    packet_list faststart; // proposals for fast start
    media_refusal refusal = media_refusal::none;
};

struct sig_event_listen {
    static constexpr event_type type{0x500, "SIG_LISTEN"};
};

struct sig_event_listen_cancel {
    static constexpr event_type type{0x501, "SIG_LISTEN_CANCEL"};
};

struct sig_event_listen_cancel_complete {
    static constexpr event_type type{0x502, "SIG_LISTEN_CANCEL_COMPLETE"};
};

// The call layer's answer to an offered call.
struct sig_event_accept {
    static constexpr event_type type{0x503, "SIG_ACCEPT"};
    call* taker = nullptr; // the call object that accepts the call; null rejects it
    cause_ie cause;
    octets user_user;
    packet_list facilities;
    bool connect = false; // without a taker: answer the call instead of releasing it
    void trace(trace_text& out) const;
};

struct sig_event_accept_complete {
    static constexpr event_type type{0x504, "SIG_ACCEPT_COMPLETE"};
    context_t reference = 0;
    bool cancelled = false; // the offered call ended before it could be bound
    void trace(trace_text& out) const;
};

struct sig_event_channels {
    static constexpr event_type type{0x505, "SIG_CHANNELS"};
    call_media media;
    bool ice_controlling = false; // the sender controls ICE
    void trace(trace_text& out) const;
};

struct sig_event_bind {
    static constexpr event_type type{0x506, "SIG_BIND"};
};

struct sig_event_setup {
    static constexpr event_type type{0x507, "SIG_SETUP"};
    bearer_element bc;
    party_number cgpn; // calling party
    party_number cdpn; // called party
    // Subaddresses of the calling and the called party.
    party_number cgps;
    party_number cdps;
    bool sending_complete = false;
    // Names or aliases of the calling and the called party.
    ucs2_text source_email;
    ucs2_text dest_email;
    // Ends of the signalling connection: `addr` and `port` belong to the receiving side, `addr2`
    // and `port2` to the sending side.
    ip_addr addr;
    ip_addr addr2;
    uint16_t port = 0;
    uint16_t port2 = 0;
    octets user_user;
    octets llc; // low layer compatibility
    octets hlc; // high layer compatibility
    octets display;
    element<1> extra_ie; // understood only by devices of the same vendor
    packet_list facilities;
    packet extra_data;
    packet progress; // progress indicators as pairs of octets
    context_t reference = 0;
    std::optional<call_identifier> conf_id;
    std::optional<call_identifier> call_id;
    call_media media{.command = channels_command::proposal};
    element<1> signal; // how to ring
    text src_url;
    text dst_url;
    uint8_t hops = 64;
    party_number redirecting;

    void set_called(party_number number); // removes octet 3a
    void free_media();                    // also frees the facilities
    // Call this before passing on an offer: a stack would use these addresses as destination and
    // source of the new call.
    void clear_addresses();
    void trace(trace_text& out) const;
};

struct sig_event_setup_ack {
    static constexpr event_type type{0x508, "SIG_SETUP_ACK"};
    bool in_band_info = false;
    element<1> signal;
    call_media media;
    void trace(trace_text& out) const;
};

struct sig_event_info {
    static constexpr event_type type{0x509, "SIG_INFO"};
    party_number cdpn;
    octets keypad;
    element<1> signal;
    octets display;
    party_number cgpn;
    bool sending_complete = false;
    void trace(trace_text& out) const;
};

struct sig_event_progress {
    static constexpr event_type type{0x50a, "SIG_PROGRESS"};
    packet_list facilities;
    call_media media;
    bool in_band_info = false;
    cause_ie cause;
    packet progress;
    void trace(trace_text& out) const;
};

struct sig_event_call_proc {
    static constexpr event_type type{0x50b, "SIG_CALL_PROC"};
    call_media media;
    bool in_band_info = false;
    void trace(trace_text& out) const;
};

struct sig_event_alert {
    static constexpr event_type type{0x50c, "SIG_ALERT"};
    octets user_user;
    element<1> extra_ie;
    packet_list facilities;
    call_media media;
    bool in_band_info = false;
    packet progress;
    packet_list notify; // notification indicators of Q.931
    element<1> signal;
    text url;
    party_number number; // number of the alerting party
    ucs2_text name;
    void trace(trace_text& out) const;
};

struct sig_event_conn {
    static constexpr event_type type{0x50d, "SIG_CONN"};
    element<6> datetime;
    party_number cn; // connected number
    octets user_user;
    element<1> extra_ie;
    packet_list facilities;
    call_media media;
    std::optional<call_identifier> conf_id;
    octets display;
    text url;
    ucs2_text cn_name;
    text extra_text2;
    void trace(trace_text& out) const;
};

struct sig_event_conn_ack {
    static constexpr event_type type{0x50e, "SIG_CONN_ACK"};
};

struct sig_event_disc { // a party has hung up, but tones may still be heard
    static constexpr event_type type{0x50f, "SIG_DISC"};
    cause_ie cause;
    bool in_band_info = false;
    octets user_user; // protocol discriminator, then the data
    packet_list facilities;
    packet progress;
    octets display;
    element<1> signal;
    void trace(trace_text& out) const;
};

struct sig_event_rel { // ends a call; the last one always comes from the stack
    static constexpr event_type type{0x510, "SIG_REL"};
    cause_ie cause;
    bool transfer = false; // the release ends a call transfer
    octets user_user;
    packet_list facilities;
    octets display;
    bool more = false; // further legs remain
    void trace(trace_text& out) const;
};

struct sig_event_hold {
    static constexpr event_type type{0x511, "SIG_HOLD"};
};

struct sig_event_hold_ack {
    static constexpr event_type type{0x512, "SIG_HOLD_ACK"};
};

struct sig_event_hold_rej {
    static constexpr event_type type{0x513, "SIG_HOLD_REJ"};
};

struct sig_event_retrieve {
    static constexpr event_type type{0x514, "SIG_RETRIEVE"};
};

struct sig_event_retrieve_ack {
    static constexpr event_type type{0x515, "SIG_RETRIEVE_ACK"};
};

struct sig_event_retrieve_rej {
    static constexpr event_type type{0x516, "SIG_RETRIEVE_REJ"};
};

struct sig_event_transfer {
    static constexpr event_type type{0x517, "SIG_TRANSFER"};
};

struct sig_event_facility {
    static constexpr event_type type{0x518, "SIG_FACILITY"};
    packet_list facilities;
    packet_list notify; // notification indicators
    std::optional<call_identifier> conf_id;
    party_number cgpn;
    party_number cdpn;
};

struct sig_event_user_info {
    static constexpr event_type type{0x519, "SIG_USER_INFO"};
    octets user_user;
    void trace(trace_text& out) const;
};

struct sig_event_status_inq {
    static constexpr event_type type{0x51a, "SIG_STATUS_INQ"};
};

struct sig_event_status {
    static constexpr event_type type{0x51b, "SIG_STATUS"};
    cause_ie cause;
};

struct sig_event_register {
    static constexpr event_type type{0x51c, "SIG_REGISTER"};
    packet_list facilities;
};

// Facilities that belong to no call.
struct sig_event_cei_facility {
    static constexpr event_type type{0x51d, "SIG_CEI_FACILITY"};
    context_t reference = 0;
    packet_list facilities;
};

// The end of signalling that belongs to no call.
struct sig_event_cei_disconnect {
    static constexpr event_type type{0x51e, "SIG_CEI_DISCONNECT"};
    context_t reference = 0;
};

// Identifies the far endpoint of a call.
struct sig_event_cei {
    static constexpr event_type type{0x51f, "SIG_CEI"};
    context_t reference = 0;
    ip_addr addr; // address of the far endpoint, as in SIG_SETUP
    uint16_t port = 0;
};

// Media statistics of a call.
struct sig_event_media_info {
    static constexpr event_type type{0x520, "SIG_MEDIA_INFO"};
    struct direction {
        uint16_t coder = 0;
        uint16_t packet_time = 0;
        bool silence_compression = false;
        bool comfort_noise = false;
        bool srtp = false;
        uint32_t round_trip = 0;
        uint32_t max_round_trip = 0;
        uint32_t jitter = 0;
        uint32_t max_jitter = 0;
        uint32_t packet_loss = 0;
        uint16_t video_coder = 0;
    };
    direction recv;
    direction xmit;
    // These texts must be constants.
    const char* protocol = "";
    const char* mode = "";
    const char* security = "";
    ip_addr local_addr;
    ip_addr remote_addr;
    uint16_t local_port = 0;
    uint16_t remote_port = 0;
    // Fingerprints of the DTLS certificates.
    bounded_octets<64> local_fingerprint;
    bounded_octets<64> remote_fingerprint;
    void trace(trace_text& out) const;
};

struct sig_event_link_info {
    static constexpr event_type type{0x521, "SIG_LINK_INFO"};
    uint16_t state = 0; // 0 to 3: state of a line; 4 to 9: state of a radio; 9 comes with a text
    bool flag = false;
    text info;
    void trace(trace_text& out) const;
};

struct sig_event_airsync_data {
    static constexpr event_type type{0x522, "SIG_AIRSYNC_DATA"};
    packet data;
    text name;
    ip_addr addr;
    text parameters; // parameters of the synchronisation between radios
    text info;
    octets block;
};

struct sig_event_security_info {
    static constexpr event_type type{0x523, "SIG_SECURITY_INFO"};
    bool st_secure = false; // the whole signalling path is encrypted
    void trace(trace_text& out) const;
};

// Members that several of these events have; null if the event doesn't have them.
call_media* sig_media_of(event& e);
packet_list* sig_facilities_of(event& e);
octets* sig_user_user_of(event& e);

} // namespace tarv_os
