// The subscriptions that an interface makes at its server.
#include "common/protocol/sip/call/sip_control_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/service/sip_subscription.h"

namespace tarv_os {

static sip_subscription& add_subscription(sip_signaling& sig_app,
                                          const sip_subscription::outbound_config& config) {
    return sig_app.subscriptions.put_tail(
        std::make_unique<sip_subscription>(sig_app.provider, sig_app, config));
}

// Gives a subscription that outlived its call to a new one.
static void reuse_subscription(sip_subscription& subscription, sip_call& control_call) {
    subscription.link(control_call);
    if (!subscription.awaits_response())
        connect_control_call(control_call);
}

sip_subscription* sip_signaling::subscribe_for_event(sip_event_package package, bool eventlist,
                                                     sip_call& control_call) {
    sip_subscription::outbound_config config{.package = package,
                                             .from = control_call.local_uri,
                                             .to = control_call.remote_uri,
                                             .contact = control_call.contact};
    const sip_destination notifier = control_call.client()->destination();
    note("sip_signaling::subscribe_for_event(%s.%u) event=%u eventlist=%u remote_cert_name=%s "
         "expires=%u ...",
         name(), level(), static_cast<unsigned>(package), eventlist, notifier.name, config.expires);
    if (!port() || life_.stop_postponed())
        return nullptr;

    for (sip_subscription& known :
         provider.outbound_subscriptions_by_resource.find(sip_get_uri(config.to)))
        if (known.belongs_to(*this) && known.package == package && !known.call && !known.ending()) {
            reuse_subscription(known, control_call);
            return &known;
        }

    sip_subscription& made = add_subscription(*this, config);
    made.eventlist = eventlist;
    made.link(control_call);
    made.subscribe(*this, notifier);
    return &made;
}

static std::string mailbox_uri(const fty_event_mwi_interrogate& request, const sip_call& call,
                               const text& domain) {
    if (request.message_centre.number.digit_count())
        return lib_string("sip:%n@%s", request.message_centre.number, domain.c_str());
    if (request.served_user.name)
        return lib_string("sip:%s@%s", request.served_user.name.utf8(), domain.c_str());
    if (call.called.number.digit_count())
        return lib_string("sip:%n@%s", call.called.number, domain.c_str());
    return lib_string("sip:%s", domain.c_str());
}

bool sip_signaling::subscribe_for_message_summary(const fty_event_mwi_interrogate& request,
                                                  sip_call& control_call) {
    if (!port() || life_.stop_postponed())
        return false;
    const std::string resource = mailbox_uri(request, control_call, server_domain());
    const std::string contact = local_uri();

    for (sip_subscription& known : subscriptions) {
        const bool same_parties = known.mailbox.message_centre == request.message_centre &&
                                  known.mailbox.served_user == request.served_user;
        if (known.package != sip_event_package::message_summary ||
            (known.resource.view() != resource && !same_parties))
            continue;
        if (known.dialog.contact.view() != contact) { // its NOTIFYs no longer get here
            subscriptions.remove(known);
            break;
        }
        connect_control_call(control_call);
        if (known.mailbox.summary)
            recv_message_summary(known, known.mailbox.summary);
        return true;
    }

    sip_subscription& made =
        add_subscription(*this, {.package = sip_event_package::message_summary,
                                 .from = sip_own_from(active_aor(), config.endpoint_id),
                                 .to = "<" + resource + ">",
                                 .contact = contact});
    made.mailbox = {.served_user = request.served_user, .message_centre = request.message_centre};
    made.link(control_call);
    made.subscribe(*this, control_call.client()->destination());
    return true;
}

sip_subscription* sip_signaling::find_subscription(std::string_view call_id,
                                                   std::string_view tag) const {
    for (sip_subscription& subscription : provider.outbound_subscriptions_by_id.find(call_id))
        if (subscription.belongs_to(*this) && !tag.empty() && subscription.local_tag == tag)
            return &subscription;
    return nullptr;
}

void sip_signaling::end_subscription(sip_subscription& subscription) {
    subscription.terminate();
    std::unique_ptr<sip_subscription> ending = subscriptions.remove(subscription);
    if (ending && ending->awaits_response())
        terminated_subscriptions.put_tail(std::move(ending));
}

void sip_signaling::delete_subscription(sip_subscription& subscription) {
    if (!subscriptions.remove(subscription))
        terminated_subscriptions.remove(subscription);
    life_.resume_stop();
}

static sip_subscription* subscription_of(const sip_signaling& sig_app, const SIPMessage& message) {
    return sig_app.find_subscription(message.call_id(),
                                     sip_get_tag(message.header(sip_header::from)));
}

void sip_signaling::recv_subscribe_response(sip_tac& tac, SIPMessage& response) {
    sip_subscription* const subscription = subscription_of(*this, response);
    if (!subscription || !subscription->awaits(tac))
        return;
    if (answer_challenge(tac, response, lib_string("sip:%s", server_domain().c_str())))
        return;
    if (!subscription->recv_response(tac, response))
        delete_subscription(*subscription);
}

void sip_signaling::recv_subscribe_timeout(sip_transaction& transaction, SIPMessage& request) {
    sip_subscription* const subscription = subscription_of(*this, request);
    if (subscription && !subscription->recv_timeout(transaction))
        delete_subscription(*subscription);
}

bool sip_signaling::on_subscription_timer(context_t timer) {
    sip_subscription* const subscription = sip_subscription::of_timer(provider, *this, timer);
    if (!subscription)
        return false;
    if (subscription->ending())
        delete_subscription(*subscription);
    else if (registers() && !reg_up())
        subscription->start_timer(resubscribe_ticks);
    else
        subscription->subscribe();
    return true;
}

} // namespace tarv_os
