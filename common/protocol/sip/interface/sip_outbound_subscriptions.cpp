#include "common/protocol/sip/interface/sip_outbound_subscriptions.h"

#include "common/protocol/sip/interface/sip_interface_life.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

static constexpr uint32_t resubscribe_ticks = 2 * ticks_per_second;

sip_subscription& sip_outbound_subscriptions::add(const sip_subscription::outbound_config& config) {
    return subscriptions_.put_tail(
        std::make_unique<sip_subscription>(sig_app_.provider, sig_app_, config));
}

sip_subscription* sip_outbound_subscriptions::find(std::string_view call_id,
                                                   std::string_view local_tag) const {
    for (sip_subscription& each : sig_app_.provider.subscriptions.outbound_by_call_id.find(call_id))
        if (each.belongs_to(sig_app_) && !local_tag.empty() && each.local_tag == local_tag)
            return &each;
    return nullptr;
}

sip_subscription* sip_outbound_subscriptions::find_sender(const SIPMessage& subscribe) const {
    return find(subscribe.call_id(), sip_get_tag(subscribe.header(sip_header::from)));
}

// ---- Their end

void sip_outbound_subscriptions::end(sip_subscription& subscription) {
    subscription.terminate();
    std::unique_ptr<sip_subscription> ending = subscriptions_.remove(subscription);
    if (ending && ending->awaits_response())
        ending_.put_tail(std::move(ending));
}

void sip_outbound_subscriptions::end_all() {
    while (sip_subscription* subscription = subscriptions_.first())
        end(*subscription);
}

void sip_outbound_subscriptions::remove(sip_subscription& ended) {
    if (!subscriptions_.remove(ended))
        ending_.remove(ended);
    life_.resume_stop();
}

void sip_outbound_subscriptions::clear() {
    subscriptions_.clear();
    ending_.clear();
}

// ---- Their SUBSCRIBEs

void sip_outbound_subscriptions::resubscribe(sip_subscription& ended_by_server) {
    ended_by_server.set_active(false);
    ended_by_server.start_timer(resubscribe_ticks);
}

void sip_outbound_subscriptions::recv_response(sip_tac& subscribe, SIPMessage& response) {
    sip_subscription* const subscription = find_sender(response);
    if (!subscription || !subscription->awaits(subscribe))
        return;
    if (sig_app_.answer_challenge(subscribe, response,
                                  lib_string("sip:%s", sig_app_.server_domain().c_str())))
        return;
    if (!subscription->recv_response(subscribe, response))
        remove(*subscription);
}

void sip_outbound_subscriptions::recv_timeout(sip_transaction& subscribe, SIPMessage& request) {
    sip_subscription* const subscription = find_sender(request);
    if (subscription && !subscription->recv_timeout(subscribe))
        remove(*subscription);
}

bool sip_outbound_subscriptions::on_timer(context_t timer) {
    sip_subscription* const subscription =
        sip_subscription::of_timer(sig_app_.provider, sig_app_, timer);
    if (!subscription)
        return false;
    if (subscription->ending())
        remove(*subscription);
    else if (sig_app_.registers() && !sig_app_.reg_up())
        subscription->start_timer(resubscribe_ticks);
    else
        subscription->subscribe();
    return true;
}

} // namespace tarv_os
