// The pairs of candidates that an ICE agent checks (RFC 5245, section 5.7).
#pragma once

#include "common/media/media_flow.h"
#include "common/media/stun.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

enum class ice_state : uint8_t {
    frozen,
    waiting,
    in_progress,
    succeeded, // works, and our nomination was sent
    failed,
    nominated,
    valid, // works; waits for the peer's nomination
};

uint64_t ice_pair_priority(uint32_t own, uint32_t peer, bool controlling);

// The RTP or RTCP component of a pair. Fax uses the RTP component.
struct ice_component {
    uint16_t local_port = 0; // 0: the pair lacks this component
    uint16_t remote_port = 0;
    uint32_t local_priority = 0;
    uint64_t pair_priority = 0;
    ice_state state = ice_state::frozen;
    bool nominated = false; // the peer has nominated it
    uint8_t retries = 0;
    stun_transaction transaction{};
    packet request; // last request sent, for retransmissions

    bool awaits_answer() const {
        return state == ice_state::in_progress || state == ice_state::succeeded;
    }
};

struct ice_check {
    MEM_CLASS(ice_check, "ice_check")

    ip_addr local_addr;
    ip_addr remote_addr;
    ice_component rtp;
    ice_component rtcp;
    uint32_t number = 0;       // number of the pair, in order of insertion
    bool was_selected = false; // the pair was used before the last offer, in the same ICE session

    ice_component& component(media_flow flow) { return flow == media_flow::rtcp ? rtcp : rtp; }
    const char* name_of(const ice_component& c) const { return &c == &rtcp ? "RTCP" : "RTP"; }
    bool both(ice_state state) const { return rtp.state == state && rtcp.state == state; }
    bool chosen_by_peer() const {
        return both(ice_state::valid) && rtp.nominated && rtcp.nominated;
    }
    std::string description() const;
};

// Owns the checks, sorted by priority.
class ice_check_list {
public:
    ice_check_list() = default;
    ice_check_list(const candidate_section& own, const candidate_section& peer, bool controlling);

    size_t size() const { return checks_.size(); }
    ice_check& operator[](size_t i) const { return *checks_[i]; }
    size_t position_of(const ice_check* check) const; // 0 for null

    // Finds a pair by its addresses and remote port. Returns the oldest of several, or null.
    ice_check* find(media_flow flow, const ip_addr& local, const media_port& remote) const;
    const ice_check* selected(bool controlling) const; // null if no pair can be used
    bool former_pair_works() const; // true if the previously selected pair works again

    // Creates a pair found by the peer's checks. It isn't in the list until all its ports are known
    // and activate() puts it there. Returns null if there are too many pairs.
    ice_check* add_reflexive(const ip_addr& local, const ip_addr& remote);
    void activate(ice_check& reflexive);

private:
    void add(const candidate& own, const candidate& peer, bool controlling);
    void insert(std::unique_ptr<ice_check> check);

    std::vector<std::unique_ptr<ice_check>> checks_;
    std::vector<std::unique_ptr<ice_check>> incomplete_;
    uint32_t inserted_ = 0;
};

} // namespace tarv_os
