// One dialog of SUBSCRIBE and NOTIFY (RFC 6665).
#pragma once

#include "common/protocol/sip/provider/sip_debug.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"
#include "common/voip/cause.h"

namespace tarv_os {

// An inbound one belongs to the endpoint that made it, an outbound one to an interface or its
// registration. The expiries of its timers go to that owner, with its number as context.
class sip_subscription final : public list_element, public sip_debug {
public:
    struct outbound_config {
        sip_event_package package = sip_event_package::unknown;
        text from, to, contact; // From with its tag
        uint32_t expires = 3600;
    };
    sip_subscription(sip& provider, serial& timer_owner, const outbound_config& config);
    ~sip_subscription();

    // ---- Outbound

    void subscribe(sip_transaction_user& user, const sip_destination& server);
    void subscribe(); // again, as before
    // False: it has ended, and its owner deletes it.
    bool recv_response(sip_tac& tac, SIPMessage& response);
    bool recv_timeout(sip_transaction& transaction);
    void set_active(bool active); // false: the next SUBSCRIBE starts a new dialog
    bool active() const;
    void start_timer(uint32_t ticks);

    // ---- Both

    void terminate(const cause_ie& cause = {});
    bool owns_timer(context_t timer) const;
    uint32_t remaining(); // seconds
    uint32_t timer_interval() const;

    const sip_event_package package;
    const bool outbound;
    bool eventlist = false;
    sip_dialog dialog; // of the requests that this side sends
    std::string local_tag;
    sip_client* client = nullptr; // of an inbound one
    // Its control call, or the call whose digits it reports; that call links back to it.
    sip_call* call = nullptr;
};

} // namespace tarv_os
