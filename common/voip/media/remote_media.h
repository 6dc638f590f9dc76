// Media endpoints that live on a remote media server: the service, and the messages between a
// session and its user.
#pragma once

#include "common/voip/media/channels.h"

namespace tarv_os {

class remote_media_provider {
public:
    static constexpr interface_id id = interface_id::remote_media_provider;

    // Creates a session that is bound to the user. A server logs in to it with the id or the H.323
    // name. The id must be unique.
    virtual serial* create_session(serial& user, const text& id, const text& h323,
                                   const text& password) = 0;
    virtual void delete_session(serial& session) = 0;

protected:
    ~remote_media_provider() = default;
};

constexpr size_t remote_media_codecs = 4; // per session

enum class remote_media_result : uint32_t { ok, failed, not_connected, aborted };

struct remote_media_event_created {
    static constexpr event_type type{0x3200, "REMOTE_MEDIA_CREATED"};
    serial* session = nullptr;
    void trace(trace_text& out) const;
};

struct remote_media_event_update_session {
    static constexpr event_type type{0x3201, "REMOTE_MEDIA_UPDATE_SESSION"};
    text h323;
    text password;
    void trace(trace_text& out) const;
};

struct remote_media_event_close_session {
    static constexpr event_type type{0x3202, "REMOTE_MEDIA_CLOSE_SESSION"};
};

struct remote_media_event_close_session_result {
    static constexpr event_type type{0x3203, "REMOTE_MEDIA_CLOSE_SESSION_RESULT"};
};

struct remote_media_event_start { // a server has logged in
    static constexpr event_type type{0x3204, "REMOTE_MEDIA_START"};
};

struct remote_media_event_stop {
    static constexpr event_type type{0x3205, "REMOTE_MEDIA_STOP"};
};

// ---- Requests, each answered to its sender

struct remote_media_event_channel {
    static constexpr event_type type{0x3206, "REMOTE_MEDIA_CHANNEL"};
    text displayname;
    text stun_server;
    void trace(trace_text& out) const;
};

struct remote_media_event_channel_result {
    static constexpr event_type type{0x3207, "REMOTE_MEDIA_CHANNEL_RESULT"};
    remote_media_result result = remote_media_result::ok;
    bool default_active = false;
    std::array<packet, remote_media_codecs> channels; // what each codec offers
    void trace(trace_text& out) const;
};

struct remote_media_event_delete {
    static constexpr event_type type{0x3208, "REMOTE_MEDIA_DELETE"};
};

struct remote_media_event_delete_result {
    static constexpr event_type type{0x3209, "REMOTE_MEDIA_DELETE_RESULT"};
    remote_media_result result = remote_media_result::ok;
    void trace(trace_text& out) const;
};

struct remote_media_event_connect {
    static constexpr event_type type{0x320a, "REMOTE_MEDIA_CONNECT"};
    int32_t codec = 0;
    packet channels; // descriptor of the far end
    bool ice_controlling = false;
    void trace(trace_text& out) const;
};

struct remote_media_event_connect_result {
    static constexpr event_type type{0x320b, "REMOTE_MEDIA_CONNECT_RESULT"};
    remote_media_result result = remote_media_result::ok;
    void trace(trace_text& out) const;
};

struct remote_media_event_disconnect {
    static constexpr event_type type{0x320c, "REMOTE_MEDIA_DISCONNECT"};
    int32_t codec = 0;
    bool reconnecting = false;
    void trace(trace_text& out) const;
};

struct remote_media_event_disconnect_result {
    static constexpr event_type type{0x320d, "REMOTE_MEDIA_DISCONNECT_RESULT"};
    remote_media_result result = remote_media_result::ok;
    void trace(trace_text& out) const;
};

} // namespace tarv_os
