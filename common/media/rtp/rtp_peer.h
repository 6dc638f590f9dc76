// Where a channel's media go, and whose are taken.
#pragma once

#include "common/media/media_flow.h"

#include <optional>

namespace tarv_os {

// At first what was signalled. A peer behind a NAT sends from elsewhere and takes media only there,
// so a source that keeps sending takes its place (symmetric RTP).
//
// From then on that source counts as long as it is heard. Another port of its address may replace
// it in the same way, as a NAT may change it in the middle of a call; so may who has the keys. A
// stranger isn't heard before it has been silent for half a second. He takes its place after ten,
// or at once when he goes on with its SSRC, and leaves when it comes back.
class rtp_peer {
public:
    // Who is heard goes on when the same is signalled once more.
    void signalled(const media_ports& ports, uint8_t media_type, bool multicast);
    void found(const media_ports& ports); // by ICE
    const media_ports& agreed() const { return signalled_; }
    const media_ports& ports() const { return ports_; } // where media go now

    enum class proof : uint8_t { none, keys };
    bool admits_rtp(const media_port& source, uint32_t ssrc, proof shown);
    bool admits_fax(const media_port& source);
    bool is_expected(const media_port& source) const; // and nothing is learnt from it
    void has_reported();                              // by RTCP, as who only listens does

    uint32_t ssrc = 0; // of the last packet that was taken

private:
    struct source_id {
        media_port at;
        uint32_t ssrc = 0;
        friend bool operator==(const source_id&, const source_id&) = default;
    };
    // Whether a source is heard, and takes the peer's place.
    enum class claim : uint8_t { none, heard, peer_after_some_packets, peer };

    bool admits(const source_id& source, claim its, proof shown);
    claim claim_to_sound(const source_id& source, proof shown);
    claim claim_to_fax(const media_port& source) const;
    int rank(const media_port& source) const;
    bool comes_home(const media_port& source) const { return rank(source) > rank(heard_->at); }
    bool may_be_late() const { return late_ && !reached_ && heard_->at == former_.at; }
    void follow(const source_id& source, proof shown);

    media_ports ports_;
    media_ports signalled_;
    uint8_t media_type_ = 0;
    bool multicast_ = false;
    source_id former_;   // before the last negotiation
    uint8_t late_ = 200; // of its packets, which may still be on the way

    std::optional<source_id> heard_; // whose media are taken
    ip_addr home_;                   // where the peer himself was heard last
    bool reached_ = false;           // has been heard from the signalled address
    bool symmetric_ = false;         // and port
    source_id candidate_;
    uint8_t count_ = 0;                    // of its packets, while the peer is silent
    std::optional<uint32_t> silent_since_; // when others began to speak
    std::optional<uint32_t> absent_since_; // the same, and no report has come
};

} // namespace tarv_os
