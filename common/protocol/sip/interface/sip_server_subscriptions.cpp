#include "common/protocol/sip/interface/sip_server_subscriptions.h"

#include "common/protocol/sip/interface/sip_interface_lifecycle.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

static constexpr uint32_t resubscribe_ticks = 2 * ticks_per_second;

sip_outbound_subscription&
sip_server_subscriptions::add(const sip_outbound_subscription::config& config) {
    sip_outbound_subscription& made = subscriptions_.put_tail(
        std::make_unique<sip_outbound_subscription>(sig_app_.provider, sig_app_, config, &index_));
    by_timer_[made.timer()] = &made;
    return made;
}

sip_outbound_subscription* sip_server_subscriptions::find(std::string_view call_id,
                                                          std::string_view local_tag) const {
    for (sip_outbound_subscription& each : index_.by_call_id.find(call_id))
        if (!local_tag.empty() && each.local_tag() == local_tag)
            return &each;
    return nullptr;
}

sip_outbound_subscription* sip_server_subscriptions::find_unused(sip_event_package package,
                                                                 std::string_view resource) const {
    for (sip_outbound_subscription& each : index_.by_resource.find(resource))
        if (each.package == package && !each.call() && !each.ending())
            return &each;
    return nullptr;
}

sip_outbound_subscription*
sip_server_subscriptions::find_sender(const SIPMessage& subscribe) const {
    return find(subscribe.call_id(), sip_get_tag(subscribe.header(sip_header::from)));
}

// ---- End of subscriptions

void sip_server_subscriptions::end(sip_outbound_subscription& subscription) {
    subscription.terminate();
    std::unique_ptr<sip_outbound_subscription> ending = subscriptions_.remove(subscription);
    if (ending && ending->awaits_response())
        ending_.put_tail(std::move(ending));
    else if (ending)
        by_timer_.erase(ending->timer());
}

void sip_server_subscriptions::end_all() {
    while (sip_outbound_subscription* subscription = subscriptions_.first())
        end(*subscription);
}

void sip_server_subscriptions::remove(sip_outbound_subscription& ended) {
    by_timer_.erase(ended.timer());
    if (!subscriptions_.remove(ended))
        ending_.remove(ended);
    sig_app_.lifecycle.resume_stop();
}

void sip_server_subscriptions::clear() {
    by_timer_.clear();
    subscriptions_.clear();
    ending_.clear();
}

// ---- SUBSCRIBE requests

void sip_server_subscriptions::resubscribe(sip_outbound_subscription& ended_by_server) {
    ended_by_server.set_active(false);
    ended_by_server.start_timer(resubscribe_ticks);
}

void sip_server_subscriptions::recv_response(sip_tac& subscribe, SIPMessage& response) {
    sip_outbound_subscription* const subscription = find_sender(*subscribe.request());
    if (!subscription || !subscription->awaits(subscribe))
        return;
    if (sig_app_.requests.answer_challenge(
            subscribe, response, lib_string("sip:%s", sig_app_.registrations.domain().c_str())))
        return;
    if (!subscription->recv_response(subscribe, response))
        remove(*subscription);
}

void sip_server_subscriptions::recv_timeout(sip_transaction& subscribe, SIPMessage& request) {
    sip_outbound_subscription* const subscription = find_sender(request);
    if (subscription && !subscription->recv_timeout(subscribe))
        remove(*subscription);
}

bool sip_server_subscriptions::on_timer(context_t timer) {
    const auto found = by_timer_.find(timer);
    if (found == by_timer_.end())
        return false;
    sip_outbound_subscription* const subscription = found->second;
    if (subscription->ending())
        remove(*subscription);
    else if (sig_app_.config.registers() && !sig_app_.registrations.up())
        subscription->start_timer(resubscribe_ticks);
    else
        subscription->subscribe();
    return true;
}

} // namespace tarv_os
