// The answers of an agent to the peer's connectivity checks (RFC 5245, section 7.2).
#include "common/media/ice/ice_agent.h"
#include "common/os/debug.h"

namespace tarv_os {

// The peer's checks may arrive before its SDP answer. Ignore them: the peer repeats them. If we
// rejected them, it could give up on the pair.
void ice_agent::on_request(const media_arrival& arrival, const packet& message) {
    if (state_ < state::checking)
        return;
    const stun_request request = stun_parse_request(
        message, {own().usr.view(), peer_.usr.view(), own().pwd.view()}, stun_flavour::microsoft);
    if (request.error == stun_bad_request && state_ == state::checking)
        return;
    if (request.error)
        return answer(arrival, stun_error_response(request.transaction, request.error));
    if (state_ == state::checking)
        return on_check(arrival, request);
    const bool on_path =
        arrival.to.addr == path_.local.addr && arrival.from == path_.remote.of(arrival.flow);
    if (!request.check.use_candidate || on_path)
        confirm(arrival, request.transaction);
}

void ice_agent::on_check(const media_arrival& arrival, const stun_request& request) {
    const stun_check& peer = request.check;
    const uint32_t version = peer.implementation_version;
    if ((version == 1 || version == 2) && parameters_.flavour == stun_flavour::standard) {
        watch("ICE_SWITCHING_ROLE");
        trace_("Switch STUN version from standard to microsoft");
        return connect(peer_, {parameters_.controlling, parameters_.fax, stun_flavour::microsoft});
    }
    if (!resolve_role_conflict(peer))
        return answer(arrival, stun_error_response(request.transaction, stun_role_conflict));
    if (state_ != state::checking) // the role was switched, and there are no pairs to check
        return;

    ice_check* check = checks_.list.find(arrival.flow, arrival.to.addr, arrival.from);
    if (!check)
        trace_("Receive %s check for unexpected addresses (%a:%u <- %a:%u)",
               arrival.flow == media_flow::rtcp ? "RTCP" : "RTP", arrival.to.addr, arrival.to.port,
               arrival.from.addr, arrival.from.port);
    confirm(arrival, request.transaction);
    if (!check)
        add_reflexive(arrival, peer);
    else if (!parameters_.controlling && peer.use_candidate)
        nominated_by_peer(*check, check->component(arrival.flow));
}

// The side with the greater tie-breaker becomes controlling.
bool ice_agent::resolve_role_conflict(const stun_check& peer) {
    const bool controlling = parameters_.controlling;
    const bool peer_controls = peer.controlling || peer.use_candidate;
    if (controlling != peer_controls)
        return true;
    const bool shall_control = tie_breaker_ >= peer.tie_breaker;
    const char* role = shall_control ? "controlling" : "controlled";
    if (shall_control == controlling) {
        trace_("Role conflict detected, indicate and stay %s", role);
        return false;
    }
    trace_("Role conflict detected, try switch to %s", role);
    switch_role();
    return true;
}

void ice_agent::nominated_by_peer(ice_check& check, ice_component& c) {
    watch("ICE_NOMINATED");
    c.nominated = true;
    trace_check(check, c, "%s nominated");
    if (!check.rtcp.local_port) {
        check.rtcp.nominated = true;
        check.rtcp.state = ice_state::valid;
        trace_check(check, check.rtcp, "%s implicitly nominated");
    }
    for (ice_component* each : {&check.rtp, &check.rtcp}) {
        if (each->state == ice_state::frozen || each->state == ice_state::failed) {
            each->retries = 0;
            renew_request(*each, ice_state::in_progress);
        }
        if (each->state == ice_state::in_progress) {
            trace_check(check, *each, "%s send triggered request");
            send_request(check, *each);
        }
    }
    if (check.chosen_by_peer())
        use_selected_pair();
}

// Adds the address from which the peer's request came: it was changed by a NAT unknown to the peer.
void ice_agent::add_reflexive(const media_arrival& arrival, const stun_check& peer) {
    ice_check* check = checks_.list.add_reflexive(arrival.to.addr, arrival.from.addr);
    if (!check)
        return;
    const uint32_t preference = family_of(arrival.to.addr) == ip_family::v4 ? 60000 : 10000;
    ice_component& c = check->component(arrival.flow);
    c.local_port = arrival.to.port;
    c.remote_port = arrival.from.port;
    c.local_priority = ice_priority(candidate_type::prflx, preference, arrival.flow);
    c.pair_priority = ice_pair_priority(c.local_priority, peer.priority, parameters_.controlling);
    c.nominated |= !parameters_.controlling && peer.use_candidate;
    if (parameters_.fax)
        check->rtcp.nominated = c.nominated;
    if (!check->rtp.remote_port || (!parameters_.fax && !check->rtcp.remote_port))
        return;

    watch("ICE_PRFLX_FOUND");
    checks_.list.activate(*check);
    renew_request(check->rtp, ice_state::in_progress);
    trace_check(*check, check->rtp, "%s send request to PRFLX");
    send_request(*check, check->rtp);
}

void ice_agent::confirm(const media_arrival& arrival, const stun_transaction& transaction) {
    stun_credentials credentials{.password = own().pwd.view()};
    if (parameters_.flavour == stun_flavour::microsoft)
        credentials = {own().usr.view(), peer_.usr.view(), own().pwd.view()};
    answer(arrival, stun_success_response(transaction, {arrival.from.addr, arrival.from.port},
                                          credentials, parameters_.flavour));
}

void ice_agent::answer(const media_arrival& arrival, packet message) {
    send(arrival.via, arrival.to, arrival.from, std::move(message));
}

void ice_agent::send(socket& via, const media_port& from, const media_port& to, packet message) {
    trace_stun(trace_, from, "->", to, message);
    sockets_.send(
        via, socket_event_sendfromto{from.addr, to.addr, from.port, to.port, std::move(message)});
}

} // namespace tarv_os
