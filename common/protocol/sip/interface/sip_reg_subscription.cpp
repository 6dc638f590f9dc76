#include "common/protocol/sip/interface/sip_reg_subscription.h"

#include "common/protocol/sip/body/sip_reginfo.h"
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

bool sip_reg_subscription::has_dialog(std::string_view call_id, std::string_view local_tag) const {
    return subscription_ && subscription_->active() && subscription_->dialog().call_id == call_id &&
           subscription_->local_tag() == local_tag;
}

void sip_reg_subscription::begin() {
    reg_.note("sip_reg::subscribe_for_reg(%s.%u) ...", reg_.name(), reg_.level());
    if (subscription_ && subscription_->active())
        return;
    if (!subscription_)
        subscription_ = std::make_unique<sip_outbound_subscription>(
            reg_.provider, reg_,
            sip_outbound_subscription::config{.package = sip_event_package::reg,
                                              .from = reg_.new_from(),
                                              .to = lib_string("<%s>", reg_.identity.aor),
                                              .contact = reg_.identity.contact});
    subscription_->subscribe(reg_, reg_.destination());
}

void sip_reg_subscription::end() {
    if (subscription_)
        std::exchange(subscription_, nullptr)->terminate();
}

void sip_reg_subscription::on_timer() {
    if (!subscription_)
        return;
    if (reg_.registered())
        subscription_->subscribe(reg_, reg_.destination());
    else
        subscription_->set_active(false); // the next registration subscribes again
}

void sip_reg_subscription::recv_response(sip_tac& subscribe, SIPMessage& response) {
    reg_.note("sip_reg::recv_subscribe_response(%s.%u) ...", reg_.name(), reg_.level());
    if (!subscription_ ||
        reg_.login.repeat_once(subscribe, response, reg_.server_uri(), reg_.identity.aor))
        return;
    if (!subscription_->recv_response(subscribe, response))
        subscription_.reset();
}

void sip_reg_subscription::recv_timeout(sip_transaction& subscribe) {
    if (subscription_ && !subscription_->recv_timeout(subscribe))
        subscription_.reset();
}

// ---- NOTIFY

bool sip_reg_subscription::ended_by(const SIPMessage& notify) const {
    const char* const body = notify.get_body_part(sip_content_type::reginfo);
    reginfo info;
    return body && info.decode(body) && info.state == reginfo_state::terminated;
}

void sip_reg_subscription::recv_notify(const SIPMessage& notify) {
    constexpr uint32_t margin = 2; // in seconds
    // Any sender could name our address of record, but only the server knows the dialog.
    if (!has_dialog(notify.call_id(), sip_get_tag(notify.header(sip_header::to))))
        return;
    if (ended_by(notify)) {
        subscription_->set_active(false);
        reg_.ended_by_server();
    }
    if (!subscription_)
        return;

    const char* package = sip_event_package_name(sip_event_package::reg);
    const SIP_Subscription_State state(notify);
    if (state.is_terminated()) {
        reg_.note("sip_reg::recv_notify(%s) Must re-subscribe now", package);
        subscription_->set_active(false);
        return subscription_->start_timer(margin * ticks_per_second);
    }
    const uint32_t expires =
        std::min(state.get_expires().value_or(SIP_Expires(notify).value), sip_max_interval);
    if (expires <= 2 * margin)
        return;
    reg_.note("sip_reg::recv_notify(%s) Subscription to be refreshed in %u seconds", package,
              expires - margin);
    subscription_->start_timer((expires - margin) * ticks_per_second);
}

} // namespace tarv_os
