#include "common/relay/service/enum_routing.h"

#include "common/lib/str.h"
#include "common/protocol/inet/dns_record.h"
#include "common/relay/call/call_setup.h"
#include "common/relay/call/relay_call_flow.h"
#include "common/relay/service/enum_record.h"

namespace tarv_os {

constexpr size_t max_enum_digits = 30;

static bool ask_for_number(relay_entity& call) {
    relay_context& relay = call.relay;
    const std::string_view digits = std::string_view(call.attempt.enum_number).substr(1);
    if (!relay.dns || digits.empty() || digits.size() > max_enum_digits)
        return false;
    std::string domain;
    for (const char digit : digits | std::views::reverse)
        domain += {digit, '.'};
    domain += call.attempt.enum_suffix;
    relay.records.log_enum(call, domain);
    call.attempt.more_digits = false;

    dns_event_query question;
    question.name = domain;
    question.qtype = dns_type::naptr;
    question.context = relay.calls.begin_lookup(call);
    relay.self.send(*relay.dns, std::move(question));
    return true;
}

static void try_next_route(relay_entity& call) {
    if (call.progress.is(relay_call_state::clearing))
        return release_if_idle(call);
    reset_for_retry(call);
    if (route_call(call))
        return await_digits(call);
    call.relay.trace("enum: rerouting failed");
    call.incoming.play(tone::busy);
    call.incoming.send(sig_event_disc{.cause = call.routing.cause()});
}

static void ask_again(relay_entity& call) {
    if (!ask_for_number(call))
        try_next_route(call);
}

bool start_enum(relay_entity& call) {
    call.attempt.enum_number = lib_string("+%s", call.outgoing.remote.digits());
    const bool awaits_digits =
        !call.outgoing.remote.digit_count() && !call.routing.number_is_complete();
    if (awaits_digits || ask_for_number(call))
        return true;
    call.routing.fail(routing_cause(cause_no_route_to_destination));
    return false;
}

void enum_more_digits(relay_entity& call, std::string_view digits) {
    std::string& number = call.attempt.enum_number;
    number.append(digits).resize(std::min(number.size(), 1 + max_enum_digits));
    if (call.attempt.lookup)
        call.attempt.more_digits |= !digits.empty();
    else
        ask_again(call);
}

// ---- The answers

// Returns null if no call waits for this answer any more.
static relay_entity* call_of_lookup(relay_context& relay, context_t lookup) {
    relay_entity* const call = relay.calls.end_lookup(lookup);
    if (!call || (call->incoming.has_call() && call->attempt.held_setup))
        return call;
    release_if_idle(*call);
    return nullptr;
}

static void send_setup_to_target(relay_entity& call) {
    const relay_connector& leg = call.outgoing;
    sig_event_setup& setup = *call.attempt.held_setup;
    setup.addr = leg.peer_addr;
    setup.port = leg.peer_port;
    setup.cdpn = leg.remote;
    setup.dest_email = leg.remote ? ucs2_text() : leg.reg_name;
    if (setup.cgpn)
        setup.source_email = {};
    call.attempt.enum_suffix = {};
    send_held_setup(call);
}

static void call_sip_target(relay_entity& call, const enum_target& target) {
    const std::string user = target.number + target.user;
    std::string uri = "sip:" + user + (user.empty() ? "" : "@");
    uri += target.host.empty() ? lib_string("%#a", target.addr) : target.host;
    if (target.port)
        uri += lib_string(":%u", target.port);
    call.outgoing.reg_name = ucs2_text::from_utf8(uri);
    call.outgoing.remote = {};
    call.outgoing.peer_addr = {};
    send_setup_to_target(call);
}

static void call_h323_target(relay_entity& call, const enum_target& target) {
    relay_context& relay = call.relay;
    relay_connector& leg = call.outgoing;
    const bool names_nobody = target.user.empty() && target.number.empty();
    const bool is_unreachable = target.host.empty() ? ip_addr_is_any(target.addr) : !relay.dns;
    if (names_nobody || is_unreachable)
        return try_next_route(call);
    if (!target.user.empty())
        leg.reg_name = ucs2_text(str::latin1_to_ucs2(target.user));
    leg.remote = party_number(party_number::isdn_plan, target.number).if_digits();
    leg.peer_addr = target.addr;
    leg.peer_port = target.port;
    if (target.host.empty())
        return send_setup_to_target(call);
    const context_t lookup = relay.calls.begin_lookup(call);
    relay.trace("enum: tx gethostbyname query=%s cty=0x%x", target.host, lookup);
    relay.self.send(*relay.dns, dns_event_gethostbyname{target.host, lookup});
}

// Logs the answer, and returns whether it has NAPTR records.
static bool log_records(relay_entity& call, const dns_event_query_result& answer) {
    call_records& records = call.relay.records;
    records.log_enum(call, dns_result_name(answer.result));
    bool any = false;
    for (const packet& record : answer.answer_rrs) {
        if (const auto naptr = dns_rr_get_naptr(record)) {
            any = true;
            records.log_enum(call, lib_string(R"(NAPTR order="%u" preference="%u" flags="%s" )"
                                              R"(services="%s" regex="%s" replacement="%s")",
                                              naptr->order, naptr->preference, naptr->flags,
                                              naptr->services, naptr->regexp, naptr->replacement));
        }
    }
    return any;
}

void on_enum_result(relay_context& relay, const dns_event_query_result& answer) {
    relay_entity* const call = call_of_lookup(relay, answer.context);
    if (!call)
        return;
    const gk_interface* to = call->outgoing.interface();
    if (!to || !call->outgoing.has_call())
        return try_next_route(*call);
    const bool on_sip = is_sip(to->protocol());
    const bool has_records = log_records(*call, answer);
    if (answer.result == dns_result::nxdomain)
        relay.trace("enum: trying to reroute");
    if (answer.result != dns_result::success)
        return try_next_route(*call);
    if (call->attempt.more_digits)
        return ask_again(*call);
    if (!has_records) { // the DNS name exists, so longer numbers may have records
        if (call->routing.number_is_complete() || call->routing.collects_digits())
            try_next_route(*call);
        return;
    }
    const auto target =
        enum_naptr_select(answer.answer_rrs, on_sip ? "SIP" : "H323", call->attempt.enum_number);
    if (!target)
        return try_next_route(*call);
    relay.trace("enum: result no='%s'|user='%s' @ host='%s'|addr=%a", target->number, target->user,
                target->host, target->addr);
    on_sip ? call_sip_target(*call, *target) : call_h323_target(*call, *target);
}

void on_enum_host(relay_context& relay, const dns_event_gethostbyname_result& answer) {
    relay_entity* const call = call_of_lookup(relay, answer.context);
    if (!call)
        return;
    if (call->attempt.more_digits)
        return ask_again(*call);
    if (answer.result != dns_result::success || ip_addr_is_any(answer.addr))
        return try_next_route(*call);
    relay.trace("enum: gethostbyname result addr=%a ctx=0x%x", answer.addr, answer.context);
    call->outgoing.peer_addr = answer.addr;
    send_setup_to_target(*call);
}

} // namespace tarv_os
