#include "common/media/ice/ice_gathering.h"

#include "common/os/debug.h"

namespace tarv_os {

uint32_t ice_priority(candidate_type type, uint32_t local_preference, media_flow flow) {
    constexpr uint32_t type_preference[] = {126, 100, 110, 0};
    const uint32_t component = flow == media_flow::rtcp ? 2 : 1;
    return (type_preference[static_cast<size_t>(type)] << 24) + (local_preference << 8) + 256 -
           component;
}

uint16_t ice_gathering::port_of(ip_family family, media_flow flow) const {
    const socket* own = sockets_.of(family, flow);
    return own ? own->local_port : 0;
}

// ---- Queries

bool ice_gathering::query_servers() {
    const auto& [first, second] = settings_.servers;
    if (settings_.disabled || (!first.port && !second.port))
        return false;
    for (uint8_t flow = 0; flow < flows_; ++flow)
        if (!sockets_.of(ip_family::v4, media_flow{flow}))
            return false;
    trace_("Initialize STUN(%a:%u, %a:%u)", first.addr, first.port, second.addr, second.port);
    for (size_t server = 0; server < servers_.size(); ++server) {
        if (!settings_.servers[server].port)
            continue;
        for (binding& b : std::span(servers_[server]).first(flows_)) {
            b.transaction = stun_transaction_init();
            b.request = stun_binding_request(b.transaction);
        }
        send_open_requests(server);
    }
    return true;
}

bool ice_gathering::retransmit() {
    constexpr int max_retransmissions = 3;
    if (retransmissions_++ == max_retransmissions)
        return false;
    for (size_t server = 0; server < servers_.size(); ++server)
        send_open_requests(server);
    return true;
}

void ice_gathering::send_open_requests(size_t server) {
    const media_port& to = settings_.servers[server];
    for (uint8_t flow = 0; flow < flows_; ++flow) {
        const packet& request = servers_[server][flow].request;
        socket* via = sockets_.of(ip_family::v4, media_flow{flow});
        if (!request || !via)
            continue;
        trace_stun(trace_, {via->local_addr, via->local_port}, "->", to, request);
        sockets_.send(*via, socket_event_sendto{to.addr, to.port, request});
    }
}

bool ice_gathering::receive(const media_arrival& arrival, const packet& message) {
    static constexpr struct {
        const char *moment, *name;
    } flows[] = {
        {"STUN_RTP_SUCCESS", "RTP"}, {"STUN_RTCP_SUCCESS", "RTCP"}, {"STUN_T38UDP_SUCCESS", "T38"}};
    if (&arrival.via != sockets_.of(ip_family::v4, arrival.flow)) {
        trace_("Unexpected message");
        return false;
    }
    const auto flow = static_cast<size_t>(arrival.flow);
    for (size_t server = 0; server < servers_.size(); ++server) {
        binding& b = servers_[server][flow];
        const auto mapping = b.request ? stun_parse_success(message, b.transaction) : std::nullopt;
        if (!mapping)
            continue;
        b = {.base = arrival.to, .mapped = {mapping->address, mapping->port}};
        watch(flows[flow].moment);
        trace_("STUN %u: Gathered %s server reflexive address %a:%u", server + 1, flows[flow].name,
               b.mapped.addr, b.mapped.port);
        if (std::ranges::all_of(servers_[server], &packet::empty, &binding::request))
            answers_ = &servers_[server];
        break;
    }
    return answers_;
}

// ---- Candidates

void ice_gathering::add_candidates(candidate_section& audio, candidate_section& t38) {
    const bool v4_first = settings_.primary == ip_family::v4;
    const uint32_t own_preference = !ip_addr_is_v4_mapped(settings_.addr) ? 35000
                                    : v4_first                            ? 65000
                                                                          : 15000;
    const struct {
        ip_family family;
        socket_addr_type scope;
        uint32_t preference;
    } interfaces[] = {{ip_family::v4, socket_addr_type::any, v4_first ? 60000u : 10000u},
                      {ip_family::v6, socket_addr_type::local, 30000},
                      {ip_family::v6, socket_addr_type::global, 20000}};

    add_address(settings_.addr, own_preference, audio, t38);
    for (const auto& [family, scope, preference] : interfaces)
        for (int n = 1; const auto addr = sockets_.local_address(family, scope, n); ++n)
            add_address(*addr, preference, audio, t38);
}

void ice_gathering::add_address(const ip_addr& addr, uint32_t preference, candidate_section& audio,
                                candidate_section& t38) {
    if (ip_addr_is_any(addr))
        return;
    add_stream(audio, media_flow::rtp, addr, preference);
    if (flows_ > static_cast<size_t>(media_flow::t38))
        add_stream(t38, media_flow::t38, addr, preference);
}

// Of two candidates with the same address, keeps the one with the higher priority.
static void add_candidate(candidate_section& to, const candidate& made) {
    const auto same = std::ranges::find(to.candidates, made.addr, &candidate::addr);
    if (same == to.candidates.end()) {
        if (to.candidates.size() < candidate_section::max_candidates)
            to.candidates.push_back(made);
    } else if (made.rtp_priority > same->rtp_priority) {
        *same = made;
    }
}

// Adds the host candidate and, if a server has answered, the server-reflexive one.
void ice_gathering::add_stream(candidate_section& to, media_flow flow, const ip_addr& addr,
                               uint32_t preference) {
    const bool with_rtcp = flow == media_flow::rtp;
    const auto add = [&](candidate_type type, const media_ports& own, const media_ports& base) {
        candidate made{.addr = own.addr,
                       .related_addr = base.addr,
                       .rtp_port = own.rtp,
                       .related_rtp_port = base.rtp,
                       .type = type};
        if (with_rtcp) {
            made.rtcp_port = own.rtcp;
            made.related_rtcp_port = base.rtcp;
            made.rtcp_priority = ice_priority(type, preference + components_++, media_flow::rtcp);
        }
        made.rtp_priority = ice_priority(type, preference + components_++, flow);
        add_candidate(to, made);
    };

    const ip_family family = family_of(addr);
    add(candidate_type::host, {addr, port_of(family, flow), port_of(family, media_flow::rtcp)}, {});
    if (!answers_)
        return;
    const binding& first = (*answers_)[static_cast<size_t>(flow)];
    const binding& rtcp = (*answers_)[static_cast<size_t>(media_flow::rtcp)];
    if (first.base.addr == addr)
        add(candidate_type::srflx, {first.mapped.addr, first.mapped.port, rtcp.mapped.port},
            {addr, first.base.port, rtcp.base.port});
}

} // namespace tarv_os
