// Resolves the host name in a URI: by its SRV records, else by its address records (RFC 3263).
#pragma once

#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

struct sip_lookup_rules {
    // When to try the SRV names of unified-communications servers, over TCP and TLS.
    enum class second_service : uint8_t { after_name_error, after_any_failure };

    second_service second = second_service::after_any_failure;
    bool federation = false;
    bool recursion = true;
};

// Sends the first query. Its answer goes to dns_result() of the owner, with the host as the name in
// its context. False: no answer will come.
bool sip_begin_lookup(sip_provider& provider, serial& owner, str::view host, bool recursion = true);

// Handles an answer. Returns none if a further query was sent, with the same owner and waiting
// transaction, and an unspecified address if the lookup has failed. The cache stores the results.
std::optional<sip_socket_addr> sip_continue_lookup(sip_provider& provider,
                                                   const dns_event_query_result& answer,
                                                   const sip_dns_query_context& query,
                                                   const sip_lookup_rules& rules);

} // namespace tarv_os
