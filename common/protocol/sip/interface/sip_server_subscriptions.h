// The subscriptions of an interface at its server.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/sip/subscription/sip_outbound_subscription.h"

#include <map>

namespace tarv_os {

// Owns the subscriptions. An ended subscription is kept until the server has confirmed its end. An
// interface that stops waits for this.
class sip_server_subscriptions {
public:
    explicit sip_server_subscriptions(sip_signaling& sig_app) : sig_app_(sig_app) {}

    sip_outbound_subscription& add(const sip_outbound_subscription::config& config);
    sip_outbound_subscription* find(std::string_view call_id, std::string_view local_tag) const;
    // Finds a subscription whose call has ended.
    sip_outbound_subscription* find_unused(sip_event_package package,
                                           std::string_view resource) const;
    const owning_list<sip_outbound_subscription>& all() const { return subscriptions_; }
    const owning_list<sip_outbound_subscription>& ending() const { return ending_; }

    void end(sip_outbound_subscription& subscription);
    void end_all();
    // Removes a subscription after the server has confirmed its end, or doesn't answer.
    void remove(sip_outbound_subscription& ended);
    void clear(); // call this when the interface is being deleted

    void resubscribe(sip_outbound_subscription& ended_by_server);
    void recv_response(sip_tac& subscribe, SIPMessage& response);
    void recv_timeout(sip_transaction& subscribe, SIPMessage& request);
    // Returns false if the timer belongs to none of the subscriptions.
    bool on_timer(context_t timer);

private:
    sip_outbound_subscription* find_sender(const SIPMessage& subscribe) const;

    sip_signaling& sig_app_;
    sip_outbound_subscription::index index_;
    std::map<context_t, sip_outbound_subscription*> by_timer_;
    owning_list<sip_outbound_subscription> subscriptions_, ending_;
};

} // namespace tarv_os
