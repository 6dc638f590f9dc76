// The media channel descriptor: what media a side offers or has selected, in the same form for all
// protocols. Components exchange it as a packet.
#pragma once

#include "common/lib/identifiers.h"
#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"
#include "common/voip/element.h"
#include "common/voip/media/coder.h"
#include "common/voip/media/srtp_key.h"

#include <vector>

namespace tarv_os {

struct coder_config;

enum class channels_type : uint16_t { none, local, remote, relay, h323, h323efc, skinny, sip };

// A codec in an offer, and where its media is received.
struct coder_entry {
    static constexpr uint16_t silence_compression = 1;
    static constexpr uint16_t srtp = 2;
    // The entry has its own address, which set_media_addr() keeps.
    static constexpr uint16_t remote = 4;
    static constexpr uint16_t pt_changed = 8;
    static constexpr uint16_t st_secure = 16;
    static constexpr uint16_t off = 32;

    uint16_t coder = 0;
    uint16_t number = 0;
    // Packet sizes for sending and receiving, in milliseconds.
    uint16_t xmit = 0;
    uint16_t recv = 0;
    uint32_t rate = 0;
    ip_addr addr;
    ip_addr multicast_addr;
    uint16_t port = 0;
    uint16_t multicast_port = 0;
    uint16_t flags = 0;
    uint16_t pt = 0; // RTP payload type
};
std::string coder_entry_text(const coder_entry& entry);
constexpr bool entry_has_port(const coder_entry& entry) { // false for a closed stream
    return entry.port || entry.multicast_port;
}

enum class candidate_type : uint8_t { host, srflx, prflx, relay };

// An ICE candidate: an address at which a peer may be reached.
struct candidate {
    ip_addr addr;
    ip_addr related_addr;
    uint16_t rtp_port = 0;
    uint16_t rtcp_port = 0;
    uint16_t related_rtp_port = 0;
    uint16_t related_rtcp_port = 0;
    uint32_t rtp_priority = 0;
    uint32_t rtcp_priority = 0;
    candidate_type type = candidate_type::host;
    bounded_text<33> foundation;

    friend bool operator==(const candidate&, const candidate&) = default;
};

// The ICE and DTLS parameters of one kind of media.
struct candidate_section {
    static constexpr size_t max_candidates = 10;

    bool lite = false;
    element<64> fingerprint; // fingerprint of the DTLS certificate
    bounded_text<32> usr;
    bounded_text<64> pwd;
    std::vector<candidate> candidates; // only the first max_candidates are encoded

    bool empty() const {
        return candidates.empty() && fingerprint.empty() && usr.empty() && pwd.empty();
    }
    void new_credentials(); // draws random credentials if the section has candidates
    void trace(trace_text& out, const char* name) const; // without the password

    friend bool operator==(const candidate_section&, const candidate_section&) = default;
};

enum class peer_place : uint8_t { remote, nearby };

// The address where we receive media.
struct media_address {
    ip_addr addr;
    uint16_t port = 0;
    uint16_t t38_port = 0;
    ip_addr multicast_addr;
    uint16_t multicast_port = 0;
};

struct channels {
    static constexpr size_t max_coders = 32;
    // Bits of `flags`.
    static constexpr uint32_t t38_pass_through = 1;
    static constexpr uint32_t no_ice = 2;
    static constexpr uint32_t no_dtls = 4;

    channels_type type = channels_type::none;
    uint32_t id = 0; // id of the channel that built this descriptor
    uint32_t flags = 1;
    guid device{};
    srtp_key key;
    candidate_section audio;
    candidate_section video;
    candidate_section collab;
    candidate_section t38;
    std::vector<coder_entry> coders; // in order of preference, at most max_coders

    // Members that are missing from a malformed or truncated packet stay empty.
    static channels decode(const packet& from);
    packet encode() const { return encode_as(type); }
    packet encode_as(channels_type type) const;
    packet encode_filtered(uint64_t coders) const; // leaves out all other codecs

    void add_coder(const coder_entry& entry);
    void insert_coder(size_t index, const coder_entry& entry);
    void remove_coder(size_t index);
    coder_entry* coder_at(size_t index); // null past the end
    coder_entry* find_coder(uint16_t coder);

    void add_packet(const packet& other); // merges another descriptor into this one
    void set_media_addr(const ip_addr& addr, uint16_t port, uint16_t t38_port);
    // Turns the peer's offer into our selection. Prefers the codec in `general`; for a nearby peer,
    // the codec in `nearby` if it is set.
    void select(const coder_config& general, const coder_config& nearby, peer_place peer,
                const media_address& here);
    // Finds the first codec in `other` that this descriptor supports, and moves it to the front
    // here. Returns its index in `other`, or none.
    std::optional<size_t> match_first(const channels& other);
    // If two offers cross, each side answers the other's offer, and both must select the same audio
    // codec. If they prefer different ones of their common codecs, returns G.722 if it is among the
    // two, or else the one with the lower number. Otherwise, or if one side prefers fax, returns 0.
    uint16_t coder_for_crossed_offer(const channels& other) const;
    void new_ice_credentials(); // for audio and T.38
};

guid this_device(); // identifies this device as the origin of its descriptors

// Helpers on channels packets.
packet packet_from_type(channels_type type); // a descriptor with only a type
struct channels_head {
    channels_type type = channels_type::none;
    uint32_t id = 0;
    uint32_t flags = 1;
};
channels_head channels_packet_peek(const packet& p);
void channels_packet_set_type(packet& p, channels_type type);
bool channels_packet_media_addr(const packet& p, ip_addr& addr, uint16_t& port);
packet channels_to_relay(const packet& p); // removes video
// Keeps codecs of the same family, and DTMF.
packet channels_packet_restrict(const packet& p, uint16_t coder);
enum class usable : uint8_t { any, switch_only };
// Whether the descriptor has one of these codecs, other than DTMF; true if it has no codecs at all.
// The PCM switch counts only between channels of this device. With switch_only nothing else counts.
bool channels_packet_has_coder(const packet& p, uint64_t coders, usable which);
// Appends the descriptor to a trace. What doesn't fit is left out, and so are all secrets.
void channels_trace(trace_text& out, const packet& p);

// An object that lists its codecs and creates a descriptor of them.
class channel_ctrl {
public:
    static constexpr interface_id id = interface_id::channel_ctrl;

    struct coder_list {
        std::vector<uint16_t> coders;
        bool flag = false;
    };
    virtual coder_list get_coders() = 0;

    struct offer {
        bool skip_special = false; // leaves out fax, clear channels and the PCM switch
        bool dtmf = false;         // adds DTMF
        bool red = false;
    };
    virtual packet make_channels(const offer& what);

protected:
    channel_ctrl();
    ~channel_ctrl() = default;

private:
    const uint32_t identity_; // unique number
};

} // namespace tarv_os
