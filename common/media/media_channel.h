// The media channel of a call, which carries its audio, fax and data, and the interface of its
// user.
#pragma once

#include "common/os/services.h"
#include "common/voip/channel_event.h"

namespace tarv_os {

class certificate_manager;
class socket_provider;

// The address and ports at which a media channel receives media.
struct media_transport {
    ip_addr addr;
    uint16_t rtp_port = 0;
    uint16_t rtcp_port = 0;
    uint16_t t38_port = 0;
    uint8_t failure = 0; // the code of CHANNEL_MEDIA_CONFIG_FAILED
    candidate_section audio;
    candidate_section t38;
};

// The interface through which a media channel reaches the object that uses it.
class media_user {
public:
    explicit media_user(serial& owner) : owner_(owner) {}

    serial& media_owner() const { return owner_; } // the object that sends this user's events
    std::string media_owner_name() const;          // name with level and module, for dumps

    virtual void initialized(const media_transport&) {}
    virtual void ph_recv(packet, uint32_t /*timestamp*/, uint32_t /*payload_type*/) {}
    virtual void ph_fax_recv(uint16_t /*control*/, packet) {}
    virtual void source_changed() {}
    virtual void media_error(uint32_t /*code*/, const char* /*text*/, const char* /*source*/) {}
    virtual text get_stun_server() { return {}; } // none: the media module's setting is used

protected:
    ~media_user() = default;

private:
    serial& owner_;
};

// An object that carries the media of a call: a channel, or the peer that we share a channel with.
class media_bearer {
public:
    // Sets what we offer in the next negotiation.
    virtual void local_config(const srtp_key& key, const candidate_section& audio,
                              const candidate_section& t38) = 0;
    virtual void media_config(const struct media_config& remote) = 0;
    virtual void media_connected() = 0; // called when the call was answered
    virtual void media_disconnected() = 0;

    virtual void sendrecv() = 0;
    virtual void recvonly() = 0;
    virtual void sendonly() = 0;
    virtual void inactive() = 0;
    virtual void recording(bool on) = 0;

    virtual void ph_send(packet data, uint32_t timestamp, uint32_t payload_type) = 0;
    virtual void ph_fax_send(uint16_t control, packet data) = 0;
    virtual void rtp_dtmf(char digit) = 0;

protected:
    ~media_bearer() = default;
};

// A channel is closed by its creator, and then ends as soon as it can. Until it is closed, it can
// be lent to another object.
class media_channel : public media_bearer {
public:
    void media_connected() final;
    void media_disconnected() final { connected_since_.reset(); }
    virtual void t38_pass_through(bool on) = 0;

    // Lends the channel to the binder, which receives CHANNEL_MEDIA_BIND_COMPLETE. Returns false if
    // the channel stays with its owner; the binder then becomes the owner's peer.
    virtual bool bind(serial& binder) = 0;
    virtual void media_unbind(serial& owner) = 0; // sends CHANNEL_MEDIA_UNBIND_COMPLETE
    virtual void close() = 0;
    virtual void activate() = 0; // called when the channel that this one replaces has closed

    media_user* reports_to = nullptr; // null while the channel is being lent or returned

protected:
    ~media_channel() = default;

    std::optional<uint32_t> connected_since_; // a kernel time stamp
};

// Parameters of a new RTP channel.
struct rtp_channel_config {
    serial* user = nullptr; // receives failures, statistics and digits
    uint32_t flags = 0;     // flags of `channels`
    bool t38_trace = false;
    bool ice_trace = false;
    bool dtls_trace = false;
    srtp_key key;
    int mips = 0; // processing power reserved for the channel, which releases it at the end
    ip_addr addr;
    text capture_directory;
    guid capture_id{};
    bool t38 = false; // open a socket for fax
};

// Services that all RTP channels use.
struct media_services {
    serial* module = nullptr; // knows the STUN server, and deletes the channels that have closed
    socket_provider* ipv4 = nullptr;
    socket_provider* ipv6 = nullptr;
    file_provider* files = nullptr;
    certificate_manager* certificates = nullptr;
    serial* rsa = nullptr;
    serial* resolver = nullptr;
    uint32_t socket_options = 0;
    bool ice_disabled = false;
    bool dtls_disabled = false;
};

// Creates RTP channels. A new channel reports nothing until its user sets `reports_to`.
using rtp_channel_factory = media_channel* (*)(media_user&, const rtp_channel_config&,
                                               const media_services&);
media_channel* make_rtp_channel(media_user&, const rtp_channel_config&, const media_services&);
extern constinit rtp_channel_factory rtp_channels; // make_rtp_channel, unless a test replaces it

// Creates an RTP channel with the services of the media module. Null if there is no such module.
media_channel* create_rtp_channel(media_user& user, const rtp_channel_config& config);

// The type of media in a channel.
namespace media_type {
enum : uint8_t {
    none = 0,
    g711a = 16,
    g711u,
    g729,
    g723,
    g726,
    transparent,
    g722,
    unknown = 31,
    t38tcp,
    v3fax,
    t38udp = 64,
    data_channel = 0x80,
};
constexpr bool is_audio(uint8_t type) {
    return type & 0x10;
}
constexpr uint8_t static_payload_type(uint8_t audio_type) { // 0 if there is none
    constexpr uint8_t types[] = {8, 0, 18, 4, 0, 0, 9, 0};
    return types[audio_type & 7];
}
} // namespace media_type
uint8_t channel_coder_to_media_coder(uint16_t coder); // the type for a codec, or unknown

} // namespace tarv_os
