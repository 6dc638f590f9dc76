#include "common/protocol/inet/tcp/tcp_socket.h"

#include "common/lib/enum_words.h"
#include "common/os/debug.h"
#include "common/protocol/inet/tcp/tcp_layer.h"

namespace tarv_os {

constexpr uint32_t last_ack_ticks = 120 * ticks_per_second;

constexpr enum_words<tcp_state> tcp_state_names{"INIT",      "CLOSED",      "LISTEN",   "SYNSENT",
                                                "SYNRCVD",   "ESTABLISHED", "FINWAIT1", "FINWAIT2",
                                                "CLOSEWAIT", "LASTACK",     "CLOSING",  "TIMEWAIT"};

tcp_socket::tcp_socket(tcp_layer& layer, uint32_t options, const char* name, bool trace)
    : ip_socket(layer, options, name, trace), layer_(layer),
      sender_(*this, timers_, layer.settings().buffer_for(options)),
      receiver_(layer.settings().buffer_for(options)), listener_(layer, *this) {}

void tcp_socket::describe(const void* object, packet& into) {
    const auto& s = *static_cast<const tcp_socket*>(object);
    into.put_tail(lib_string("%s: ports=%i:%i, state=%i:%s, ostate=%i, x-q=%i, r-q=%i", s.name(),
                             s.local_port, s.remote_port, s.state_, tcp_state_names[s.state_],
                             s.sender_.output_state(), s.sender_.buffered(),
                             s.receiver_.buffered()));
}

void tcp_socket::serial_event(serial*, event& e) {
    using s = tcp_socket;
    if (!down_)
        dispatch<&s::on_send, &s::on_recv, &s::on_connect, &s::on_bind, &s::on_bind_if,
                 &s::on_listen, &s::on_listen_cancel, &s::on_accept, &s::on_assign,
                 &s::on_shutdown>(*this, e);
}

void tcp_socket::enter(tcp_state state) {
    trace("%s.%u: %s->%s", name(), level(), tcp_state_names[state_], tcp_state_names[state]);
    layer_.mib().count_step(std::exchange(state_, state), state);
}

// ---- Binding

// Two hosts on the same interface need no NAT.
bool tcp_socket::needs_no_nat_to(const ip_addr& peer) const {
    const auto own = layer_.api.rt_info(local_addr, route_query::path);
    const auto other = layer_.api.rt_info(peer, route_query::path);
    return own && other && own->if_num == other->if_num;
}

void tcp_socket::on_bind(socket_event_bind& e) {
    const bool was_in_table{in_table};
    in_table.leave();
    local_addr = e.addr;
    local_port = e.port;
    remote_addr = {};
    if (binds_by_route(e)) {
        use_source_towards(e.peer_addr);
    } else if (!has_option(socket_option::nat) || ip_addr_is_any(e.peer_addr)) {
        remote_addr = e.peer_addr; // accepts only this peer
    } else if (needs_no_nat_to(e.peer_addr)) {
        options &= ~socket_option::nat;
        local_addr = {};
        local_port = 0;
    }
    if (!local_port)
        local_port = layer_.choose_port(*this);
    if (was_in_table)
        layer_.enter(*this);
    send_bound(socket_event_bind_result{local_addr, local_port});
}

void tcp_socket::on_bind_if(socket_event_bind_if& e) {
    const bool was_in_table{in_table};
    in_table.leave();
    const socket_event_bind_if_result result = bind_to_interface(e);
    if (was_in_table)
        layer_.enter(*this);
    send_bound(result);
}

// ---- Opening

void tcp_socket::open_sender() {
    const tcp_seq iss{kernel::get_random()};
    const auto route = layer_.api.rt_info(remote_addr, route_query::path);
    sender_.open(iss, route ? route->mtu : 0);
    first_segment_size_ = sender_.segment_size();
    ack_now_ = true;
}

void tcp_socket::on_connect(socket_event_connect& e) {
    if (state_ != tcp_state::init)
        return; // a socket has one connection in its life
    stop_listening();
    remote_addr = e.addr;
    remote_port = e.port;
    layer_.log(*this, "TCP-Out", key());
    if (!if_num || ip_addr_is_any(local_addr)) {
        const auto route = layer_.api.rt_info(remote_addr, route_query::source);
        if (!route)
            return report_down(socket_event_shutdown::no_route);
        if (ip_addr_is_any(local_addr))
            local_addr = route->local_addr;
    }
    if (!local_port)
        local_port = layer_.choose_port(*this);
    layer_.enter(*this);
    open_sender();
    enter(tcp_state::syn_sent);
    sender_.start();
    output();
}

void tcp_socket::on_listen(socket_event_listen&) {
    if (state_ != tcp_state::init)
        return;
    listener_.start();
    if (local_port) {
        in_table.leave();
        layer_.enter(*this);
    } else if (!layer_.catch_all) {
        layer_.catch_all = this;
    }
}

void tcp_socket::stop_listening() {
    if (!listener_.is_listening())
        return;
    listener_.cancel();
    layer_.resign_catch_all(*this);
    in_table.leave();
}

void tcp_socket::on_listen_cancel(socket_event_listen_cancel&) {
    stop_listening();
    send_bound(socket_event_listen_cancel_complete{});
}

bool tcp_socket::is_fresh() const {
    return state_ == tcp_state::init && !down_ && !listener_.is_listening();
}

void tcp_socket::accept(const serial* named, tcp_listener::reply when) {
    if (listener_.has_offer()) {
        auto* taker = static_cast<tcp_socket*>(layer_.find_own(named));
        listener_.answer_offer(taker && taker->is_fresh() ? taker : nullptr, when);
    } else if (state_ == tcp_state::syn_received &&
               sender_.output_state() == tcp_sender::state::silent) {
        sender_.start();
        output();
    }
}

// Data that arrives with the SYN is not acknowledged, so the peer retransmits it after the
// handshake, which proves its address.
void tcp_socket::accept_connection(const tcp_data& request, tcp_listener::reply when) {
    set_ends(request.ends);
    if (request.local_dst)
        options &= ~socket_option::nat;
    layer_.enter(*this);
    layer_.log(*this, "TCP-Acc", key());
    passive_ = true;
    enter(tcp_state::syn_received);
    open_sender();
    sender_.on_syn(request.segment);
    if (request.segment.max_segment_size)
        sender_.limit_segment_size(*request.segment.max_segment_size);
    receiver_.on_syn(request.segment);
    if (when == tcp_listener::reply::now) {
        sender_.start();
        output();
    }
}

// ---- Data

void tcp_socket::on_send(socket_event_send& e) {
    if (shut_down_by_user_)
        return;
    sender_.append(std::move(e.data));
    output();
}

void tcp_socket::on_recv(socket_event_recv& e) {
    receiver_.request(e);
    deliver();
}

void tcp_socket::deliver() {
    std::optional<socket_event_recv_result> result = receiver_.answer_request();
    if (!result)
        return;
    send_bound(std::move(*result));
    if (receiver_.window_has_grown()) {
        ack_now_ = true;
        output();
    }
}

void tcp_socket::output() {
    if (in_input_)
        output_deferred_ = true;
    else if (state_ != tcp_state::closed)
        sender_.output();
}

void tcp_socket::fill_in_receiver(tcp_segment& segment) {
    segment.ack = receiver_.has_syn();
    segment.ack_seq = receiver_.next();
    segment.window = receiver_.advertise(
        state_ >= tcp_state::established ? std::optional(first_segment_size_) : std::nullopt);
}

void tcp_socket::transmit(tcp_segment segment, sending how) {
    fill_in_receiver(segment);
    ack_now_ = false;
    layer_.mib().count(how == sending::again ? tcp_mib::retransmitted_segments
                                             : tcp_mib::out_segments);
    layer_.transmit(*this, std::move(segment));
}

void tcp_socket::transmit_ack(tcp_seq seq) {
    tcp_segment segment{{.seq = seq}};
    fill_in_receiver(segment);
    layer_.mib().count(tcp_mib::out_segments);
    layer_.transmit(*this, std::move(segment));
}

// ---- Closing

void tcp_socket::on_shutdown(socket_event_shutdown& e) {
    if (e.abort)
        return abort(0);
    if (std::exchange(shut_down_by_user_, true))
        return;
    if (receiver_.has_fin())
        layer_.log(*this, "TCP-Disc", key());
    if (state_ == tcp_state::init)
        return report_down(0);
    if (state_ == tcp_state::syn_sent || sender_.output_state() == tcp_sender::state::silent)
        return abort(0);
    if (state_ == tcp_state::established) {
        enter(tcp_state::fin_wait1);
    } else {
        enter(tcp_state::last_ack);
        timers_.closing.start(last_ack_ticks);
    }
    sender_.finish();
    ack_now_ = true;
    output();
}

void tcp_socket::abort(uint32_t error) {
    if (state_ == tcp_state::closed)
        return;
    timers_.stop_all_but_closing();
    enter(tcp_state::closed);
    report_down(error);
}

void tcp_socket::report_down(uint32_t error) {
    if (std::exchange(down_, true))
        return;
    stop_listening();
    layer_.log(*this, "TCP-Dn", key());
    send_bound(socket_event_shutdown{.error = error});
}

bool tcp_socket::may_delete() {
    if (state_ == tcp_state::init || state_ == tcp_state::closed) {
        layer_.log(*this, "TCP-Clsd", key());
        return true;
    }
    if (state_ != tcp_state::time_wait)
        assertion_failed(lib_string("%s: TIMEWAIT ports=%i:%i, state=%i, ostate=%i", name(),
                                    local_port, remote_port, state_, sender_.output_state())
                             .c_str());
    released_ = true;
    layer_.add_lingering(*this);
    return false;
}

// ---- Timers

void tcp_socket::serial_timeout(context_t context) {
    switch (const auto timer = static_cast<tcp_timer>(context)) {
    case tcp_timer::persist:
    case tcp_timer::retransmission:
    case tcp_timer::stopwatch:
        if (!is_over())
            sender_.timeout(timer);
        return;
    case tcp_timer::closing:
        return on_closing_timeout();
    case tcp_timer::keep_alive:
        return on_keep_alive_timeout();
    }
}

void tcp_socket::on_closing_timeout() {
    if (!down_)
        return abort(sender_.buffered() ? socket_event_shutdown::lost : 0);
    if (state_ != tcp_state::closed)
        enter(tcp_state::closed);
    if (released_) {
        tcp_lingering::remove();
        layer_.send_bound(serial_event_close{this});
    }
}

void tcp_socket::start_keep_alive() {
    if (has_option(socket_option::keepalive))
        timers_.keep_alive.start(layer_.settings().keep_alive_for(priority()).ticks);
}

void tcp_socket::on_keep_alive_timeout() {
    if (state_ != tcp_state::established)
        return;
    if (missed_probes_ >= layer_.settings().keep_alive_for(priority()).misses)
        return abort(0);
    start_keep_alive();
    ++missed_probes_;
    transmit_ack(sender_.oldest() - 1);
}

} // namespace tarv_os
