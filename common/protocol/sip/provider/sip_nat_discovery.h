// Detects the type of NAT between a SIP module and the outside.
#pragma once

#include "common/media/stun_client.h"
#include "common/protocol/sip/transport/sip_protocol.h"

namespace tarv_os {

class sip_provider;

class sip_nat_discovery {
public:
    // Call this after the provider has found its sockets.
    explicit sip_nat_discovery(sip_provider& provider);

    // Does nothing if the type is known. If the result is "blocked", the other server is tried
    // next, or a new one that was given while the discovery was running.
    void start(const sip_socket_addr& stun_server, const sip_socket_addr& reserve = {});
    void on_result(const stun_event_discovery_result& found);
    stun_nat_type type() const { return type_; }
    void set_trace(bool on) { client_->trace = on; }

private:
    sip_provider& provider_;
    std::unique_ptr<stun_client> client_;
    stun_nat_type type_ = stun_nat_type::unknown;
    std::optional<sip_socket_addr> asked_; // set while a discovery is running
    sip_socket_addr reserve_;
    bool alarm_ = false;
};

} // namespace tarv_os
