#include "common/protocol/sip/service/sip_server_subscribe.h"

#include "common/protocol/sip/call/sip_control_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/service/sip_waiting_messages.h"

namespace tarv_os {

static bool can_subscribe(sip_signaling& sig_app) {
    return sig_app.port() && !sig_app.lifecycle.stop_postponed();
}

// Uses an existing subscription, whose call has ended, for a new call.
static void reuse_subscription(sip_outbound_subscription& subscription, sip_call& control_call) {
    subscription.link(control_call);
    if (!subscription.awaits_response())
        connect_control_call(control_call);
}

bool sip_subscribe_at_server(sip_call& control_call, sip_event_package package, bool eventlist) {
    sip_signaling& sig_app = control_call.sig_app;
    sip_outbound_subscription::config config{.package = package,
                                             .from = control_call.dialog.local_uri(),
                                             .to = control_call.dialog.remote_uri(),
                                             .contact = control_call.dialog.contact(),
                                             .eventlist = eventlist};
    const sip_destination notifier = control_call.client()->destination();
    sig_app.note("sip_signaling::subscribe_for_event(%s.%u) event=%u eventlist=%u "
                 "remote_cert_name=%s expires=%u ...",
                 sig_app.name(), sig_app.level(), static_cast<unsigned>(package), eventlist,
                 notifier.name, config.expires);
    if (!can_subscribe(sig_app))
        return false;

    if (sip_outbound_subscription* const known =
            sig_app.subscriptions.find_unused(package, sip_get_uri(config.to))) {
        reuse_subscription(*known, control_call);
        return true;
    }

    sip_outbound_subscription& made = sig_app.subscriptions.add(config);
    made.link(control_call);
    made.subscribe(sig_app.requests, notifier);
    return true;
}

static std::string mailbox_uri(const fty_event_mwi_interrogate& request, const sip_call& call,
                               const text& domain) {
    if (request.message_centre.number.digit_count())
        return lib_string("sip:%n@%s", request.message_centre.number, domain.c_str());
    if (request.served_user.name)
        return lib_string("sip:%s@%s", request.served_user.name.utf8(), domain.c_str());
    if (call.parties.called().number.digit_count())
        return lib_string("sip:%n@%s", call.parties.called().number, domain.c_str());
    return lib_string("sip:%s", domain.c_str());
}

bool sip_subscribe_for_messages(sip_call& control_call, const fty_event_mwi_interrogate& request) {
    sip_signaling& sig_app = control_call.sig_app;
    if (!can_subscribe(sig_app))
        return false;
    const std::string resource = mailbox_uri(request, control_call, sig_app.registrations.domain());
    const std::string contact = sig_app.addresses.contact();

    for (sip_outbound_subscription& known : sig_app.subscriptions.all()) {
        const bool same_parties = known.message_centre == request.message_centre &&
                                  known.served_user == request.served_user;
        if (known.package != sip_event_package::message_summary ||
            (known.resource().view() != resource && !same_parties))
            continue;
        // The notifications of this subscription go to our old address.
        if (known.dialog().contact.view() != contact) {
            sig_app.subscriptions.remove(known);
            break;
        }
        connect_control_call(control_call);
        if (known.last_summary())
            sip_recv_message_summary(sig_app, known, known.last_summary());
        return true;
    }

    sip_outbound_subscription& made = sig_app.subscriptions.add(
        {.package = sip_event_package::message_summary,
         .from = sip_own_from(sig_app.registrations.aor(), sig_app.config.endpoint_id),
         .to = "<" + resource + ">",
         .contact = contact,
         .served_user = request.served_user,
         .message_centre = request.message_centre});
    made.link(control_call);
    made.subscribe(sig_app.requests, control_call.client()->destination());
    return true;
}

} // namespace tarv_os
