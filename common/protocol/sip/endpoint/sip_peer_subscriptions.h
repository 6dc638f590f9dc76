// Subscriptions that one peer has made at this system.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/sip/body/sip_reginfo.h"
#include "common/protocol/sip/endpoint/sip_inbound_subscription.h"
#include "common/protocol/sip/message/sip_body.h"
#include "common/protocol/sip/message/sip_tables.h"

#include <map>

namespace tarv_os {

// Owns the subscriptions, which end with the endpoint. Events of their timers arrive at the
// endpoint.
class sip_peer_subscriptions {
public:
    explicit sip_peer_subscriptions(sip_client& client) : client_(client) {}

    sip_inbound_subscription& add(std::unique_ptr<sip_inbound_subscription> made);
    void remove(sip_inbound_subscription& ended);
    void clear();
    // All subscriptions, newest first.
    const owning_list<sip_inbound_subscription>& all() const { return subscriptions_; }
    // Finds the newest subscription for the package. An empty Call-ID matches all.
    sip_inbound_subscription* find(sip_event_package package, std::string_view call_id = {}) const;

    void on_timer(context_t timer);
    void unanswered(const SIPMessage& notify);
    void notify_terminated(); // call this when the registration ends
    void notify_waiting_messages(unsigned count);

private:
    sip_client& client_;
    std::map<context_t, sip_inbound_subscription*> by_timer_;
    owning_list<sip_inbound_subscription> subscriptions_;
};

// Creates the body of a NOTIFY for the event package "reg".
SIP_Body sip_registration_state_body(const sip_client& client, reginfo_state state);

} // namespace tarv_os
