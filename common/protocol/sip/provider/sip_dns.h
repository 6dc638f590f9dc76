// The DNS queries of a SIP module.
#pragma once

#include "common/os/memory.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/inet/dns_event.h"

#include <unordered_map>

namespace tarv_os {

class sip_provider;

// Data that the owner of a DNS query needs for the answer.
struct sip_dns_query_context {
    MEM_CLASS(sip_dns_query_context, "sip_dns_query_context")

    serial_ref owner; // a sip_dns_asker
    std::string name; // for the owner; an interface stores the name that it asked for
    dns_type qtype = dns_type::a;
    uint16_t port = 0;        // for the addresses of an A answer
    uint16_t priority = 0;    // likewise
    unsigned host_index = 0;  // which of an interface's hosts
    unsigned request_num = 0; // an interface's lookup; for others, the SRV names tried before
    serial_ref waiting;       // the server transaction whose sender is being checked
};

// Implemented by interfaces, calls and endpoints.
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
    // The answer goes to the context's owner, unless that has been deleted. False without a
    // resolver: no answer will come.
    bool ask(str::view name, const sip_dns_query_context& context, bool recursion = true);
    void on_result(const dns_event_query_result& answer);

private:
    sip_provider& provider_;
    serial_ref resolver_;
    std::unordered_map<context_t, std::unique_ptr<sip_dns_query_context>> queries_;
    context_t last_query_ = 0;
};

} // namespace tarv_os
