// The DNS queries of a SIP module.
#pragma once

#include "common/os/memory.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/inet/dns_event.h"

#include <unordered_map>

namespace tarv_os {

class sip_provider;

// Data that are kept for the owner until its DNS query is answered.
struct sip_dns_query_context {
    MEM_CLASS(sip_dns_query_context, "sip_dns_query_context")

    serial_ref owner; // owner of the query; must be a sip_dns_asker
    std::string name; // the queried name, or for an interface the configured one
    dns_type qtype = dns_type::a;
    uint16_t port = 0;       // port for the addresses found by an A query
    uint16_t priority = 0;   // priority for the addresses found by an A query
    unsigned host_index = 0; // for an interface, the index of the configured host
    // For an interface, the number of the lookup; otherwise, the number of SRV names tried before.
    unsigned request_num = 0;
    serial_ref waiting; // server transaction that waits until its sender has been verified
};

// The interface for owners of DNS queries: interfaces, calls and endpoints.
class sip_dns_asker {
public:
    virtual void dns_result(const dns_event_query_result& answer,
                            const sip_dns_query_context& query) = 0;
    virtual bool awaits_dns() const { return true; }

protected:
    ~sip_dns_asker() = default;
};

class sip_dns {
public:
    explicit sip_dns(sip_provider& provider) : provider_(provider) {}

    void use(serial* resolver) { resolver_ = resolver; }
    // Sends a query. The answer goes to the owner in the context, if that still exists. Returns
    // false if there is no resolver; then no answer comes.
    bool ask(str::view name, const sip_dns_query_context& context, bool recursion = true);
    void on_result(const dns_event_query_result& answer);

private:
    sip_provider& provider_;
    serial_ref resolver_;
    std::unordered_map<context_t, std::unique_ptr<sip_dns_query_context>> queries_;
    context_t last_query_ = 0;
};

} // namespace tarv_os
