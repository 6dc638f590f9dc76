// The public address of a UDP port behind NAT.
#pragma once

#include "common/lib/packet.h"
#include "common/os/timer.h"
#include "common/protocol/sip/transport/sip_protocol.h"

#include <optional>

namespace tarv_os {

// Asks a STUN server, or a second one when the first stays silent, and asks again every two
// minutes, which also keeps the mapping open. A member of the transport whose port it maps.
class sip_nat_mapping {
public:
    class port {
    public:
        virtual sip_socket_addr port_to_map() const = 0; // port 0: none, or not yet
        virtual void send_datagram(const sip_socket_addr& to, packet data) = 0;

    protected:
        ~port() = default;
    };

    // The owner passes the timer events with that context to on_timeout().
    sip_nat_mapping(port& mapped, serial& owner, context_t timer_context, const trace_switch& note);

    // Also starts. Does nothing without a first address. Port 0 means the STUN port.
    void set_stun_servers(const sip_socket_addr& first, const sip_socket_addr& second);
    std::optional<sip_socket_addr> server() const; // the one in use

    void start(); // unless it is running already, or has no server or port
    void stop() { timer_.stop(); }
    void on_timeout();
    // False for a datagram that isn't from the server in use.
    bool on_datagram(const sip_socket_addr& source, const packet& data);

    const sip_socket_addr& mapped() const { return mapped_; } // port 0: none is known
    bool failed() const { return failed_; }                   // no server answered the last time

private:
    void ask();

    port& port_;
    serial& owner_;
    const trace_switch& note_;
    std::array<sip_socket_addr, 2> servers_;
    size_t in_use_ = 0;
    sip_socket_addr mapped_;
    p_timer timer_;
    packet request_;
    unsigned unanswered_ = 0; // requests to the server in use; 0: no answer is expected
    bool failed_ = false;
};

} // namespace tarv_os
