// Where a channel's media go.
#pragma once

#include "common/media/media_flow.h"

namespace tarv_os {

// At first what was signalled. A peer behind a NAT sends from elsewhere and takes media only there,
// so a source that keeps sending takes its place (symmetric RTP).
class rtp_peer {
public:
    void signalled(const media_ports& ports, bool multicast);
    void found(const media_ports& ports) { // by ICE
        ports_ = ports;
        learnt_ = false;
    }
    const media_ports& ports() const { return ports_; }

    // Whether a datagram from there is to be taken. Only the address is compared, until the port
    // is one that a NAT has given to the peer: that may change in the middle of a call.
    bool admits_rtp(const media_port& source, uint32_t ssrc);
    bool admits_fax(const media_port& source);
    bool is_expected(const media_port& source) const; // and nothing is learnt from it

    uint32_t ssrc = 0; // of the last packet that was taken

private:
    struct source_id {
        media_port at;
        uint32_t ssrc = 0;
        friend bool operator==(const source_id&, const source_id&) = default;
    };

    bool has_moved(const media_port& source) const;
    bool count(const source_id& stranger);

    media_ports ports_;
    bool multicast_ = false;
    bool learning_ = false; // once it has ended, all sound is taken, and fax only from the peer
    bool switched_ = false; // learning doesn't end any more
    bool learnt_ = false;   // its port now is where it sends from, not what was signalled
    source_id former_;      // before the last negotiation; its last packets may still be on the way
    source_id candidate_;
    uint8_t count_ = 0;
};

} // namespace tarv_os
