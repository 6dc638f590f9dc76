// An IP stack whose peers the test plays, for tests and measurements without a script.
//
//     modman::start_cmdline("test_fake_network NET"); // or as a member: fake_network net{"NET"};
//     net.datagram({phone, 5060}, "OPTIONS ...");
//     for (const auto& message : net.take_sent()) ...
//
// Each call returns after everything it caused has been handled.
#pragma once

#include "common/lib/certificate_names.h"
#include "common/lib/str.h"
#include "common/os/module.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/inet/socket.h"
#include "common/protocol/sip/transport/sip_protocol.h"

#include <map>

namespace tarv_os {

class fake_network;

class fake_socket final : public socket {
public:
    fake_socket(fake_network& network, const char* name) : socket(name), network_(network) {}

    // Makes the peer of a connection send data. The functions below make it close its side, or
    // fail.
    void receive(std::string_view bytes) {
        arrived_ += bytes;
        deliver();
        serial_queue_run();
    }
    void close() {
        closed_ = true;
        receive({});
    }
    void reset() {
        end();
        serial_queue_run();
    }
    // Accepts a connection that waits because `servers_answer` is false.
    void answer(const certificate_names& server = {}) {
        connected(server);
        serial_queue_run();
    }

    // Names of the events that the user has sent, except data: "SOCKET_BIND SOCKET_CONNECT ".
    std::string requests;
    text local_cert_name;
    bool reads = true; // if false, the peer doesn't read, and sent data waits

private:
    friend class fake_network;

    void serial_event(serial*, event& e) override;
    void on_bind(socket_event_bind& e);
    void on_connect(socket_event_connect& e);
    void on_accept(socket_event_accept& e);
    void on_send(socket_event_send& e);
    void on_sendto(socket_event_sendto& e);
    void on_recv(socket_event_recv& e) {
        asked_ = e.count;
        deliver();
    }
    void on_shutdown(socket_event_shutdown&);

    void connected(const certificate_names& server) {
        send_bound(
            socket_event_connect_complete{server.common_name, server.dns_names, server.ip_names});
    }
    void deliver() {
        const std::string_view rest = std::string_view(arrived_).substr(delivered_);
        if (!asked_ || (rest.empty() && !closed_))
            return;
        const std::string_view piece = rest.substr(0, std::exchange(asked_, 0));
        send_bound(piece.empty() ? socket_event_recv_result{{}, socket_event_recv_result::closed}
                                 : socket_event_recv_result{packet(piece)});
        delivered_ += piece.size();
        if (delivered_ == arrived_.size())
            arrived_.erase(0, std::exchange(delivered_, 0));
    }
    void end() {
        if (!std::exchange(ended_, true))
            send_bound(socket_event_shutdown{});
    }

    fake_network& network_;
    bool datagrams_ = false;
    std::string arrived_;
    size_t delivered_ = 0;
    size_t asked_ = 0;
    bool closed_ = false;
    bool ended_ = false;
};

class fake_network final : public socket_provider, public module_entity {
public:
    struct message {
        sip_socket_addr to;
        uint16_t from_port = 0;
        std::string data;
        serial_ptr<fake_socket> socket;
    };

    explicit fake_network(const char* name) : socket_provider("NET"), module_entity(name) {}
    explicit fake_network(arguments args) : fake_network(args[0]) {}

    ip_addr own_addr = ip_addr::v4(10, 0, 0, 1);
    ip_addr mask = str::to_ip("ffff:ffff:ffff:ffff:ffff:ffff:ffff:ff00").address;
    bool tls = false;               // true: reports that it is a TLS provider; nothing is encrypted
    bool routes_unspecified = true; // if false, there is no local address for 0.0.0.0
    bool servers_answer = true;     // if false, a new connection waits for answer() or reset()
    bool sockets_linger = false;    // if true, a socket waits for reset() after a shutdown
    certificate_names server;       // certificate that all servers present
    serial_ptr<fake_socket> newest; // the socket created last

    // Sends a datagram to our address unless `to` gives another one. The datagram is lost if no
    // socket has the port.
    void datagram(const sip_socket_addr& from, std::string_view data,
                  sip_socket_addr to = {.port = sip_default_port()}) {
        if (fake_socket* bound = port_socket(to.port))
            bound->send_bound(socket_event_recvfrom_result{
                .src_addr = from.addr,
                .dst_addr = ip_addr_is_unspecified(to.addr) ? own_addr : to.addr,
                .src_port = from.port,
                .dst_port = to.port,
                .data = packet(data)});
        serial_queue_run();
    }

    // Connects a peer. Returns the socket that accepts the connection, or null if the connection is
    // refused.
    serial_ptr<fake_socket> connect(const sip_socket_addr& from, uint16_t port = sip_default_port(),
                                    const certificate_names& client = {}) {
        offer_ = {from, client};
        if (fake_socket* listener = port_socket(port))
            listener->send_bound(socket_event_listen_result{own_addr, port, from.addr, from.port});
        serial_queue_run();
        return offer_.taker;
    }

    std::vector<message> take_sent() { // returns everything that was sent since the last call
        serial_queue_run();
        return std::exchange(sent_, {});
    }
    fake_socket* port_socket(uint16_t port) const {
        const auto found = ports_.find(port);
        return found == ports_.end() ? nullptr : found->second.get();
    }
    size_t socket_count() const { return sockets_.size(); }

    serial* get_serial() override { return this; }
    bool is_tls() const override { return tls; }
    socket* create_socket(socket_type type, uint32_t options, serial& user, context_t context,
                          const char* name, bool) override {
        auto made = std::make_unique<fake_socket>(*this, name);
        made->datagrams_ = type != socket_type::stream;
        made->options = options;
        made->bind(user, context);
        newest = made.get();
        sockets_[newest] = std::move(made);
        return newest;
    }

private:
    friend class fake_socket;

    void serial_event(serial*, event& e) override {
        if (auto* close = e.as<serial_event_close>()) {
            sockets_.erase(close->closing);
        } else if (auto* route = e.as<socket_event_get_local_addr>()) {
            route->addr =
                routes_unspecified || !ip_addr_is_any(route->remote_addr) ? own_addr : ip_addr{};
            route->mask = mask;
        } else if (auto* local = e.as<socket_event_addr_check_local>()) {
            local->result = ip_addr_match_mask(local->addr, own_addr, mask);
        } else if (auto* inside = e.as<socket_event_addr_check_private>()) {
            inside->result = ip_addr_match_mask(inside->addr, own_addr, mask);
        } else if (auto* own = e.as<socket_event_addr_check_local_host>()) {
            own->result = own->addr == own_addr;
        }
    }

    struct {
        sip_socket_addr from;
        certificate_names client;
        serial_ptr<fake_socket> taker;
    } offer_;
    std::map<const serial*, std::unique_ptr<fake_socket>> sockets_;
    std::map<uint16_t, serial_ptr<fake_socket>> ports_; // first socket bound to each port
    std::vector<message> sent_;
    uint16_t next_port_ = 40000;
};

inline module_of<fake_network> fake_network_kind("test_fake_network");

inline void fake_socket::serial_event(serial*, event& e) {
    if (ended_ ||
        dispatch<&fake_socket::on_send, &fake_socket::on_sendto, &fake_socket::on_recv>(*this, e))
        return;
    requests += lib_string("%s ", e.type()->name);
    dispatch<&fake_socket::on_bind, &fake_socket::on_connect, &fake_socket::on_accept,
             &fake_socket::on_shutdown>(*this, e);
}

inline void fake_socket::on_bind(socket_event_bind& e) {
    local_addr = network_.own_addr;
    local_port = e.port ? e.port : network_.next_port_++;
    if (!network_.port_socket(local_port))
        network_.ports_[local_port] = this;
    send_bound(socket_event_bind_result{local_addr, local_port});
}

inline void fake_socket::on_connect(socket_event_connect& e) {
    local_addr = network_.own_addr;
    local_port = local_port ? local_port : network_.next_port_++;
    remote_addr = e.addr;
    remote_port = e.port;
    local_cert_name = e.local_cert_name;
    if (datagrams_ || network_.servers_answer)
        connected(network_.server);
}

inline void fake_socket::on_accept(socket_event_accept& e) {
    auto& [from, client, taker] = network_.offer_;
    taker = alive_as<fake_socket>(e.socket);
    if (!taker)
        return;
    taker->local_addr = local_addr;
    taker->local_port = local_port;
    taker->remote_addr = from.addr;
    taker->remote_port = from.port;
    taker->local_cert_name = e.local_cert_name;
    taker->send_bound(socket_event_accept_complete{.remote_cert_name = client.common_name,
                                                   .dns_names = client.dns_names,
                                                   .ip_addresses = client.ip_names});
}

inline void fake_socket::on_shutdown(socket_event_shutdown&) {
    if (!network_.sockets_linger)
        end();
}

inline void fake_socket::on_send(socket_event_send& e) {
    network_.sent_.push_back({{remote_addr, remote_port}, local_port, e.data.str(), this});
    if (reads)
        send_bound(socket_event_send_result{});
}

inline void fake_socket::on_sendto(socket_event_sendto& e) {
    network_.sent_.push_back({{e.addr, e.port}, local_port, e.data.str(), this});
}

} // namespace tarv_os
