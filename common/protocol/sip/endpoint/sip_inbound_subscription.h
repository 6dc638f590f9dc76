// A subscription that a peer has made at this system.
#pragma once

#include "common/protocol/sip/subscription/sip_subscription.h"
#include "common/protocol/sip/transaction/sip_tas.h"

namespace tarv_os {

struct kpml_request;

// The shortest interval that a subscriber is granted, in seconds. Grows with the number of
// endpoints, to limit the load from refreshes.
uint32_t sip_subscription_min_interval(sip_event_package package);

// When a control call or subscription ends, answers the request that has created it.
void sip_answer_with_cause(const sip_provider& provider, sip_tas& tas, uint8_t cause);

// A subscription that belongs to the endpoint of the subscriber.
class sip_inbound_subscription final : public sip_subscription {
public:
    MEM_CLASS_DESCRIBED(sip_inbound_subscription, "sip_subscription", describe)

    // Limits the subscriptions of all unregistered peers together. Each subscription may last a
    // week, and a single sender can use any number of addresses of record.
    static constexpr size_t max_of_passing_peers = 10000;
    static bool has_room(const sip_client& subscriber, size_t most);

    struct config {
        sip_event_package package = sip_event_package::unknown;
        text contact, remote_target;
        uint32_t expires = 3600;
        bool eventlist = false;
    };
    sip_inbound_subscription(sip_client& subscriber, sip_tas& tas, const SIPMessage& request,
                             const config& config);
    ~sip_inbound_subscription() override; // releases the control call of the subscription
    sip_inbound_subscription* inbound() override { return this; }
    void terminate(const cause_ie& cause = {}) override;

    void accept(); // answers the SUBSCRIBE with 200, if it is still unanswered
    // Null if the SUBSCRIBE has been answered.
    sip_tas* take_unanswered() { return subscribe_.take(); }
    void refresh(sip_tas& tas);
    void notify(const SIP_Body& body); // the NOTIFY also contains the remaining seconds
    // Notifies the peer that the subscription has ended.
    void notify_terminated(const SIP_Body& body);
    uint32_t next_document_version() { return document_version_++; }

    // Functions for digits dialled in a call (RFC 4730)
    void watch_digits(sip_call& dialling, const kpml_request& wanted);
    void notify_digit(char digit); // `digit` is 0 if there is none to report
    bool is_digit_timer(context_t timer) const { return timer == number_ + 1; }
    void digits_have_paused(); // call this when the digit timer has expired

    sip_client& client;

private:
    bool has_control_call() const override { return package != sip_event_package::kpml; }
    void grant(sip_tas& tas);
    void send_notify(const text& state, const SIP_Body& body);
    // Uses the credentials of the subscription's call; defined in call/.
    void sign_notify(sip_tac& notify) const;

    text_index<sip_inbound_subscription>::entry by_call_id_;
    serial_ptr<sip_tas> subscribe_;
    const bool of_passing_peer_;
    // Version of the next "dialog-info" document. Phones ignore a lower version than the last one
    // (RFC 4235). So if a phone renews a subscription that has ended here, the versions start at a
    // new sequence number. It is higher, because each NOTIFY has used one.
    uint32_t document_version_;
    text digit_tag_;                // tag of the digit pattern that the subscriber has sent
    uint32_t inter_digit_time_ = 0; // in milliseconds
};

} // namespace tarv_os
