// The server of a registration.
#pragma once

#include "common/protocol/sip/provider/sip_host.h"
#include "common/protocol/sip/sip_forward.h"

#include <deque>

namespace tarv_os {

// The configured server, or another one to which that server has redirected us.
class sip_reg_server {
public:
    const sip_socket_addr& configured() const { return configured_; }
    const sip_socket_addr& addr() const { return addr_; }
    const text& name() const { return name_; }

    void configure(const sip_socket_addr& addr, const text& name);
    // Stores the servers in the response, if their addresses are known without DNS. Returns false
    // if the response names none.
    bool redirect(const SIPMessage& response);
    void forget_redirections() { redirections_.clear(); }
    // Redirections are tried once, the best one first. After that, the configured server is used
    // again.
    bool is_redirected() const { return redirected_ || !redirections_.empty(); }
    bool use_next(uint16_t default_port); // returns true if the address has changed
    // Stores the address of a server that has answered a multicast request.
    void found_at(const ip_addr& addr) { addr_.addr = addr; }

private:
    bool use(const sip_socket_addr& addr, const text& name);

    sip_socket_addr configured_;
    text configured_name_;
    sip_socket_addr addr_;
    text name_;
    bool redirected_ = false;
    std::deque<sip_target_uri> redirections_; // servers that haven't been tried yet
};

} // namespace tarv_os
