// Exchange of capability sets in an H.245 session.
#pragma once

#include "common/protocol/h323/channel/h245_transport.h"
#include "common/protocol/h323/channel/media_selection.h"

namespace tarv_os {

// Keeps the peer's last capability set, also during a pause, and counts our unacknowledged sets.
class capability_exchange {
public:
    explicit capability_exchange(h245_transport& transport) : transport_(transport) {}

    // ---- Our sets

    void send_tcs(const channels& own, bool h235_media);
    void send_empty_tcs() { transport_.send(count({})); }
    void send_empty_tcs_ahead_of_queue() { transport_.send_ahead_of_queue(count({})); }
    packet pass_on(packet set); // adapts a capability set of the other leg's peer for our peer
    void acknowledged(int sets = 1) { tcs_ack_ = std::max(tcs_ack_ - sets, 0); }
    int unacknowledged() const { return tcs_ack_; }

    bool own_sent() const { return own_sent_; }
    void forget_own() { own_sent_ = false; }

    // ---- The peer's sets

    void store(h245_capability_set set, packet encoded);
    const packet& stored() const { return encoded_; } // empty until a set arrives
    void read(bool fax_allowed); // parses the stored set, unless it has been parsed
    void drop_peer_coders() { peer_ = channels{}; }
    // The peer's capabilities, in the peer's order of preference.
    const channels* peer() const { return peer_ ? &*peer_ : nullptr; }

    uint16_t peer_fax() const { return peer_fax_; } // the peer's T.38 codec, or 0
    bool peer_has_v3_fax() const { return v3_fax_; }
    bool peer_accepts_dtmf() const { return peer_accepts_dtmf_; }

    // A codec that both sides support. The master's order of preference counts. Unless `coder` is
    // 0, only codecs compatible with it match.
    struct match {
        const coder_entry* own = nullptr;
        const coder_entry* peer = nullptr;
    };
    match common_coder(const channels& own, bool master, uint16_t coder) const;

private:
    h245_capability_set count(h245_capability_set set);
    void count_as(uint8_t number);
    void read_fax(const h245_capability& entry);

    h245_transport& transport_;
    std::optional<uint8_t> last_number_;
    int tcs_ack_ = 0;
    bool own_sent_ = false;

    h245_capability_set set_;
    packet encoded_;
    std::optional<channels> peer_;
    uint16_t peer_fax_ = 0;
    bool v3_fax_ = false;
    bool peer_accepts_dtmf_ = false;
};

} // namespace tarv_os
