// A stream socket: one connection with its states, or a listener.
//
// tcp_socket.cpp handles events of the user and the timers, tcp_input.cpp received segments.
#pragma once

#include "common/protocol/inet/core/ip_socket.h"
#include "common/protocol/inet/tcp/tcp_layer.h"
#include "common/protocol/inet/tcp/tcp_listener.h"
#include "common/protocol/inet/tcp/tcp_receiver.h"
#include "common/protocol/inet/tcp/tcp_sender.h"
#include "common/protocol/inet/tcp/tcp_state.h"

namespace tarv_os {

class tcp_socket final : public ip_socket, public tcp_lingering, tcp_sender::link {
public:
    static void describe(const void* object, packet& into);
    MEM_CLASS_DESCRIBED(tcp_socket, "tcp_socket", describe)

    tcp_socket(tcp_layer& layer, uint32_t options, const char* name, bool trace);

    bool may_delete() override;

    void input(tcp_segment segment);
    void accept_connection(const tcp_data& request, tcp_listener::reply when);
    void abort(uint32_t error); // ends the connection without sending anything to the peer

    tcp_state state() const { return state_; }
    bool only_lingers() const { return released_; }
    // True if the SYN comes from a client that reuses its port, so that the old connection may end.
    bool may_be_replaced_by(const tcp_header& syn) const;
    tcp_listener& listener() { return listener_; }

private:
    // ---- Events from the user
    void serial_event(serial* sender, event& e) override;
    void on_connect(socket_event_connect& e);
    void on_bind(socket_event_bind& e);
    void on_bind_if(socket_event_bind_if& e);
    void on_listen(socket_event_listen&);
    void on_listen_cancel(socket_event_listen_cancel&);
    void on_accept(socket_event_accept& e) { accept(e.socket, tcp_listener::reply::now); }
    void on_assign(socket_event_listen_assign& e) { accept(e.socket, tcp_listener::reply::later); }
    void on_shutdown(socket_event_shutdown& e);
    void on_send(socket_event_send& e);
    void on_recv(socket_event_recv& e);
    void accept(const serial* named, tcp_listener::reply when);
    bool is_fresh() const;
    bool needs_no_nat_to(const ip_addr& peer) const;
    void stop_listening();
    void deliver();
    void report_down(uint32_t error);

    // ---- Timers
    void serial_timeout(context_t context) override;
    void on_closing_timeout();
    void on_keep_alive_timeout();
    void start_keep_alive();

    // ---- Incoming segments
    void input_by_state(tcp_segment& segment);
    void input_syn_sent(tcp_segment& segment);
    void input_syn_received(tcp_segment& segment);
    void input_synchronised(tcp_segment& segment);
    void on_ack(const tcp_segment& segment);
    void on_data(tcp_segment& segment);
    void update_closing_state();
    void establish();
    void enter_time_wait();
    void reset(const tcp_segment& segment);

    // ---- Outgoing segments
    void open_sender();
    void output();
    void transmit(tcp_segment segment, sending how) override;
    void transmit_ack(tcp_seq seq) override;
    void fill_in_receiver(tcp_segment& segment);
    bool owes_ack() const override { return ack_now_; }
    void has_room() override { send_bound(socket_event_send_result{}); }
    void peer_is_lost() override { abort(socket_event_shutdown::lost); }

    void enter(tcp_state state);
    bool is_over() const { return state_ == tcp_state::closed || state_ == tcp_state::time_wait; }

    tcp_layer& layer_;
    tcp_state state_ = tcp_state::init;
    tcp_timers timers_{*this};
    tcp_sender sender_;
    tcp_receiver receiver_;
    tcp_listener listener_;

    int first_segment_size_ = 0; // segment size before the peer has announced its limit
    int missed_probes_ = 0;
    bool passive_ = false;
    bool ack_now_ = false;
    bool in_input_ = false; // while true, output waits, so that one segment answers everything
    bool output_deferred_ = false;
    bool shut_down_by_user_ = false;
    bool down_ = false;     // the user has been notified
    bool released_ = false; // the user has closed the socket
};

} // namespace tarv_os
