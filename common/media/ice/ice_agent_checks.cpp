// The connectivity checks that an agent sends, and their answers (RFC 5245, section 7.1).
#include "common/media/ice/ice_agent.h"
#include "common/os/debug.h"

namespace tarv_os {

// `format` has one "%s", for the name of the component.
void ice_agent::trace_check(const ice_check& check, const ice_component& c,
                            const char* format) const {
    if (trace_)
        trace_("%s %s", lib_vstring(format, pack_values(check.name_of(c))), check.description());
}

// Sends one request per tick. A pass over the list takes at least six ticks.
void ice_agent::pace() {
    constexpr uint32_t shortest_pass = 6;
    constexpr uint32_t nomination_ticks = 2 * ticks_per_second;
    constexpr uint32_t repetition_ticks = ticks_per_second / 2;
    const ice_check_list& list = checks_.list;
    for (size_t i = list.position_of(std::exchange(checks_.next, nullptr)); i < list.size(); ++i) {
        if (!send_next(list[i]))
            continue;
        ++checks_.sent_in_pass;
        if (i + 1 == list.size())
            break;
        checks_.next = &list[i + 1];
        return timer_.start(1);
    }
    const uint32_t sent = std::exchange(checks_.sent_in_pass, 0);
    // The pair that was used before the last offer works again, so don't wait for pairs that may
    // never answer.
    if (!parameters_.controlling && list.former_pair_works()) {
        if (std::exchange(checks_.waited, true))
            return use_selected_pair();
        trace_("The former path works, wait 0.5s for another");
        return timer_.start(repetition_ticks);
    }
    if (sent)
        return timer_.start(shortest_pass - std::min(sent, shortest_pass - 1));
    if (parameters_.controlling || std::exchange(checks_.waited, true)) {
        trace_("Abort");
        return use_selected_pair();
    }
    trace_("No more checks, wait 2s");
    timer_.start(nomination_ticks);
}

bool ice_agent::send_next(ice_check& check) {
    constexpr uint8_t max_retries = 100;
    if (check.rtp.state == ice_state::waiting) {
        renew_request(check.rtp, ice_state::in_progress);
        trace_check(check, check.rtp, "%s check");
        send_request(check, check.rtp);
        return true;
    }
    ice_component& c = check.rtp.awaits_answer() ? check.rtp : check.rtcp;
    if (!c.awaits_answer())
        return false;
    const bool nomination = c.state == ice_state::succeeded;
    if (c.retries == max_retries) {
        if (nomination)
            checks_.nominating = false;
        check.rtp.state = check.rtcp.state = ice_state::failed;
        trace_check(check, c, "%s check failed");
        return false;
    }
    ++c.retries;
    trace_check(check, c, nomination ? "Retry %s nomination" : "Retry %s check");
    send_request(check, c);
    return true;
}

// Prepares a new request. In the state "succeeded", the request nominates the pair.
void ice_agent::renew_request(ice_component& c, ice_state state) {
    c.state = state;
    c.transaction = stun_transaction_init();
    c.request =
        stun_check_request(c.transaction, {own().usr.view(), peer_.usr.view(), peer_.pwd.view()},
                           {.priority = c.local_priority,
                            .controlling = parameters_.controlling,
                            .tie_breaker = tie_breaker_,
                            .use_candidate = state == ice_state::succeeded},
                           parameters_.flavour);
}

void ice_agent::send_request(ice_check& check, const ice_component& c) {
    const media_flow flow = parameters_.fax     ? media_flow::t38
                            : &c == &check.rtcp ? media_flow::rtcp
                                                : media_flow::rtp;
    if (socket* via = sockets_.of(family_of(check.local_addr), flow))
        send(*via, {check.local_addr, c.local_port}, {check.remote_addr, c.remote_port}, c.request);
}

void ice_agent::on_response(const media_arrival& arrival, const packet& message) {
    const auto refuse = [&](const char* why) {
        trace_("%s %s binding response (%a:%u <- %a:%u)", why,
               arrival.flow == media_flow::rtcp ? "RTCP" : "RTP", arrival.to.addr, arrival.to.port,
               arrival.from.addr, arrival.from.port);
    };
    ice_check* check = checks_.list.find(arrival.flow, arrival.to.addr, arrival.from);
    if (!check)
        return refuse("Unexpected");
    ice_component& c = check->component(arrival.flow);
    if (!c.request) // otherwise a response with an all-zero transaction id would be accepted
        return refuse("Failed parsing");
    if (const std::optional<uint16_t> error = stun_parse_error(message, c.transaction))
        return on_error(*error);
    if (!stun_parse_success(message, c.transaction, peer_.pwd.view(), parameters_.flavour))
        return refuse("Failed parsing");
    if (parameters_.controlling)
        checked_as_controlling(*check, c);
    else
        checked_as_controlled(*check, c);
}

// Nominates the first pair that works for RTP: first its RTP component, then RTCP.
void ice_agent::checked_as_controlling(ice_check& check, ice_component& c) {
    if (!c.awaits_answer())
        return;
    watch("ICE_CHECK");
    if (c.state == ice_state::in_progress) {
        if (std::exchange(checks_.nominating, true))
            return;
        renew_request(c, ice_state::succeeded);
        trace_check(check, c, "%s checked");
        return send_request(check, c);
    }
    c.state = ice_state::nominated;
    trace_check(check, c, "%s nominated");
    if (&c == &check.rtp && check.rtcp.local_port) {
        renew_request(check.rtcp, ice_state::succeeded);
        return send_request(check, check.rtcp);
    }
    check.rtcp.state = ice_state::nominated;
    use_selected_pair();
}

void ice_agent::checked_as_controlled(ice_check& check, ice_component& c) {
    if (c.state != ice_state::in_progress)
        return;
    watch("ICE_CHECK");
    c.state = ice_state::valid;
    trace_check(check, c, "%s valid");
    if (!check.rtcp.local_port) {
        check.rtcp.state = ice_state::valid;
    } else if (check.rtcp.state == ice_state::frozen) {
        renew_request(check.rtcp, ice_state::in_progress);
        send_request(check, check.rtcp);
    }
    if (check.chosen_by_peer())
        use_selected_pair();
}

} // namespace tarv_os
