#include "common/protocol/sip/service/sip_subscription.h"

#include "common/protocol/sip/body/sip_kpml.h"
#include "common/protocol/sip/body/sip_msrtc.h"
#include "common/protocol/sip/call/sip_control_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

static constexpr size_t subscription_tag_limit = 63;
static size_t subscriptions_of_passing_peers = 0;

// Far above the contexts that the owners have for their own timers.
static context_t next_subscription_number() {
    static context_t last = 0x10000;
    return last += 2;
}

static bool is_microsoft_peer(const SIPMessage& message) {
    const SIP_User_Agent agent(message);
    return agent.contains("RTCC") || agent.contains("UCCAPI") || agent.contains("Lync");
}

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

void sip_answer_with_cause(const sip& provider, sip_tas& tas, uint8_t cause) {
    const unsigned code = provider.map_q931_to_sip(cause);
    if (code == 200)
        tas.xmit_response(code);
    else
        tas.xmit_reject(code, {.cause = cause});
}

// ---- Life

sip_subscription::sip_subscription(sip& provider, serial& owner, sip_client* subscriber,
                                   sip_event_package package, uint32_t expires)
    : sip_debug(provider.debug_trace), package(package), outbound(!subscriber), client(subscriber),
      provider_(provider), owner_(owner), number_(next_subscription_number()),
      expires_(std::min(expires, sip_max_interval)), digit_timer_(owner, number_ + 1),
      expiry_timer_(owner, number_) {
    provider.subscriptions.add(number_, *this);
}

sip_subscription::sip_subscription(sip_client& subscriber, sip_tas& tas, const SIPMessage& request,
                                   const inbound_config& config)
    : sip_subscription(subscriber.provider, subscriber, &subscriber, config.package,
                       config.expires) {
    subscribe_in_ = &tas;
    of_passing_peer_ = !subscriber.registered();
    subscriptions_of_passing_peers += of_passing_peer_;
    dialog = {.request_uri = config.remote_target,
              .from = request.header(sip_header::to),
              .to = request.header(sip_header::from),
              .contact = config.contact,
              .call_id = request.call_id()};
    local_tag = sip_get_tag(dialog.from, subscription_tag_limit);
    resource = sip_get_uri(dialog.from);
    microsoft_peer = is_microsoft_peer(request);
    by_id_.file(subscriber.port().subscriptions_by_id, dialog.call_id.c_str(), subscriber.rank,
                *this);
    note("SIP: Inbound %s subscription from %s", package_name(), dialog.request_uri.c_str());
}

sip_subscription::sip_subscription(sip& provider, serial& timer_owner,
                                   const outbound_config& config)
    : sip_subscription(provider, timer_owner, nullptr, config.package, config.expires) {
    dialog = {.from = config.from, .to = config.to, .contact = config.contact};
    local_tag = sip_get_tag(dialog.from, subscription_tag_limit);
    resource = sip_get_uri(dialog.to);
    by_resource_.file(provider.subscriptions.outbound_by_resource, resource.c_str(), number_,
                      *this);
    begin_dialog();
    note("SIP: Outbound %s subscription to %s", package_name(), dialog.request_uri.c_str());
}

sip_subscription::~sip_subscription() {
    note("SIP: %s %s subscription deleted", direction(), package_name());
    remove();
    by_id_.remove();
    by_resource_.remove();
    provider_.subscriptions.remove(number_);
    subscriptions_of_passing_peers -= of_passing_peer_;

    sip_call* const released = control_call();
    unlink();
    expiry_timer_.stop();
    // Before the release, with which a passing peer's endpoint and its transactions go.
    if (subscribe_in_ || subscribe_out_)
        terminate();
    if (released && released->client())
        released->client()->unbind_call(*released);
}

void sip_subscription::terminate(const cause_ie& why) {
    const uint8_t cause = why.value() ? why.value() : cause_normal;

    if (outbound) {
        expires_ = 0;
        if (established_ && !unsubscribed_)
            subscribe();
    } else if (sip_tas* const tas = subscribe_in_.take()) {
        if (cause == cause_facility_not_implemented || cause == cause_service_not_implemented)
            tas->xmit_reject(489, {.cause = cause});
        else
            sip_answer_with_cause(provider_, *tas, cause);
    }
    expiry_timer_.stop();
}

void sip_subscription::link(sip_call& to) {
    unlink();
    if (to.subscription)
        to.subscription->unlink();
    call = &to;
    to.subscription = this;
}

void sip_subscription::unlink() {
    if (call)
        std::exchange(call, nullptr)->subscription = nullptr;
}

sip_subscription* sip_subscription::of_timer(const sip& provider, const serial& owner,
                                             context_t timer) {
    sip_subscription* const found = provider.subscriptions.find(timer - timer % 2);
    return found && found->belongs_to(owner) ? found : nullptr;
}

uint32_t sip_subscription::remaining() {
    return expiry_timer_.remaining();
}

void sip_subscription::describe(const void* object, packet& into) {
    auto& it = *static_cast<sip_subscription*>(const_cast<void*>(object));
    into.put_tail(lib_string("%s '%s' timer=%i/%i", it.direction(), it.package_name(),
                             it.remaining(), it.timer_interval()));
}

// ---- Inbound

bool sip_subscription::has_room(const sip_client& subscriber) {
    return subscriber.registered() || subscriptions_of_passing_peers < max_of_passing_peers;
}

void sip_subscription::accept() {
    if (sip_tas* const tas = subscribe_in_.take())
        grant(*tas);
}

void sip_subscription::refresh(sip_tas& tas) {
    expires_ = std::max(expires_, sip_subscription_min_interval(package));
    grant(tas);
}

void sip_subscription::grant(sip_tas& tas) {
    constexpr uint32_t grace_seconds = 2; // for a refresh at the last moment
    tas.xmit_response(200, {.contact = dialog.contact, .expires = expires_});
    expiry_timer_.start((expires_ + grace_seconds) * ticks_per_second);
}

void sip_subscription::notify(const SIP_Body& body) {
    send_notify(lib_string("active;expires=%u", remaining()), body);
}

void sip_subscription::notify_terminated(const SIP_Body& body) {
    send_notify("terminated", body);
}

void sip_subscription::send_notify(const text& state, const SIP_Body& body) {
    sip_tac& tac = client->new_request();
    if (package == sip_event_package::kpml && call && call->auth)
        tac.set_auth_data(call->auth, sip_method::notify);
    tac.xmit_notify_request(dialog, {.event = package, .subscription_state = state, .body = body});
}

void sip_subscription::watch_digits(sip_call& dialling, const kpml_request& wanted) {
    link(dialling);
    inter_digit_time_ = wanted.inter_digit_timer;
    if (!wanted.regexes.empty())
        digit_tag_ = wanted.regexes.front().tag;
}

void sip_subscription::notify_digit(char digit) {
    SIP_Body body;
    if (digit)
        body = SIP_Body::of(sip_content_type::kpml_response,
                            kpml_response_encode(kpml_success, std::string(1, digit), digit_tag_));
    notify(body);
    if (const uint32_t ticks = inter_digit_time_ / (1000 / ticks_per_second))
        digit_timer_.start(ticks);
}

void sip_subscription::digits_have_paused() {
    constexpr uint32_t timer_expired = 423;
    notify(SIP_Body::of(sip_content_type::kpml_response,
                        kpml_response_encode(timer_expired, {}, digit_tag_)));
}

// ---- Outbound

// Some packages want a list of what is asked for.
static SIP_Body subscribe_body(const sip_subscription& subscription) {
    SIP_Body body;
    if (subscription.package == sip_event_package::vnd_microsoft_provisioning_v2) {
        body.content_type = sip_content_type::vnd_microsoft_roaming_provisioning_v2;
        body.append(msrtc_provisioning_group_list());
    } else if (subscription.package == sip_event_package::vnd_microsoft_roaming_self) {
        body.content_type = sip_content_type::vnd_microsoft_roaming_self;
        body.append(msrtc_roaming_self_list());
    } else if (subscription.package == sip_event_package::presence && subscription.eventlist) {
        msrtc_adrl_categorylist_xml batch;
        batch.add_resource(subscription.resource);
        for (const char* category : {"calendarData", "contactCard", "services", "state", "note"})
            batch.add_category(category);
        body.content_type = sip_content_type::msrtc_adrl_categorylist;
        body.append(batch.encode());
    }
    return body;
}

void sip_subscription::begin_dialog() {
    dialog.call_id = sip_make_call_id({});
    dialog.request_uri = sip_get_uri_with_params(dialog.to);
    dialog.route_set.clear();
    by_id_.file(provider_.subscriptions.outbound_by_call_id, dialog.call_id.c_str(), number_,
                *this);
}

void sip_subscription::forget_remote_tag() {
    const std::string_view to = dialog.to;
    const auto parts = sip_split_name_addr(to);
    const size_t parameters = parts ? to.size() - parts->parameters.size() : 0;
    dialog.to = to.substr(0, to.find(";tag=", parameters));
}

void sip_subscription::set_active(bool active) {
    const bool was_established = std::exchange(established_, active);
    if (active || !was_established)
        return;
    forget_remote_tag();
    begin_dialog();
    SIP_From from{str::view(dialog.from)};
    from.tag = local_tag = std::to_string(sip_next_sequence());
    dialog.from = from.encode();
}

void sip_subscription::subscribe(sip_transaction_user& user, const sip_destination& server) {
    user_ = &user;
    server_name_ = server.name;
    server_ = server;
    server_.name = server_name_;
    subscribe();
}

void sip_subscription::subscribe() {
    if (!user_ || !user_->transport)
        return;
    note("sip_subscription::subscribe(%s) expires=%u ...", package_name(), expires_);
    unsubscribed_ = ending();
    sip_tac& tac = sip_tac::create(*user_, sip_next_sequence(), server_);
    subscribe_out_ = &tac;
    tac.xmit_subscribe_request(dialog, {.event = package,
                                        .eventlist = eventlist,
                                        .expires = expires_,
                                        .body = subscribe_body(*this)});
}

void sip_subscription::schedule_refresh(uint32_t granted) {
    constexpr uint32_t transaction_time = 32; // a refresh may take that long
    granted = std::min(granted, sip_max_interval);
    const uint32_t early = granted <= transaction_time ? granted / 5 : transaction_time;
    start_timer((granted - early) * ticks_per_second);
}

bool sip_subscription::recv_response(sip_tac& tac, SIPMessage& response) {
    if (!awaits(tac))
        return !ending() || awaits_response();
    const unsigned code = response.response_code();
    if (code < 200)
        return true;
    subscribe_out_ = {};

    if (!ending())
        return code < 300 ? on_success(tac, response) : on_failure(code, response);
    if (code < 300 && !unsubscribed_) { // it was given up before the server had accepted it
        dialog.to = response.header(sip_header::to);
        subscribe();
        return true;
    }
    note("sip_subscription::recv_response(%s) Subscription terminated", package_name());
    return false;
}

bool sip_subscription::on_success(sip_tac& tac, const SIPMessage& response) {
    set_active(true);
    if (call) {
        const std::string shown = SIP_URI(response.header(sip_header::to)).get_display_name();
        connect_control_call(*call, shown.empty() ? event()
                                                  : fty_event_name_identification{.name = shown});
        call->process_routing(response, tac);
        // Only the response that sets the dialog up has its routes (RFC 3261, section 12.2.1.2).
        if (sip_get_tag(dialog.to).empty())
            dialog.route_set = call->dialog.give_routes();
        dialog.request_uri = call->dialog.target();
    }

    expires_ = std::min(SIP_Expires(response).value_or(expires_), sip_max_interval);
    if (ending()) {
        note("sip_subscription::recv_response(%s) Subscription terminated", package_name());
        return false;
    }
    note("sip_subscription::recv_response(%s) Subscription to be refreshed in %u seconds",
         package_name(), expires_);
    schedule_refresh(expires_);
    microsoft_peer = is_microsoft_peer(response);
    dialog.to = response.header(sip_header::to);
    return true;
}

bool sip_subscription::on_failure(unsigned code, const SIPMessage& response) {
    constexpr uint32_t least_minimum = 10, lost_dialog_delay = 10;

    const uint32_t minimum = std::min(SIP_Min_Expires(response).value, sip_max_interval);
    if (code == 423 && minimum > least_minimum && minimum > expires_) {
        expires_ = minimum;
        subscribe();
        return true;
    }

    const SIP_Retry_After retry(response);
    if (code != 423 && (retry.present || code == 481)) {
        forget_remote_tag();
        const uint32_t delay = std::clamp(retry.value_or(lost_dialog_delay), 1u, sip_max_interval);
        start_timer(delay * ticks_per_second);
        return true;
    }

    note("sip_subscription::recv_response(%s) Subscription rejected with %u", package_name(), code);
    set_active(false);
    if (sip_call* const refused = call; refused && refused->client()) {
        uint32_t cause = SIP_Reason(response).get_q850_cause();
        if (!cause && code == 489)
            cause = cause_facility_rejected;
        unlink();
        refused->client()->unbind_call(
            *refused, {.cause = cause ? cause_ie::of(static_cast<uint8_t>(cause)) : cause_ie()});
    }
    return false;
}

bool sip_subscription::recv_timeout(sip_transaction& transaction) {
    constexpr uint32_t retry_seconds = 60;
    if (&transaction != subscribe_out_.get())
        return true;
    subscribe_out_ = {};
    if (ending())
        return false;
    note("sip_subscription::recv_timeout(%s) Subscription timeout. Retry in %u seconds ...",
         package_name(), retry_seconds);
    set_active(false);
    start_timer(retry_seconds * ticks_per_second);
    return true;
}

} // namespace tarv_os
