#include "common/protocol/sip/endpoint/sip_inbound_subscription.h"

#include "common/protocol/sip/body/sip_kpml.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

static size_t subscriptions_of_passing_peers = 0;

static uint32_t least_interval_of(sip_event_package package) {
    using enum sip_event_package;
    constexpr uint32_t of_all_others = 540;
    static constexpr std::pair<sip_event_package, uint32_t> intervals[] = {
        {presence, 480}, {dialog, 360}, {message_summary, 420}, {reg, 300}};
    for (const auto& [listed, seconds] : intervals)
        if (listed == package)
            return seconds;
    return of_all_others;
}

uint32_t sip_subscription_min_interval(sip_event_package package) {
    return least_interval_of(package) + sip_client::load_allowance();
}

void sip_answer_with_cause(const sip_provider& provider, sip_tas& tas, uint8_t cause) {
    const unsigned code = provider.map_q931_to_sip(cause);
    if (code == 200)
        tas.xmit_response(code);
    else
        tas.xmit_reject(code, {.cause = cause});
}

// ---- Lifetime

bool sip_inbound_subscription::has_room(const sip_client& subscriber, size_t most) {
    return subscriber.registered() || subscriptions_of_passing_peers < most;
}

sip_inbound_subscription::sip_inbound_subscription(sip_client& subscriber, sip_tas& tas,
                                                   const SIPMessage& request, const config& config)
    : sip_subscription(subscriber.provider, subscriber, config.package, config.expires,
                       config.eventlist),
      client(subscriber), subscribe_(&tas), of_passing_peer_(!subscriber.registered()),
      document_version_(
          tas.in_dialog && config.package == sip_event_package::dialog ? sip_next_sequence() : 0) {
    subscriptions_of_passing_peers += of_passing_peer_;
    dialog_ = {.request_uri = config.remote_target,
               .from = request.header(sip_header::to),
               .to = request.header(sip_header::from),
               .contact = config.contact,
               .call_id = request.call_id(),
               .route_set = sip_build_route_set(request)};
    resource_ = sip_get_uri(dialog_.from);
    microsoft_peer_ = is_microsoft_peer(request);
    by_call_id_.file(subscriber.port().subscriptions_by_id, dialog_.call_id.c_str(),
                     subscriber.rank, *this);
    note("SIP: Inbound %s subscription from %s", package_name(), dialog_.request_uri.c_str());
}

sip_inbound_subscription::~sip_inbound_subscription() {
    note("SIP: Inbound %s subscription deleted", package_name());
    by_call_id_.remove();
    subscriptions_of_passing_peers -= of_passing_peer_;
    sip_call* const control_call = leave();
    // terminate() must come before release(), which may delete the endpoint and its transactions.
    if (subscribe_)
        terminate();
    release(control_call);
}

void sip_inbound_subscription::terminate(const cause_ie& why) {
    const uint8_t cause = why.value() ? why.value() : cause_normal;
    if (sip_tas* const tas = subscribe_.take()) {
        if (cause == cause_facility_not_implemented || cause == cause_service_not_implemented)
            tas->xmit_reject(489, {.cause = cause});
        else
            sip_answer_with_cause(provider_, *tas, cause);
    }
    expiry_timer_.stop();
}

// ---- SUBSCRIBE

void sip_inbound_subscription::accept() {
    if (sip_tas* const tas = subscribe_.take())
        grant(*tas);
}

void sip_inbound_subscription::refresh(sip_tas& tas) {
    expires_ = std::max(expires_, sip_subscription_min_interval(package));
    grant(tas);
}

void sip_inbound_subscription::grant(sip_tas& tas) {
    constexpr uint32_t grace_seconds = 2; // allows a refresh at the last moment
    tas.xmit_response(200, {.contact = dialog_.contact, .expires = expires_});
    expiry_timer_.start((expires_ + grace_seconds) * ticks_per_second);
}

// ---- NOTIFY

void sip_inbound_subscription::notify(const SIP_Body& body) {
    send_notify(lib_string("active;expires=%u", remaining()), body);
}

void sip_inbound_subscription::notify_terminated(const SIP_Body& body) {
    send_notify("terminated", body);
}

void sip_inbound_subscription::send_notify(const text& state, const SIP_Body& body) {
    sip_tac& tac = client.new_request();
    if (package == sip_event_package::kpml && call())
        sign_notify(tac);
    tac.xmit_notify_request(dialog_, {.event = package, .subscription_state = state, .body = body});
}

// ---- Digits

void sip_inbound_subscription::watch_digits(sip_call& dialling, const kpml_request& wanted) {
    link(dialling);
    inter_digit_time_ = wanted.inter_digit_timer;
    if (!wanted.regexes.empty())
        digit_tag_ = wanted.regexes.front().tag;
}

void sip_inbound_subscription::notify_digit(char digit) {
    SIP_Body body;
    if (digit)
        body = SIP_Body::of(sip_content_type::kpml_response,
                            kpml_response_encode(kpml_success, std::string(1, digit), digit_tag_));
    notify(body);
    if (const uint32_t ticks = inter_digit_time_ / (1000 / ticks_per_second))
        digit_timer_.start(ticks);
}

void sip_inbound_subscription::digits_have_paused() {
    constexpr uint32_t timer_expired = 423;
    notify(SIP_Body::of(sip_content_type::kpml_response,
                        kpml_response_encode(timer_expired, {}, digit_tag_)));
}

} // namespace tarv_os
