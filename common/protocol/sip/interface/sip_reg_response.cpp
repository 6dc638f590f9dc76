// Handles responses to REGISTER, and schedules the next one.
#include "common/lib/codec/base64.h"
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_tas.h"
#include "common/protocol/sip/transport/tsip_connections.h"

#include <algorithm>

namespace tarv_os {

void sip_reg::recv_response(sip_tac& tac, SIPMessage& response) {
    if (tac.method() == sip_method::subscribe)
        subscription_.recv_response(tac, response);
    else if (&tac == pending_)
        recv_register_response(tac, response);
    else if (idle())
        report_down(sip_down_reason::unspecified);
}

void sip_reg::recv_register_response(sip_tac& tac, SIPMessage& response) {
    const unsigned code = response.response_code();
    note("sip_reg::recv_register_response(%s.%u) result=%u ...", name(), level(), code);
    if (sip_is_challenge(code) && login.repeat_register(tac, response, server_uri()))
        return;
    pending_ = {};

    if (probing_) {
        report_down(sip_down_reason::unregistered);
        begin();
    } else if (state_ == state_id::unregistering) {
        change_state(state_id::idle);
        report_down(sip_down_reason::unregistered);
    } else if (state_ != state_id::registering) {
        report_down(sip_down_reason::terminated);
    } else if (code < 300 && response.has_header(sip_header::contact)) {
        on_accepted(tac, response);
    } else {
        on_refused(response);
    }
}

// ---- Success

static text diversion_text_of(const SIPMessage& ok) {
    constexpr size_t most_lines = 2; // the others are ignored
    text found;
    for (size_t line = 0; line < most_lines; ++line)
        for (const std::string& part : SIP_Call_Info(ok, line).parts)
            if (part.starts_with("diversion-message=") || part.starts_with("absence-reason="))
                found = part;
    return found;
}

// Refreshes a registration early enough for a complete transaction before it expires.
static uint32_t refresh_interval_for(uint32_t granted, uint32_t expires_header) {
    constexpr uint32_t transaction_seconds = 32;
    const uint32_t interval =
        granted - (granted > transaction_seconds ? transaction_seconds : granted / 5);
    return expires_header && expires_header < interval ? expires_header * 80 / 100 : interval;
}

// Returns the seconds that the server has granted to our Contact; 0 if the response doesn't say.
uint32_t sip_reg::read_contacts(const SIPMessage& ok, const sip_socket_addr& seen_as) {
    constexpr size_t longest_uri = 255, longest_vendor_data = 128;
    const std::string own = str::to_lower(str::copy(identity_.contact, longest_uri));
    for (const SIP_Contact& binding : SIP_Contact::all(ok)) {
        if (binding.has_param("pub-gruu") || binding.has_param("gruu"))
            identity_.gruu = binding.get_param(binding.has_param("pub-gruu") ? "pub-gruu" : "gruu");
        if (binding.has_param("tarv-param"))
            last_up_.data =
                octets(base64_decode(binding.get_param("tarv-param"), longest_vendor_data));

        const sip_target_uri received = sip_parse_target_uri(binding.get_param("received"));
        if (str::contains(str::to_lower(str::copy(binding.address, longest_uri)), own) ||
            (seen_as.port && sip_socket_addr{received.addr, received.port} == seen_as))
            return binding.get_expires(0);
    }
    return 0;
}

void sip_reg::on_accepted(const sip_tac& tac, const SIPMessage& ok) {
    constexpr uint32_t shortest_interval = 10;
    if (server_.addr().addr == sip_multicast_addr)
        server_.found_at(tac.source_addr());
    if (connection_ != tac.connection())
        // Close the old connection: it is no longer used, but would be reopened whenever it is
        // lost.
        close_connection();
    connection_ = tac.connection();
    const SIP_Via via(ok);
    // Behind a router, the server sees another address than ours, and sometimes another port,
    // unless we use those that STUN has found. A server in this device may see a loopback address.
    const bool has_other_address = !ip_addr_is_any(via.received) &&
                                   !ip_addr_is_loopback(via.received) &&
                                   via.received != identity_.local.addr;
    nat_detected_ = (config_.behind_nat && transport->nat.mapped().port) || has_other_address ||
                    (via.rport && via.rport != identity_.local.port);
    const bool same_vendor = str::contains(ok.header(sip_header::server), "tarvelonics");

    const packet confirmed_aliases = SIP_Private_Alias::get_alias_list(ok);
    last_up_ = {.addr = server_.addr().addr,
                .alias = confirmed_aliases ? confirmed_aliases : sip_aliases_of_user(config_.user),
                .name = ucs2_text::from_utf8(identity_.domain),
                .own_peer = same_vendor,
                .v6 = same_vendor,
                .diversion = diversion_text_of(ok),
                .hot_desk = str::contains(ok.header(sip_header::p_login), "mihotdesk")};
    const uint32_t expires = SIP_Expires(ok).value;
    uint32_t granted = read_contacts(ok, {via.received, via.rport});
    if (!granted)
        granted = expires ? expires : config_.ttl;

    change_state(state_id::registered);
    if (keeps_connection())
        transport->connections().make_permanent(connection_);
    send_bound(last_up_);
    if (SIP_Allow_Events(ok).get_mask().has(sip_event_package::reg))
        subscription_.begin();

    uint32_t interval = provider.settings.register_interval;
    if (!interval)
        interval = refresh_interval_for(std::min(granted, sip_max_interval), expires);
    interval = std::clamp(interval, shortest_interval, sip_max_interval);
    note("sip_reg::recv_register_response(%s.%u) Refresh in %u seconds ...", name(), level(),
         interval);
    start_timer(interval);
    failures_ = last_failure_ = 0;
}

// ---- Failure

static std::string_view refusal_text_of(const SIPMessage& response) {
    for (const sip_header row : {sip_header::ms_diagnostics, sip_header::warning})
        if (!response.header(row).empty())
            return response.header(row);
    return "Rejected";
}

void sip_reg::on_refused(const SIPMessage& response) {
    constexpr uint32_t retry_step = 10, longest_retry = 60;
    const unsigned code = response.response_code();
    const uint32_t retry_after = std::min(SIP_Retry_After(response).value, sip_max_interval);

    if (code < 300) { // a response without Contact confirms nothing
        fail(state_id::rejected);
        report_down(sip_down_reason::rejected, "Rejected");
    } else if (code == 301 || code == 302) {
        on_redirected(response);
    } else if (sip_is_challenge(code)) {
        on_unauthorized(code);
    } else if (code == 423) {
        if (const uint32_t least = SIP_Min_Expires(response).value)
            config_.ttl = std::min(least, sip_max_interval);
    } else if (code != 500 || !retry_after) {
        fail(state_id::rejected);
        report_down(sip_down_reason::rejected, refusal_text_of(response), code);
        if (code == 400 || code == 403)
            login.forget();
    }

    last_failure_ = code;
    failures_ = std::min(failures_ + 1, longest_retry / retry_step);
    start_timer(retry_after > retry_step ? retry_after : failures_ * retry_step);
}

void sip_reg::on_redirected(const SIPMessage& response) {
    fail(server_.redirect(response) ? state_id::redirected : state_id::rejected);
    report_down(sip_down_reason::rejected, state_name(), response.response_code());
}

void sip_reg::on_unauthorized(unsigned code) {
    const char* which = login.account().password.empty() ? "No" : "Wrong";
    debug::printf("SIP: %s password for authorized registration of %s", which, identity_.aor);
    login.forget();
    fail(state_id::rejected);
    report_down(sip_down_reason::unauthorized, lib_string("%s password for authorization", which),
                code);
}

void sip_reg::recv_notify(sip_tas& tas, SIPMessage& notify) {
    note("sip_reg::recv_notify(%s.%u) ...", name(), level());
    const sip_event_package package = SIP_Event(notify).package;
    if (package == sip_event_package::reg)
        subscription_.recv_notify(notify);
    const bool known =
        package == sip_event_package::reg || package == sip_event_package::registration_notify;
    tas.xmit_response(known ? 200 : 489);
}

void sip_reg::ended_by_server() {
    constexpr uint32_t retry_seconds = 5;
    fail(state_id::rejected);
    report_down(sip_down_reason::terminated, "Registration terminated by server");
    start_timer(retry_seconds);
    failures_ = last_failure_ = 0;
}

// ---- No answer

void sip_reg::recv_timeout(sip_transaction& transaction, SIPMessage&, bool proceeding) {
    note("sip_reg::recv_timeout(%s.%u) transport_error=%u ...", name(), level(),
         transaction.error_code());
    if (transaction.method() == sip_method::subscribe)
        subscription_.recv_timeout(transaction);
    if (transaction.method() != sip_method::register_)
        return;
    if (&transaction != pending_) {
        if (idle())
            report_down(sip_down_reason::unspecified);
        return;
    }
    pending_ = {};
    const bool was_probing = std::exchange(probing_, false);
    if (was_probing || state_ == state_id::registering)
        return on_silence(transaction.error_code(), proceeding);
    if (state_ == state_id::unregistering)
        change_state(state_id::idle);
    report_down(sip_down_reason::unspecified);
}

void sip_reg::on_silence(unsigned transport_error, bool proceeding) {
    constexpr unsigned quick_retries = 3;
    constexpr uint32_t retry_step = 5;
    fail(state_id::timeout);
    timeouts_ = std::min(timeouts_ + 1, sip_max_interval);
    subscription_.forget();
    if (proceeding && timeouts_ <= quick_retries)
        return start_timer(1);

    if (transport_error == sip_certificate_mismatch)
        report_down(sip_down_reason::certificate_mismatch, "Remote server certificate mismatch");
    else
        report_down(sip_down_reason::timeout, "Timeout");
    start_timer(std::min(timeouts_ * retry_step, config_.ttl));
}

} // namespace tarv_os
