// Events between a signalling channel, the media object that it controls, and the objects that
// connect media paths.
#pragma once

#include "common/lib/crypto/tls_role.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

class media_channel;
class media_endpoint;

// The codec preferences of a channel.
struct coder_config {
    uint16_t coder = 0;
    uint16_t frame = 0;       // packet size
    uint16_t setting = 0x100; // two bytes without a known meaning, carried unchanged
    bool sc = false;          // silence compression
    bool cng = false;         // comfort noise
    bool exclusive = false;
    bool dtmf = true;
    bool fax = false;
    uint8_t setting2 = 1;
    bool switch_pcm = true;
    uint8_t srtp = srtp_suite::none;
    uint8_t keying = srtp_keying::none;
    bool local = false;
    bool no_rtp_dtmf = false;
    uint8_t setting3 = 0;
    bool audio_only = false;
    uint32_t peer_id = 0; // id of the peer's descriptor
    text record;          // where to record the call

    friend bool operator==(const coder_config&, const coder_config&) = default;
};

struct channel_event_init {
    static constexpr event_type type{0x800, "CHANNEL_INIT"};
    coder_config config;
    void trace(trace_text& out) const;
};

struct channel_event_connect {
    static constexpr event_type type{0x801, "CHANNEL_CONNECT"};
    uint16_t first = 0;
    uint16_t second = 0;
    uint32_t value = 0;
    bool reverse = false;
    bool local_only = false;
    void trace(trace_text& out) const;
};

struct channel_event_connect_remote {
    static constexpr event_type type{0x802, "CHANNEL_CONNECT_REMOTE"};
};

struct channel_event_disconnect {
    static constexpr event_type type{0x803, "CHANNEL_DISCONNECT"};
};

struct channel_event_pcm_info {
    static constexpr event_type type{0x805, "CHANNEL_PCM_INFO"};
    uint16_t first = 0;
    uint16_t second = 0;
    void trace(trace_text& out) const;
};

struct channel_event_msg {
    static constexpr event_type type{0x806, "CHANNEL_MSG"};
    packet data;
};

struct channel_event_switch_allocated {
    static constexpr event_type type{0x807, "CHANNEL_SWITCH_ALLOCATED"};
    uint32_t value = 0;
    uint16_t value2 = 0;
};

struct channel_event_switch_connect {
    static constexpr event_type type{0x808, "CHANNEL_SWITCH_CONNECT"};
    uint32_t first = 0;
    uint32_t second = 0;
    uint16_t first_slot = 0;
    uint16_t second_slot = 0;
    bool local = false;
    void trace(trace_text& out) const;
};

struct channel_event_switch_disconnect {
    static constexpr event_type type{0x809, "CHANNEL_SWITCH_DISCONNECT"};
    uint32_t first = 0;
    uint32_t second = 0;
    uint16_t first_slot = 0;
    uint16_t second_slot = 0;
    bool local = false;
    void trace(trace_text& out) const;
};

struct channel_event_pause {
    static constexpr event_type type{0x80b, "CHANNEL_PAUSE"};
    uint16_t value = 0;
};

struct channel_event_unpause {
    static constexpr event_type type{0x80c, "CHANNEL_UNPAUSE"};
};

struct channel_event_unpause_ack {
    static constexpr event_type type{0x80d, "CHANNEL_UNPAUSE_ACK"};
    uint32_t ref = 0;
    void trace(trace_text& out) const;
};

struct channel_event_unpause_start {
    static constexpr event_type type{0x80e, "CHANNEL_UNPAUSE_START"};
    uint32_t ref = 0;
    void trace(trace_text& out) const;
};

struct channel_event_unpause_done {
    static constexpr event_type type{0x80f, "CHANNEL_UNPAUSE_DONE"};
    uint32_t ref = 0;
    packet channels;
    packet faststart;
    void trace(trace_text& out) const;
};

struct channel_event_efc {
    static constexpr event_type type{0x810, "CHANNEL_EFC"};
    packet message;
    uint32_t value = 0;
    bool flag = false;
};

struct channel_event_reservation {
    static constexpr event_type type{0x811, "CHANNEL_RESERVATION"};
};

struct channel_event_reservation_complete {
    static constexpr event_type type{0x812, "CHANNEL_RESERVATION_COMPLETE"};
};

struct channel_event_recording {
    static constexpr event_type type{0x813, "CHANNEL_RECORDING"};
    bool on = false;
    void trace(trace_text& out) const;
};

struct channel_event_media_initialized {
    static constexpr event_type type{0x814, "CHANNEL_MEDIA_INITIALIZED"};
    serial* object = nullptr; // the object that offers its media channel
    bool flag = false;
};

struct channel_event_media_reject {
    static constexpr event_type type{0x815, "CHANNEL_MEDIA_REJECT"};
};

struct channel_event_media_bind {
    static constexpr event_type type{0x816, "CHANNEL_MEDIA_BIND"};
};

struct channel_event_media_bind_complete {
    static constexpr event_type type{0x817, "CHANNEL_MEDIA_BIND_COMPLETE"};
    media_channel* channel = nullptr;
};

struct channel_event_media_unbind {
    static constexpr event_type type{0x818, "CHANNEL_MEDIA_UNBIND"};
};

struct channel_event_media_unbind_complete {
    static constexpr event_type type{0x819, "CHANNEL_MEDIA_UNBIND_COMPLETE"};
};

struct channel_event_media_local_config {
    static constexpr event_type type{0x81a, "CHANNEL_MEDIA_LOCAL_CONFIG"};
    srtp_key key;
    candidate_section audio;
    candidate_section t38;
};

// Where and how the peer receives media.
struct media_config {
    uint8_t media_type = 0;
    ip_addr addr;
    uint16_t rtp_port = 0;
    uint16_t rtcp_port = 0;
    ip_addr multicast_addr;
    uint16_t multicast_port = 0;
    uint8_t red_type = 0;
    uint8_t dtmf_xmit_type = 0; // payload type of sent DTMF; 0 means 101
    srtp_key own_key;
    uint8_t dtmf_recv_type = 0; // 0: the same as dtmf_xmit_type
    srtp_key peer_key;
    uint8_t ignored_type = 0;
    // Payload types for sending and receiving.
    uint8_t xmit_type = 0;
    uint8_t recv_type = 0;
    uint8_t keep_alive = 0;
    ip_addr local_addr;
    std::optional<candidate_section> peer_ice;
    bool ice_controlling = false;
    // Our DTLS role. If none is set, the side that controls ICE is the server.
    tls_role dtls_role = tls_role::none;
};

struct channel_event_media_config {
    static constexpr event_type type{0x81b, "CHANNEL_MEDIA_CONFIG"};
    media_config config;
    void trace(trace_text& out) const;
};

enum class media_failure : uint8_t { none, no_budget, no_path, no_t38, no_keys };

struct channel_event_media_config_failed {
    static constexpr event_type type{0x81c, "CHANNEL_MEDIA_CONFIG_FAILED"};
    uint8_t reason = 0; // a media_failure
    // True if the peer answers no connectivity checks, or no DTLS handshake. While a call rings
    // here, wait for the answer and begin again: many callers don't get our media before.
    bool is_peer_silent() const {
        return media_failure(reason) == media_failure::no_path ||
               media_failure(reason) == media_failure::no_keys;
    }
    void trace(trace_text& out) const;
};

struct channel_event_media_statistics {
    static constexpr event_type type{0x81d, "CHANNEL_MEDIA_STATISTICS"};
    bool xmit = false;
    std::array<uint32_t, 3> counters{};
    void trace(trace_text& out) const;
};

struct channel_event_media_connected {
    static constexpr event_type type{0x81e, "CHANNEL_MEDIA_CONNECTED"};
};

struct channel_event_media_disconnected {
    static constexpr event_type type{0x81f, "CHANNEL_MEDIA_DISCONNECTED"};
};

struct channel_event_media_get_stun {
    static constexpr query_type type{0x820, "CHANNEL_MEDIA_GET_STUN"};
    text server; // address of the STUN server, set by the receiver of the query
};

struct channel_event_media_sendrecv {
    static constexpr event_type type{0x821, "CHANNEL_MEDIA_SENDRECV"};
};

struct channel_event_media_recvonly {
    static constexpr event_type type{0x822, "CHANNEL_MEDIA_RECVONLY"};
};

struct channel_event_media_sendonly {
    static constexpr event_type type{0x823, "CHANNEL_MEDIA_SENDONLY"};
};

struct channel_event_media_inactive {
    static constexpr event_type type{0x824, "CHANNEL_MEDIA_INACTIVE"};
};

struct channel_event_fwd_attach {
    static constexpr event_type type{0x825, "CHANNEL_FWD_ATTACH"};
    context_t value = 0;
};

struct channel_event_fwd_active {
    static constexpr event_type type{0x826, "CHANNEL_FWD_ACTIVE"};
};

struct channel_event_callerid {
    static constexpr event_type type{0x827, "CHANNEL_CALLERID"};
    octets data;
    uint32_t value = 0;
};

struct channel_event_callerid_stop {
    static constexpr event_type type{0x828, "CHANNEL_CALLERID_STOP"};
    uint32_t value = 0;
};

struct channel_event_callerid_sent_recv {
    static constexpr event_type type{0x829, "CHANNEL_CALLERID_SENT_RECV"};
    media_endpoint* endpoint = nullptr;
    void trace(trace_text& out) const;
};

struct channel_event_callerid_sent {
    static constexpr event_type type{0x82a, "CHANNEL-CALLERID-SENT"};
    uint32_t value = 0;
};

struct channel_event_control {
    static constexpr event_type type{0x82b, "CHANNEL_CONTROL"};
    packet control; // the length of the user-user data, then the data; or none
    static channel_event_control of(const octets& user_user);
};

struct channel_event_control_ack {
    static constexpr event_type type{0x82c, "CHANNEL_CONTROL_ACK"};
};

struct channel_event_failed {
    static constexpr event_type type{0x82d, "CHANNEL_FAILED"};
    uint32_t cause = 0;
    void trace(trace_text& out) const;
};

struct channel_event_rtpch_start {
    static constexpr event_type type{0x82e, "CHANNEL_RTPCH_START"};
    ip_addr addr;
};

struct channel_event_rtpch_started {
    static constexpr event_type type{0x82f, "CHANNEL_RTPCH_STARTED"};
    uint16_t value = 0;
};

struct channel_event_rtpch_stop {
    static constexpr event_type type{0x830, "CHANNEL_RTPCH_STOP"};
};

struct channel_event_rtpch_stopped {
    static constexpr event_type type{0x831, "CHANNEL_RTPCH_STOPPED"};
};

} // namespace tarv_os
