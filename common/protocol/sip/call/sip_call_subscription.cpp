// Connects subscriptions with their control calls.
#include "common/protocol/sip/call/sip_control_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/endpoint/sip_inbound_subscription.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/subscription/sip_outbound_subscription.h"

namespace tarv_os {

sip_inbound_subscription* sip_call::inbound_subscription() const {
    return subscription_ ? subscription_->inbound() : nullptr;
}

void sip_subscription::link(sip_call& to) {
    unlink();
    if (to.subscription_)
        to.subscription_->unlink();
    call_ = &to;
    to.subscription_ = this;
}

void sip_subscription::unlink() {
    if (call_)
        std::exchange(call_, nullptr)->subscription_ = nullptr;
}

void sip_subscription::release(sip_call* control_call, const cause_ie& cause) {
    if (control_call && control_call->client())
        control_call->client()->calls.unbind(*control_call, {.cause = cause});
}

void sip_outbound_subscription::join_call(const sip_tac& tac, const SIPMessage& ok) {
    const std::string shown = SIP_URI(ok.header(sip_header::to)).get_display_name();
    connect_control_call(*call(),
                         shown.empty() ? event() : fty_event_name_identification{.name = shown});
    call()->route.follow(ok, tac);
    // Only the response that sets up the dialog has its routes (RFC 3261, section 12.2.1.2).
    if (sip_get_tag(dialog_.to).empty())
        dialog_.route_set = call()->dialog.release_routes();
    dialog_.request_uri = call()->dialog.target();
}

void sip_inbound_subscription::sign_notify(sip_tac& notify) const {
    if (call()->auth)
        notify.set_auth_data(call()->auth, sip_method::notify);
}

} // namespace tarv_os
