// A network in memory that connects the sockets of several hosts, for tests and measurements in
// which modules communicate.
//
//     memory_network net;
//     net.add_host("NET_A", ip_addr::v4(192, 0, 2, 1)); // the socket provider for start lines
//     net.add_host("NET_B", ip_addr::v4(192, 0, 2, 2));
//     net.fate = [](const memory_datagram& d) { return d.to.port == 5004 ? lost : arrives; };
//
// The sockets behave like those of the IP stack. Data is on its way immediately and arrives when
// the event queue runs. No timers or kernel services are used.
#pragma once

#include "common/os/module.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/inet/socket.h"
#include "test/unit/rig/memory/delayed_arrivals.h"

#include <deque>

namespace tarv_os {

class memory_network;
class memory_socket;

struct memory_endpoint {
    ip_addr addr;
    uint16_t port = 0;
    friend auto operator<=>(const memory_endpoint&, const memory_endpoint&) = default;
};

// A datagram, or the data that one SOCKET_SEND has put on a connection.
struct memory_datagram {
    memory_endpoint from, to;
    packet data;
};

enum class datagram_fate { arrives, lost, duplicated, reordered /* by the next that arrives */ };

// A socket provider with one address. Two providers may have the same address, like TCP and TLS on
// one device.
class memory_host final : public socket_provider, public module_entity {
public:
    explicit memory_host(arguments args);
    ~memory_host() override;

    const ip_addr& addr() const { return addr_; }
    void drop(const serial* socket); // closes it in any state, as when a process ends
    size_t socket_count() const { return sockets_.size(); }

    bool tls = false;      // true: reports that it is a TLS provider; nothing is encrypted
    text certificate_name; // certificate name that the peers of its connections see
    packet certificate_dns_name, certificate_address; // further names that its clients see
    bool certificate_trusted = true;
    ip_addr mask; // mask of the network around the host: /24 or /120

    serial* get_serial() override { return this; }
    bool is_tls() const override { return tls; }
    socket* create_socket(socket_type type, uint32_t options, serial& user, context_t context,
                          const char* name, bool trace) override;

private:
    friend class memory_network;
    void serial_event(serial* sender, event& e) override;

    memory_network* network_ = nullptr;
    ip_addr addr_;
    std::map<const serial*, std::unique_ptr<memory_socket>> sockets_;
};

// A network in memory. Owns its hosts, and must outlive the modules that use them.
class memory_network {
public:
    memory_network();
    ~memory_network();

    memory_host& add_host(const char* instance_name, const ip_addr& addr);

    // Decides what happens to each datagram, and may change it. By default all datagrams arrive.
    std::function<datagram_fate(memory_datagram&)> fate;
    // Called with all data that is sent on connections, which it may change.
    std::function<void(memory_datagram&)> watch_streams;
    // If true, connections no longer report that sent data has left, so senders must wait.
    bool is_jammed = false;
    // Limits the bytes that a receiver gets at once, if it accepts partial data.
    int largest_piece = INT32_MAX;
    // Returns how many ticks data needs from one host to another. This must be the same for all
    // data between the two, so that nothing is overtaken. By default data arrives at once. Needs a
    // running_time.
    std::function<uint32_t(const ip_addr& from, const ip_addr& to)> delay;

    // Delivers a datagram from any sender, bypassing `fate`.
    void deliver(const memory_datagram& datagram);

    // An unplugged host sends and receives nothing, and loses its connections.
    void unplug(const ip_addr& host);
    void plug_in(const ip_addr& host);

private:
    friend class memory_socket;
    struct port_key {
        bool stream;
        memory_endpoint at;
        friend auto operator<=>(const port_key&, const port_key&) = default;
    };

    void carry(memory_datagram datagram);
    // Does something when data has gone from one host to the other or, with 2 `ways`, there and
    // back.
    void after_ways(uint32_t ways, const ip_addr& from, const ip_addr& to,
                    std::function<void()> happens);
    bool joins(const ip_addr& one, const ip_addr& other) const;
    uint16_t free_port(socket_type type, const ip_addr& host);
    memory_socket* listener_at(const memory_endpoint& at) const;

    // Sockets by their ports; they add and remove themselves.
    std::multimap<port_key, memory_socket*> bound_;
    std::vector<memory_datagram> overtaken_;
    delayed_arrivals under_way_;
    std::vector<ip_addr> unplugged_;
    std::map<std::pair<ip_addr, socket_type>, uint16_t> last_port_;
    std::vector<std::unique_ptr<memory_host>> hosts_;
};

// The test's own end of a connection, or its own datagram port. Each call returns after everything
// it caused has been handled.
class memory_peer final : public serial {
public:
    explicit memory_peer(memory_host& host) : serial("PEER"), host_(host) {}
    ~memory_peer() override;

    void bind_datagrams(uint16_t port);
    void send_to(const memory_endpoint& to, std::string_view data);
    // Returns the datagrams received since the last call.
    std::vector<memory_datagram> take_datagrams();

    bool connect(const memory_endpoint& to); // returns false if the connection is refused
    void listen(uint16_t port);              // accepts a connection whenever there is none
    void write(std::string_view bytes);
    std::string read(); // returns everything received since the last call
    void close();       // ends sending; the other side may still send
    void reset();
    // True until the other side closes or resets the connection.
    bool connected() const { return connected_; }

private:
    void serial_event(serial* sender, event& e) override;
    void open(serial_ptr<socket>& which, socket_type type);
    void send_request(event e);

    memory_host& host_;
    serial_ptr<socket> socket_, listener_;
    bool connected_ = false;
    std::string received_;
    std::vector<memory_datagram> datagrams_;
};

} // namespace tarv_os
