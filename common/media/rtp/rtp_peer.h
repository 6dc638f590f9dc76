// Decides where a channel sends its media, and from which addresses it accepts media.
#pragma once

#include "common/media/media_flow.h"

#include <optional>

namespace tarv_os {

// The channel first sends to the signalled address. A peer behind a NAT sends from another address,
// and can receive media only there. So a source that keeps sending replaces the signalled address
// (symmetric RTP).
//
// That source is then used as long as it sends. Another port of its address can replace it in the
// same way, because a NAT may change the port during a call. So can a source that has the SRTP
// keys. Any other source is accepted only after half a second of silence. It becomes the peer after
// ten seconds, or immediately if it continues with the same SSRC, and is dropped when the real peer
// returns.
class rtp_peer {
public:
    // If the same addresses are signalled again, the current source is kept.
    void set_signalled(const media_ports& ports, uint8_t media_type, bool multicast);
    void set_found(const media_ports& ports); // the address found by ICE
    const media_ports& signalled() const { return signalled_; }
    const media_ports& ports() const { return ports_; } // current destination of our media

    enum class proof : uint8_t { none, keys };
    // Return false if the packet must be dropped. Its source may become the peer.
    bool accept_rtp(const media_port& source, uint32_t ssrc, proof shown);
    bool accept_fax(const media_port& source);
    // True for the accepted source. Before there is one, true for the candidate.
    bool is_current_source(const media_port& source) const;
    // Compares addresses without changing the peer.
    bool is_expected(const media_port& source) const;
    void on_rtcp(); // called for RTCP, which even a muted peer sends

    uint32_t ssrc = 0; // SSRC of the last packet that was accepted

private:
    struct source_id {
        media_port at;
        uint32_t ssrc = 0;
        friend bool operator==(const source_id&, const source_id&) = default;
    };
    // Whether a source is accepted, and whether it becomes the peer.
    enum class verdict : uint8_t { rejected, accepted, peer_after_some_packets, peer };

    bool accept(const source_id& source, verdict judged, proof shown);
    verdict judge_audio(const source_id& source, proof shown);
    verdict judge_fax(const media_port& source) const;
    int rank(const media_port& source) const;
    bool outranks_current(const media_port& source) const {
        return rank(source) > rank(current_source_->at);
    }
    bool may_be_late() const {
        return late_packets_left_ && !seen_at_signalled_address_ &&
               current_source_->at == former_.at;
    }
    void follow(const source_id& source, proof shown);

    media_ports ports_;
    media_ports signalled_;
    uint8_t media_type_ = 0;
    bool multicast_ = false;
    source_id former_;                // the source before the last negotiation
    uint8_t late_packets_left_ = 200; // this many packets of former_ are still accepted

    std::optional<source_id> current_source_; // the accepted source
    ip_addr known_address_;                   // last address of the real peer
    bool seen_at_signalled_address_ = false;  // the peer has sent from the signalled address
    bool symmetric_ = false;                  // the peer has sent from the signalled port, too
    source_id candidate_; // replaces the current source if it sends some more packets
    uint8_t count_ = 0;   // packets from candidate_ since the last one of the peer, plus 1
    std::optional<uint32_t> silent_since_; // time stamp since which only other sources send RTP
    // Time stamp since which the peer sends neither RTP nor RTCP.
    std::optional<uint32_t> no_report_since_;
};

} // namespace tarv_os
