// A registration subscribes to its own state, so that the server can end it (RFC 3680).
#include "common/protocol/sip/body/sip_reginfo.h"
#include "common/protocol/sip/body/sip_xml_body.h"
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/subscription/sip_outbound_subscription.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_tas.h"

namespace tarv_os {

bool sip_reg::has_subscription(std::string_view call_id, std::string_view local_tag) const {
    return subscription_ && subscription_->active() && subscription_->dialog.call_id == call_id &&
           subscription_->local_tag == local_tag;
}

void sip_reg::subscribe_for_reg() {
    note("sip_reg::subscribe_for_reg(%s.%u) ...", name(), level());
    if (subscription_ && subscription_->active())
        return;
    if (!subscription_)
        subscription_ = std::make_unique<sip_outbound_subscription>(
            provider_, *this,
            sip_outbound_subscription::config{.package = sip_event_package::reg,
                                              .from = from_with_new_tag(),
                                              .to = lib_string("<%s>", aor_),
                                              .contact = contact_});
    subscription_->subscribe(*this, destination());
}

void sip_reg::on_subscription_timer() {
    if (!subscription_)
        return;
    if (registered())
        subscription_->subscribe(*this, destination());
    else
        subscription_->set_active(false); // the next registration opens it again
}

void sip_reg::recv_subscribe_response(sip_tac& tac, SIPMessage& response) {
    note("sip_reg::recv_subscribe_response(%s.%u) ...", name(), level());
    if (!subscription_)
        return;
    if (sip_is_challenge(response.response_code()) &&
        sip_can_authorize(tac, config_.account, aor_)) {
        calc_auth_data(provider_, response, server_uri(), config_.account, auth_);
        if (tac.restart(auth_, sip_next_sequence()))
            return;
    }
    if (!subscription_->recv_response(tac, response))
        subscription_.reset();
}

void sip_reg::recv_notify(sip_tas& tas, SIPMessage& notify) {
    note("sip_reg::recv_notify(%s.%u) ...", name(), level());
    const sip_event_package package = SIP_Event(notify).package;
    if (package == sip_event_package::reg)
        recv_reg_event(notify);
    const bool known =
        package == sip_event_package::reg || package == sip_event_package::registration_notify;
    tas.xmit_response(known ? 200 : 489);
}

void sip_reg::recv_reg_event(const SIPMessage& notify) {
    constexpr uint32_t margin = 2; // seconds
    // Only the server knows the dialog; anybody can name the address of record.
    if (!has_subscription(notify.call_id(), sip_get_tag(notify.header(sip_header::to))))
        return;
    if (const char* body = notify.get_body_part(sip_content_type::reginfo))
        process_reginfo(body);
    if (!subscription_)
        return;

    const char* package = sip_event_package_name(sip_event_package::reg);
    const SIP_Subscription_State subscription_state(notify);
    if (subscription_state.is_terminated()) {
        note("sip_reg::recv_notify(%s) Must re-subscribe now", package);
        subscription_->set_active(false);
        return subscription_->start_timer(margin * ticks_per_second);
    }
    const uint32_t expires = std::min(
        subscription_state.get_expires().value_or(SIP_Expires(notify).value), sip_max_interval);
    if (expires <= 2 * margin)
        return;
    note("sip_reg::recv_notify(%s) Subscription to be refreshed in %u seconds", package,
         expires - margin);
    subscription_->start_timer((expires - margin) * ticks_per_second);
}

void sip_reg::process_reginfo(str::view body) {
    constexpr uint32_t retry_seconds = 5;
    reginfo info;
    if (!info.decode(body.substr(0, sip_max_state_document)) ||
        info.state != reginfo_state::terminated)
        return;
    subscription_->set_active(false);
    fail(state_id::rejected);
    report_down(sip_down_reason::terminated, "Registration terminated by server");
    start_timer(retry_seconds);
    failures_ = last_failure_ = 0;
}

} // namespace tarv_os
