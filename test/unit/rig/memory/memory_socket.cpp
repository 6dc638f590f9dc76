#include "test/unit/rig/memory/memory_socket.h"

namespace tarv_os {

memory_socket::~memory_socket() {
    refuse_callers();
    if (!closed_here_) // after a normal close, the other end may still read what it has received
        break_connection();
    leave_port();
}

void memory_socket::serial_event(serial*, event& e) {
    using s = memory_socket;
    if (!down_)
        dispatch<&s::on_send, &s::on_sendto, &s::on_sendfromto, &s::on_recv, &s::on_bind,
                 &s::on_bind_if, &s::on_connect, &s::on_listen, &s::on_listen_cancel, &s::on_accept,
                 &s::on_tls_upgrade, &s::on_shutdown>(*this, e);
}

void memory_socket::after_ways(uint32_t ways, memory_socket& at, auto what) {
    network_.after_ways(ways, host_.addr(), remote_addr,
                        [at = serial_ptr<memory_socket>(&at), what] {
                            if (at)
                                std::invoke(what, *at);
                        });
}

// ---- Ports

void memory_socket::take_port(const ip_addr& addr, uint16_t port) {
    leave_port();
    local_addr = addr;
    local_port = port ? port : network_.free_port(type_, host_.addr());
    const ip_addr reached_as = ip_addr_is_multicast(addr) ? addr : host_.addr();
    port_ = network_.bound_.insert({{is_stream(), {reached_as, local_port}}, this});
}

void memory_socket::leave_port() {
    if (port_)
        network_.bound_.erase(*std::exchange(port_, std::nullopt));
}

void memory_socket::on_bind(socket_event_bind& e) {
    const bool by_route = std::ranges::all_of(e.addr.bytes, [](uint8_t b) { return b == 0xff; });
    take_port(by_route ? host_.addr() : e.addr, e.port);
    send_bound(socket_event_bind_result{local_addr, local_port});
}

void memory_socket::on_bind_if(socket_event_bind_if&) {
    send_bound(socket_event_bind_if_result{.addr = host_.addr()});
}

void memory_socket::on_connect(socket_event_connect& e) {
    if (!port_)
        take_port(host_.addr(), 0);
    remote_addr = e.addr;
    remote_port = e.port;
    if (!is_stream())
        return send_bound(socket_event_connect_complete{});

    local_addr = host_.addr();
    connecting_ = true;
    after_ways(2, *this, &memory_socket::reach_listener);
}

void memory_socket::reach_listener() {
    if (down_)
        return;
    if (!network_.joins(host_.addr(), remote_addr))
        return end(socket_event_shutdown::lost);
    memory_socket* listener = network_.listener_at({remote_addr, remote_port});
    if (!listener)
        return end();
    listener->callers_.push_back(this);
    if (listener->callers_.size() == 1)
        listener->offer_next_caller();
}

// ---- Datagrams

void memory_socket::on_sendto(socket_event_sendto& e) {
    if (!port_)
        take_port({}, 0);
    network_.carry({here(), {e.addr, e.port}, std::move(e.data)});
}

void memory_socket::on_sendfromto(socket_event_sendfromto& e) {
    network_.carry({{host_.addr(), e.src_port}, {e.dst_addr, e.dst_port}, std::move(e.data)});
}

bool memory_socket::takes(const memory_datagram& datagram) const {
    return !down_ && (!remote_port || datagram.from == memory_endpoint{remote_addr, remote_port});
}

void memory_socket::receive(const memory_datagram& datagram) {
    // A separate copy, as from a wire: the receiver may modify it in place.
    datagrams_.push_back({datagram.from, datagram.to, packet(datagram.data.str())});
    deliver_datagrams();
}

void memory_socket::deliver_datagrams() {
    while (!datagrams_.empty() && (credits_ > 0 || options & socket_option::auto_recv)) {
        auto [from, to, data] = std::move(datagrams_.front());
        datagrams_.pop_front();
        credits_ = std::max(credits_ - 1, 0);
        if (remote_port)
            send_bound(socket_event_recv_result{std::move(data)});
        else
            send_bound(socket_event_recvfrom_result{.src_addr = from.addr,
                                                    .dst_addr = to.addr,
                                                    .src_port = from.port,
                                                    .dst_port = to.port,
                                                    .data = std::move(data)});
    }
}

// ---- Listening

void memory_socket::offer_next_caller() {
    while (!callers_.empty() && (!callers_.front() || callers_.front()->down_))
        callers_.pop_front();
    if (callers_.empty())
        return;
    const memory_endpoint caller = callers_.front()->here();
    send_bound(
        socket_event_listen_result{host_.addr(), local_port, caller.addr, caller.port, true});
}

void memory_socket::on_accept(socket_event_accept& e) {
    if (callers_.empty())
        return;
    memory_socket* const caller = callers_.front();
    memory_socket* const taker = alive_as<memory_socket>(e.socket);
    callers_.pop_front();
    if (caller && !caller->down_ && taker) {
        taker->local_addr = host_.addr();
        taker->local_port = local_port;
        taker->remote_addr = caller->local_addr;
        taker->remote_port = caller->local_port;
        taker->other_end_ = caller;
        caller->other_end_ = taker;
        const text& client = caller->host_.certificate_name;
        const bool client_ok = !client.empty() && caller->host_.certificate_trusted;
        caller->report_connected();
        taker->send_bound(socket_event_accept_complete{
            .secure = client_ok, .remote_cert_name = client, .trusted = client_ok});
    } else {
        for (memory_socket* alone : {caller, taker})
            if (alone)
                alone->end();
    }
    offer_next_caller();
}

void memory_socket::report_connected() {
    const memory_host& server = other_end_->host_;
    const bool is_ok = !server.certificate_name.empty() && server.certificate_trusted;
    send_bound(socket_event_connect_complete{.remote_cert_name = server.certificate_name,
                                             .dns_names = server.certificate_dns_name,
                                             .ip_addresses = server.certificate_address,
                                             .trusted = is_ok,
                                             .secure = is_ok});
}

void memory_socket::refuse_callers() {
    listening_ = false;
    for (memory_socket* caller : std::exchange(callers_, {}))
        if (caller)
            caller->end();
}

// A connection that was already offered can still be accepted after the socket has stopped
// listening.
void memory_socket::on_listen_cancel(socket_event_listen_cancel&) {
    decltype(callers_) offered;
    if (!callers_.empty()) {
        offered.push_back(callers_.front());
        callers_.pop_front();
    }
    refuse_callers();
    callers_ = std::move(offered);
    send_bound(socket_event_listen_cancel_complete{});
}

// ---- Connections

void memory_socket::on_send(socket_event_send& e) {
    memory_datagram sent{here(), {remote_addr, remote_port}, std::move(e.data)};
    if (!is_stream())
        return network_.carry(std::move(sent));
    if (closed_here_)
        return;
    if (!other_end_)
        return after_ways(2, *this, [](memory_socket& refused) { refused.end(); });
    if (network_.watch_streams)
        network_.watch_streams(sent);
    if (!network_.is_jammed)
        send_bound(socket_event_send_result{});
    after_ways(1, *other_end_, [bytes = sent.data.str()](memory_socket& there) {
        there.arrived_.put_tail(bytes);
        there.deliver_bytes();
    });
}

void memory_socket::on_recv(socket_event_recv& e) {
    if (!is_stream()) {
        ++credits_;
        return deliver_datagrams();
    }
    asked_ = e;
    deliver_bytes();
}

void memory_socket::deliver_bytes() {
    if (!asked_ || down_)
        return;
    const bool partial = asked_->options & socket_event_recv::partial;
    const int there = arrived_.length();
    if (!closed_there_ && there < (partial ? 1 : asked_->count))
        return;
    const int count = std::min({there, asked_->count, partial ? network_.largest_piece : there});
    const bool last = closed_there_ && count == there;
    packet data = count ? arrived_.copy_head(count) : packet::empty_packet();
    arrived_.drop_head(count);
    asked_.reset();
    send_bound(socket_event_recv_result{std::move(data), last ? socket_event_recv_result::closed
                                                              : socket_event_recv_result::ok});
}

// A connection ends when both ends have closed it.
void memory_socket::on_shutdown(socket_event_shutdown& e) {
    refuse_callers();
    if (e.abort || !other_end_) {
        break_connection();
        return end();
    }
    closed_here_ = true;
    after_ways(1, *other_end_, &memory_socket::other_end_has_closed);
    if (closed_there_)
        end();
}

void memory_socket::other_end_has_closed() {
    closed_there_ = true;
    deliver_bytes();
    if (closed_here_)
        end();
}

void memory_socket::break_connection() {
    if (memory_socket* other = other_end_.take())
        after_ways(1, *other, [](memory_socket& there) { there.end(); });
}

void memory_socket::lose_connection_with(const ip_addr& host) {
    if (other_end_ && (host == host_.addr()) != (host == remote_addr))
        end(socket_event_shutdown::lost);
}

void memory_socket::end(uint32_t error) {
    if (std::exchange(down_, true))
        return;
    other_end_ = {};
    leave_port();
    send_bound(socket_event_shutdown{.error = error});
}

} // namespace tarv_os
