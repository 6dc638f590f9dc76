// Notices when a server has ended a registration.
#pragma once

#include "common/protocol/sip/subscription/sip_outbound_subscription.h"

namespace tarv_os {

// Subscribes to the state of the registration (RFC 3680), if the server supports that.
class sip_reg_subscription {
public:
    explicit sip_reg_subscription(sip_reg& reg) : reg_(reg) {}

    void begin(); // does nothing if the subscription is already active
    void end();   // unsubscribes at the server
    // Drops the subscription without unsubscribing, because the server can't be reached or has
    // changed.
    void forget() { subscription_.reset(); }
    void on_timer();
    void recv_response(sip_tac& subscribe, SIPMessage& response);
    void recv_timeout(sip_transaction& subscribe);
    void recv_notify(const SIPMessage& notify);
    bool has_dialog(std::string_view call_id, std::string_view local_tag) const;

private:
    bool ended_by(const SIPMessage& notify) const;

    sip_reg& reg_;
    std::unique_ptr<sip_outbound_subscription> subscription_;
};

} // namespace tarv_os
