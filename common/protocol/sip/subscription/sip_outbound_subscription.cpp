#include "common/protocol/sip/subscription/sip_outbound_subscription.h"

#include "common/protocol/sip/body/sip_msrtc.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_settings.h"

namespace tarv_os {

// ---- Lifetime

sip_outbound_subscription::sip_outbound_subscription(sip_provider& provider, serial& timer_owner,
                                                     const config& config, index* filed_in)
    : sip_subscription(provider, timer_owner, config.package, config.expires, config.eventlist),
      served_user(config.served_user), message_centre(config.message_centre), index_(filed_in) {
    dialog_ = {.from = config.from, .to = config.to, .contact = config.contact};
    resource_ = sip_get_uri(dialog_.to);
    if (index_)
        by_resource_.file(index_->by_resource, resource_.c_str(), number_, *this);
    begin_dialog();
    note("SIP: Outbound %s subscription to %s", package_name(), dialog_.request_uri.c_str());
}

sip_outbound_subscription::~sip_outbound_subscription() {
    note("SIP: Outbound %s subscription deleted", package_name());
    sip_call* const control_call = leave();
    if (subscribe_)
        terminate();
    release(control_call);
}

void sip_outbound_subscription::terminate(const cause_ie&) {
    expires_ = 0;
    if (established_ && !unsubscribed_)
        subscribe();
    expiry_timer_.stop();
}

// ---- SUBSCRIBE

// For some packages, the SUBSCRIBE must list the requested data.
SIP_Body sip_outbound_subscription::body() const {
    SIP_Body list;
    if (package == sip_event_package::vnd_microsoft_provisioning_v2) {
        list.content_type = sip_content_type::vnd_microsoft_roaming_provisioning_v2;
        list.append(msrtc_provisioning_group_list());
    } else if (package == sip_event_package::vnd_microsoft_roaming_self) {
        list.content_type = sip_content_type::vnd_microsoft_roaming_self;
        list.append(msrtc_roaming_self_list());
    } else if (package == sip_event_package::presence && eventlist) {
        msrtc_adrl_categorylist_xml batch;
        batch.add_resource(resource_);
        for (const char* category : {"calendarData", "contactCard", "services", "state", "note"})
            batch.add_category(category);
        list.content_type = sip_content_type::msrtc_adrl_categorylist;
        list.append(batch.encode());
    }
    return list;
}

void sip_outbound_subscription::begin_dialog() {
    dialog_.call_id = sip_make_call_id({});
    dialog_.request_uri = sip_get_uri_with_params(dialog_.to);
    dialog_.route_set.clear();
    if (index_)
        by_call_id_.file(index_->by_call_id, dialog_.call_id.c_str(), number_, *this);
}

void sip_outbound_subscription::set_active(bool active) {
    const bool was_established = std::exchange(established_, active);
    if (active || !was_established)
        return;
    dialog_.to = sip_without_tag(dialog_.to);
    begin_dialog();
    SIP_From from{str::view(dialog_.from)};
    from.tag = std::to_string(sip_next_sequence());
    dialog_.from = from.encode();
}

void sip_outbound_subscription::subscribe(sip_transaction_user& user,
                                          const sip_destination& server) {
    user_ = &user;
    server_name_ = server.name;
    server_ = server;
    server_.name = server_name_;
    subscribe();
}

void sip_outbound_subscription::subscribe() {
    if (!user_ || !user_->transport)
        return;
    note("sip_subscription::subscribe(%s) expires=%u ...", package_name(), expires_);
    unsubscribed_ = ending();
    sip_tac& tac = sip_tac::create(*user_, user_->next_cseq(), server_);
    subscribe_ = &tac;
    tac.xmit_subscribe_request(
        dialog_, {.event = package, .eventlist = eventlist, .expires = expires_, .body = body()});
}

void sip_outbound_subscription::schedule_refresh(uint32_t granted) {
    constexpr uint32_t transaction_time = 32; // seconds that a refresh may take
    granted = std::min(granted, sip_max_interval);
    const uint32_t early = granted <= transaction_time ? granted / 5 : transaction_time;
    start_timer((granted - early) * ticks_per_second);
}

bool sip_outbound_subscription::recv_response(sip_tac& tac, SIPMessage& response) {
    if (!awaits(tac))
        return !ending() || awaits_response();
    const unsigned code = response.response_code();
    if (code < 200)
        return true;
    subscribe_ = {};

    if (!ending())
        return code < 300 ? on_success(tac, response) : on_failure(code, response);
    // The owner ended the subscription before the server had accepted it, so unsubscribe now.
    if (code < 300 && !unsubscribed_) {
        dialog_.to = response.header(sip_header::to);
        subscribe();
        return true;
    }
    note("sip_subscription::recv_response(%s) Subscription terminated", package_name());
    return false;
}

bool sip_outbound_subscription::on_success(sip_tac& tac, const SIPMessage& response) {
    set_active(true);
    refused_intervals_ = 0;
    if (call())
        join_call(tac, response);

    expires_ = std::min(SIP_Expires(response).value_or(expires_), sip_max_interval);
    if (ending()) {
        note("sip_subscription::recv_response(%s) Subscription terminated", package_name());
        return false;
    }
    note("sip_subscription::recv_response(%s) Subscription to be refreshed in %u seconds",
         package_name(), expires_);
    schedule_refresh(expires_);
    microsoft_peer_ = is_microsoft_peer(response);
    dialog_.to = response.header(sip_header::to);
    return true;
}

bool sip_outbound_subscription::on_failure(unsigned code, const SIPMessage& response) {
    constexpr uint32_t least_minimum = 10, lost_dialog_delay = 10, trouble_delay = 60;
    constexpr unsigned most_intervals = 5; // some servers accept no interval

    const uint32_t minimum = std::min(SIP_Min_Expires(response).value, sip_max_interval);
    if (code == 423 && minimum > least_minimum && refused_intervals_ < most_intervals) {
        ++refused_intervals_;
        expires_ = minimum;
        subscribe();
        return true;
    }

    const SIP_Retry_After retry(response);
    // Retry a subscription that isn't linked to a call any more, such as one for a mailbox. No
    // other object would retry it.
    const bool in_trouble = established_ && !call() && (code == 408 || code / 100 == 5);
    if (code != 423 && (retry.present || code == 481 || in_trouble)) {
        dialog_.to = sip_without_tag(dialog_.to);
        const uint32_t usual = in_trouble ? trouble_delay : lost_dialog_delay;
        const uint32_t delay = std::clamp(retry.value_or(usual), 1u, sip_max_interval);
        start_timer(delay * ticks_per_second);
        return true;
    }

    note("sip_subscription::recv_response(%s) Subscription rejected with %u", package_name(), code);
    set_active(false);
    uint32_t cause = SIP_Reason(response).get_q850_cause();
    if (!cause && code == 489)
        cause = cause_facility_rejected;
    sip_call* const refused = call();
    unlink();
    release(refused, cause ? cause_ie::of(static_cast<uint8_t>(cause)) : cause_ie());
    return false;
}

bool sip_outbound_subscription::recv_timeout(sip_transaction& transaction) {
    constexpr uint32_t retry_seconds = 60;
    if (&transaction != subscribe_.get())
        return true;
    subscribe_ = {};
    if (ending())
        return false;
    note("sip_subscription::recv_timeout(%s) Subscription timeout. Retry in %u seconds ...",
         package_name(), retry_seconds);
    set_active(false);
    start_timer(retry_seconds * ticks_per_second);
    return true;
}

} // namespace tarv_os
