// The server of a registration.
#pragma once

#include "common/protocol/sip/provider/sip_host.h"
#include "common/protocol/sip/sip_forward.h"

#include <deque>

namespace tarv_os {

// The configured server, or one that it has redirected the registration to.
class sip_reg_server {
public:
    const sip_socket_addr& configured() const { return configured_; }
    const sip_socket_addr& addr() const { return addr_; }
    const text& name() const { return name_; }

    void configure(const sip_socket_addr& addr, const text& name);
    // Stores the Contacts whose addresses are known without DNS. False: there is no Contact.
    bool redirect(const SIPMessage& response);
    void forget_redirections() { redirections_.clear(); }
    // Each alternative is tried once, the best one first, and then the configured server again.
    bool is_redirected() const { return redirected_ || !redirections_.empty(); }
    bool use_next(uint16_t default_port);                     // true: it has another address
    void found_at(const ip_addr& addr) { addr_.addr = addr; } // by multicast

private:
    bool use(const sip_socket_addr& addr, const text& name);

    sip_socket_addr configured_;
    text configured_name_;
    sip_socket_addr addr_;
    text name_;
    bool redirected_ = false;
    std::deque<sip_target_uri> redirections_; // not yet tried
};

} // namespace tarv_os
