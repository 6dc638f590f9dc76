// The part that a call has in call transfers.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/os/timer.h"
#include "common/protocol/sip/sip_forward.h"

#include <optional>
#include <utility>

namespace tarv_os {

// What a REFER asked for, until the call layer has set the new call up.
struct sip_blind_transfer {
    text referrer, refer_to;
    text raw_headers; // whole lines, from the header fields of the Refer-To
};

// An identity is what the call layer gets in place of the call, or of the REFER, and what brings it
// back with a later facility.
class sip_call_transfer {
public:
    sip_call_transfer(sip_call& call, context_t timer) : call_(call), timer_context_(timer) {}
    ~sip_call_transfer();

    // ---- The peer is asked to call another, by REFER

    void refer() { pending_ = true; }
    void await_result(); // of the one that is under way; after three minutes it has failed
    bool end_refer();    // whether it was under way

    // ---- The peer asks for that. Ten such transfers can be under way in the whole process.

    uint32_t keep(const sip_blind_transfer& asked); // gives its identity, or 0
    // For the call whose FTY_CT_SETUP brings that identity, which is free afterwards.
    static std::optional<sip_blind_transfer> take(uint32_t identity);

    // Until the outcome is known his media stay as they are.
    void peer_leaves(bool leaves) { peer_leaves_ = leaves; }
    bool is_peer_leaving() const { return peer_leaves_; }

    // ---- Two calls are joined

    uint32_t identify(); // a new identity, by which the other call names this one
    // The bound call on that port that has the identity, and now loses it; null for none.
    static sip_call* claim(uint32_t identity, const sip_port& port);
    void link(sip_call& partner); // both ways, in place of any earlier partners
    void unlink();
    sip_call* partner() const;

    // ---- An INVITE with Replaces waits at another endpoint, until the call layer agrees

    void await_replacement(sip_client& by);
    sip_client* replacing_client() const; // null for none
    sip_tas_invite* take_replacement();   // no longer waits; null when it was cancelled
    void refuse_replacement();            // the call has ended

private:
    sip_call& call_;
    const context_t timer_context_;
    bool pending_ = false;
    bool peer_leaves_ = false;
    std::optional<p_timer> result_timer_; // none but for a REFER: scripts see each one
    uint32_t identity_ = 0;
    serial_ptr<sip_call> partner_;
    serial_ptr<sip_client> replacing_client_;
};

} // namespace tarv_os
