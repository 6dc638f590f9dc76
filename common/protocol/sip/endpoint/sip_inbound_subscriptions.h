// The subscriptions that an endpoint has made here.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/sip/body/sip_reginfo.h"
#include "common/protocol/sip/message/sip_body.h"
#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/service/sip_subscription.h"

namespace tarv_os {

// Owns them. They end with the endpoint, whose timers they use.
class sip_inbound_subscriptions {
public:
    explicit sip_inbound_subscriptions(sip_client& client) : client_(client) {}

    sip_subscription& add(std::unique_ptr<sip_subscription> made);
    void remove(sip_subscription& ended) { subscriptions_.remove(ended); }
    void clear() { subscriptions_.clear(); }
    const owning_list<sip_subscription>& all() const { return subscriptions_; } // the newest first
    // The first of that package; an empty Call-ID is not tested.
    sip_subscription* find(sip_event_package package, std::string_view call_id = {}) const;

    void on_timer(context_t timer);
    void notify_terminated(); // the registration ends, and takes them along
    void notify_waiting_messages(unsigned count);

private:
    sip_client& client_;
    owning_list<sip_subscription> subscriptions_;
};

// What a subscriber to the event package "reg" is told.
SIP_Body sip_registration_state_body(const sip_client& client, reginfo_state state);

} // namespace tarv_os
