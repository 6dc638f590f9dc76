#include "common/protocol/sip/endpoint/sip_peer_subscriptions.h"

#include "common/protocol/sip/body/sip_message_summary.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/interface/sip_request_filter.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

sip_inbound_subscription&
sip_peer_subscriptions::add(std::unique_ptr<sip_inbound_subscription> made) {
    by_timer_[made->timer()] = made.get();
    return subscriptions_.put_head(std::move(made));
}

void sip_peer_subscriptions::remove(sip_inbound_subscription& ended) {
    by_timer_.erase(ended.timer());
    subscriptions_.remove(ended);
}

void sip_peer_subscriptions::clear() {
    by_timer_.clear();
    subscriptions_.clear();
}

sip_inbound_subscription* sip_peer_subscriptions::find(sip_event_package package,
                                                       std::string_view call_id) const {
    if (call_id.empty()) {
        for (sip_inbound_subscription& subscription : subscriptions_)
            if (subscription.package == package)
                return &subscription;
    } else {
        for (sip_inbound_subscription& subscription :
             client_.port().subscriptions_by_id.find(call_id))
            if (&subscription.client == &client_ && subscription.package == package)
                return &subscription;
    }
    return nullptr;
}

void sip_peer_subscriptions::on_timer(context_t timer) {
    const context_t expiry_timer = timer - timer % 2; // a digit timer has the next odd number
    const auto found = by_timer_.find(expiry_timer);
    if (found == by_timer_.end())
        return debug::printf("sip_client::serial_timeout() Unknown subscription 0x%X", timer);
    sip_inbound_subscription* const subscription = found->second;
    if (subscription->is_digit_timer(timer))
        subscription->digits_have_paused();
    else
        remove(*subscription);
}

// If a NOTIFY isn't answered, the subscription ends (RFC 6665, section 4.2.2). Otherwise it could
// remain for a week. Registered phones and the server of our registration keep their subscriptions,
// because they will return.
void sip_peer_subscriptions::unanswered(const SIPMessage& notify) {
    const sip_signaling* const interface = client_.sig_app;
    if (client_.registered() || !interface || !interface->config.registers())
        return;
    sip_inbound_subscription* const known = find(SIP_Event(notify).package, notify.call_id());
    if (known && !sip_is_server(*interface, client_.remote().addr))
        remove(*known);
}

SIP_Body sip_registration_state_body(const sip_client& client, reginfo_state state) {
    // The document lists only one registration, so any id will do.
    constexpr uint32_t only_registration = 345;
    return SIP_Body::of(sip_content_type::reginfo,
                        reginfo_encode({.state = state,
                                        .id = only_registration,
                                        .aor = client.aor,
                                        .contact = client.registration.contact()}));
}

void sip_peer_subscriptions::notify_terminated() {
    for (sip_inbound_subscription& subscription : subscriptions_)
        subscription.notify_terminated(
            subscription.package == sip_event_package::reg
                ? sip_registration_state_body(client_, reginfo_state::terminated)
                : SIP_Body());
}

void sip_peer_subscriptions::notify_waiting_messages(unsigned count) {
    sip_inbound_subscription* const subscription = find(sip_event_package::message_summary);
    client_.note_function("send_message_summary", "sub=%x ...",
                          subscription ? mem_stamp(subscription) : 0);
    if (subscription)
        subscription->notify(
            SIP_Body::of(sip_content_type::simple_message_summary,
                         message_summary_encode(count, subscription->dialog().to)));
}

} // namespace tarv_os
