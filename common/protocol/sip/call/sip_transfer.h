// The role of a call in transfers.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/os/timer.h"
#include "common/protocol/sip/sip_forward.h"

#include <optional>
#include <utility>

namespace tarv_os {

// The contents of a received REFER, until the call layer has set up the new call.
struct sip_blind_transfer {
    text referrer, refer_to;
    text raw_headers; // complete header lines for the new INVITE, taken from the Refer-To
};

// A call or a REFER gets an identity of four digits, which the call layer receives and returns
// later.
class sip_call_transfer {
public:
    sip_call_transfer(sip_call& call, context_t timer) : call_(call), timer_context_(timer) {}
    ~sip_call_transfer();

    // ---- REFER to the peer

    void refer() { pending_ = true; }
    void await_result(); // the transfer fails if no result comes within three minutes
    bool end_refer();    // returns true if a REFER was under way

    // ---- REFER from the peer. Ten can be under way in the whole process.

    // Returns an identity for the REFER, or 0 if none is free.
    uint32_t keep(const sip_blind_transfer& asked);
    // Returns the REFER for the identity in a new call's FTY_CT_SETUP. The identity is free
    // afterwards.
    static std::optional<sip_blind_transfer> take(uint32_t identity);

    // If the peer leaves the call by a transfer, its media stay unchanged until the outcome is
    // known.
    void peer_leaves(bool leaves) { peer_leaves_ = leaves; }
    bool is_peer_leaving() const { return peer_leaves_; }

    // ---- Attended transfer

    uint32_t identify(); // returns a new identity, by which the other call can refer to this one
    // Finds the call with this identity, which is then no longer valid. Null if there is none.
    static sip_call* claim(uint32_t identity, const sip_port& port);
    void link(sip_call& partner); // makes each call the only partner of the other
    void unlink();
    sip_call* partner() const;

    // ---- An INVITE with Replaces waits at another endpoint, until the call layer agrees

    void await_replacement(sip_client& by);
    // Endpoint of the INVITE that replaces this call; null if there is none.
    sip_client* replacing_client() const;
    // Returns the waiting INVITE, which no longer waits; null if it was cancelled.
    sip_tas_invite* take_replacement();
    void refuse_replacement(); // refuses the waiting INVITE, because the call has ended

private:
    sip_call& call_;
    const context_t timer_context_;
    bool pending_ = false;
    bool peer_leaves_ = false;
    std::optional<p_timer> result_timer_; // made only for a REFER, because scripts see each timer
    uint32_t identity_ = 0;
    serial_ptr<sip_call> partner_;
    serial_ptr<sip_client> replacing_client_;
};

} // namespace tarv_os
