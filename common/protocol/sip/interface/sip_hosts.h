// The servers that are configured for an interface.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/sip/provider/sip_host.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

struct sip_dns_query_context;

// A proxy with three alternatives, and a STUN server. Their names are looked up (RFC 3263), and
// looked up again when the answers have expired.
class sip_hosts {
public:
    // `timer` is the context of timer events that the interface forwards.
    sip_hosts(sip_signaling& sig_app, context_t timer);

    void set_proxies(const std::array<str::view, 4>& names);
    void set_default_proxy(); // uses the address or domain of the interface
    void set_stun_server(str::view name);

    void look_up(); // looks up all names now, and from now on whenever they expire
    void refresh(); // call this when the timer has expired
    void stop();
    void dns_result(const dns_event_query_result& answer, const sip_dns_query_context& query);
    bool looking_up() const;
    bool looking_up_registrars() const; // true if the servers for registration are being looked up

    const std::array<sip_host, 4>& proxies() const { return proxies_; }
    const sip_host& stun_server() const { return stun_server_; }
    bool has_proxy_at(const ip_addr& addr) const;
    void set_failed(const sip_socket_addr& proxy, bool failed);

private:
    static constexpr unsigned stun_index = 4; // indexes below this one stand for the proxies

    // The DNS queries for one host. Each lookup has its own number, so that answers to an earlier
    // lookup are recognised and ignored.
    struct lookup {
        unsigned number = 0;
        unsigned open_queries = 0;
    };

    sip_host& host_at(unsigned index);
    uint16_t default_port_of(unsigned index) const;
    void set_host(unsigned index, str::view configured);
    void look_up_due();
    void query_dns(unsigned index);
    void send_query(sip_dns_query_context query);
    void on_found(unsigned index, const sip_srv_targets& found);
    void on_failed(unsigned index, str::view host_name, tarv_os::dns_result result);

    sip_signaling& sig_app_;
    sip_provider& provider_;
    std::array<sip_host, 4> proxies_;
    sip_host stun_server_;
    std::array<lookup, stun_index + 1> lookups_;
    bool refreshes_ = false; // true while the timer for the next lookup runs
    bool alarm_ = false;
    sys_timer timer_;
};

} // namespace tarv_os
