// A subscription that a peer makes here.
#pragma once

#include "common/protocol/sip/subscription/sip_subscription.h"
#include "common/protocol/sip/transaction/sip_tas.h"

namespace tarv_os {

struct kpml_request;

// The least that a subscriber is granted, in seconds. It grows with the number of endpoints, whose
// refreshes would otherwise add up.
uint32_t sip_subscription_min_interval(sip_event_package package);

// Answers the request that a control call or a subscription stood for, when that ends.
void sip_answer_with_cause(const sip_provider& provider, sip_tas& tas, uint8_t cause);

// Belongs to the endpoint that has made it.
class sip_inbound_subscription final : public sip_subscription {
public:
    MEM_CLASS_DESCRIBED(sip_inbound_subscription, "sip_subscription", describe_inbound)

    // Each may last a week, and a single sender can make as many passing peers as it likes. So
    // there is a limit for all of these together.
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
    ~sip_inbound_subscription() override; // releases its control call
    sip_inbound_subscription* inbound() override { return this; }
    void terminate(const cause_ie& cause = {}) override;

    void accept(); // the SUBSCRIBE that made it, unless that has been answered
    sip_tas* take_unanswered() { return subscribe_.take(); } // that SUBSCRIBE, or null
    void refresh(sip_tas& tas);
    void notify(const SIP_Body& body);            // with the seconds that are left
    void notify_terminated(const SIP_Body& body); // the last one
    uint32_t next_document_version() { return document_version_++; }

    // The digits that are dialled in a call (RFC 4730)
    void watch_digits(sip_call& dialling, const kpml_request& wanted);
    void notify_digit(char digit); // 0 for none
    bool is_digit_timer(context_t timer) const { return timer == number_ + 1; }
    void digits_have_paused(); // that timer has expired

    sip_client& client;

private:
    static void describe_inbound(const void* object, packet& into);
    bool has_control_call() const override { return package != sip_event_package::kpml; }
    void grant(sip_tas& tas);
    void send_notify(const text& state, const SIP_Body& body);
    void sign_notify(sip_tac& notify) const; // as the call whose digits it reports: call/

    text_index<sip_inbound_subscription>::entry by_call_id_;
    serial_ptr<sip_tas> subscribe_;
    const bool of_passing_peer_;
    uint32_t document_version_ = 0; // of the next "dialog-info"
    text digit_tag_;                // of the pattern that its subscriber has given
    uint32_t inter_digit_time_ = 0; // milliseconds
};

} // namespace tarv_os
