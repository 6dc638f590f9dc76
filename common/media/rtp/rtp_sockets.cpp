#include "common/media/rtp/rtp_sockets.h"

namespace tarv_os {

ip_family rtp_sockets::primary_for(const ip_addr& own, const media_services& services) {
    const bool v4 = ip_addr_is_v4_mapped(own) || ip_addr_is_unspecified(own);
    return v4 && services.ipv4 ? ip_family::v4 : ip_family::v6;
}

rtp_sockets::rtp_sockets(serial& channel, const media_services& services, ip_family primary,
                         bool t38)
    : channel_(channel), providers_{services.ipv4, services.ipv6},
      options_(services.socket_options), t38_(t38), primary_(primary) {}

socket* rtp_sockets::of(ip_family family, media_flow flow) const {
    return slots_[index(family, flow)].made;
}

std::optional<ip_addr> rtp_sockets::local_address(ip_family family, socket_addr_type scope,
                                                  int n) const {
    socket_provider* ip = provider(family);
    if (!ip)
        return {};
    const auto answer =
        channel_.ask(*ip, socket_event_get_local_addr{.if_num = n, .addr_type = scope});
    return answer.if_unknown ? std::nullopt : std::optional(answer.addr);
}

bool rtp_sockets::empty() const {
    return std::ranges::none_of(slots_, &slot::made);
}

// ---- Creating sockets

void rtp_sockets::create(slot& into, ip_family family, media_flow flow, const char* name,
                         uint32_t more_options) {
    into = {.provider = provider(family), .flow = flow};
    if (into.provider)
        into.made =
            into.provider->create_socket(socket_type::rtp, options_ | more_options, channel_,
                                         static_cast<context_t>(flow), name, false);
}

void rtp_sockets::create_first() {
    create(slots_[index(primary_, media_flow::rtp)], primary_, media_flow::rtp, "RTP");
}

void rtp_sockets::bind_first() {
    start(slots_[index(primary_, media_flow::rtp)], 0);
}

// Creates and binds a socket. RTCP uses the port after that of RTP.
void rtp_sockets::open(ip_family family, media_flow flow, const char* name) {
    const socket* rtp = of(family, media_flow::rtp);
    const bool rtcp = flow == media_flow::rtcp;
    if (rtcp && !rtp)
        return;
    slot& fresh = slots_[index(family, flow)];
    create(fresh, family, flow, name, rtcp ? uint32_t{socket_option::rtcp} : 0);
    start(fresh, rtcp ? rtp->local_port + 1 : 0);
}

void rtp_sockets::start(slot& fresh, uint16_t port) {
    if (!fresh.made)
        return;
    fresh.binding = true;
    send(*fresh.made, socket_event_bind{.port = port});
    if (fresh.flow == media_flow::rtp)
        send(*fresh.made, socket_event_connect{});
    send(*fresh.made, socket_event_recv{});
}

void rtp_sockets::continue_setup() {
    while (stage_ < stage::bound && std::ranges::none_of(slots_, &slot::binding)) {
        stage_ = static_cast<stage>(static_cast<uint8_t>(stage_) + 1);
        if (stage_ == stage::second)
            open(secondary(), media_flow::rtp, "RTP2");
        if (stage_ != stage::others)
            continue;
        for (const ip_family family : {primary_, secondary()})
            open(family, media_flow::rtcp, "RTCP");
        if (t38_)
            for (const ip_family family : {primary_, secondary()})
                open(family, media_flow::t38, "T38UDP");
    }
}

std::optional<media_arrival> rtp_sockets::socket_event(const serial* sender, const event& e) {
    const auto from =
        std::ranges::find_if(slots_, [&](const slot& s) { return s.made && s.made == sender; });
    if (from == slots_.end())
        return {};
    socket& via = *from->made;
    if (const auto* datagram = e.as<socket_event_recvfrom_result>())
        return media_arrival{via,
                             from->flow,
                             {datagram->src_addr, datagram->src_port},
                             {datagram->dst_addr, datagram->dst_port}};
    if (e.is<socket_event_recv_result>())
        return media_arrival{
            via, from->flow, {via.remote_addr, via.remote_port}, {via.local_addr, via.local_port}};

    // A socket that shuts down before it is bound isn't replaced: the channel works without it.
    if (e.is<socket_event_shutdown>())
        channel_.send(*from->provider, serial_event_close{std::exchange(from->made, nullptr)});
    if (e.is<socket_event_shutdown, socket_event_bind_result>() &&
        std::exchange(from->binding, false))
        continue_setup();
    return {};
}

// ---- Using sockets

void rtp_sockets::bind(const slot& which, const media_port& local) {
    if (which.made)
        send(*which.made, socket_event_bind{local.addr, local.port});
}

void rtp_sockets::bind_pair(size_t first, const media_port& rtp) {
    bind(slots_[first], rtp);
    bind(slots_[first + 1], {rtp.addr, static_cast<uint16_t>(rtp.port + 1)});
}

void rtp_sockets::receive_fax(const media_port& local) {
    bind(slots_[index(primary_, media_flow::t38)], local);
}

void rtp_sockets::receive_multicast(const media_port& group) {
    for (const media_flow flow : {media_flow::rtp, media_flow::rtcp})
        if (slot& own = slots_[multicast + static_cast<size_t>(flow)];
            !own.made && stage_ != stage::shut_down)
            create(own, primary_, flow, "RTP-MC");
    bind_pair(multicast, group);
}

void rtp_sockets::receive_rtp(const media_port& local) {
    bind(slots_[multicast], {});
    bind(slots_[multicast + 1], {});
    bind_pair(index(primary_, media_flow::rtp), local);
}

void rtp_sockets::send(socket& via, event e) {
    if (stage_ != stage::shut_down)
        channel_.send(via, std::move(e));
}

void rtp_sockets::send_to(media_flow flow, const media_port& to, packet datagram) {
    if (socket* via = of(flow))
        send(*via, socket_event_sendto{to.addr, to.port, std::move(datagram)});
}

void rtp_sockets::shutdown() {
    const std::span all(slots_);
    const auto of_family = [&](ip_family family) {
        return all.subspan(index(family) * flows, flows);
    };
    for (const std::span<slot> group :
         {of_family(primary_), of_family(secondary()), all.subspan(multicast)})
        for (const slot& own : group)
            if (own.made)
                send(*own.made, socket_event_shutdown{});
    stage_ = stage::shut_down;
}

} // namespace tarv_os
