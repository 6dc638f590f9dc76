// From the host name in a URI to an address: by its SRV records, else by its own (RFC 3263).
#pragma once

#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

struct sip_lookup_rules {
    // When the SRV names of unified-communications servers are tried, on TCP and TLS.
    enum class second_service : uint8_t { after_name_error, after_any_failure };

    second_service second = second_service::after_any_failure;
    bool federation = false;
    bool recursion = true;
};

// Sends the first query. Its answer goes to dns_result() of the owner, with the host as the name in
// its context. False: no answer will come.
bool sip_begin_lookup(sip_provider& provider, serial& owner, str::view host, bool recursion = true);

// Takes an answer. Gives none when a further query has left, with the same owner and waiting
// transaction; an unspecified address when the lookup has failed. What it finds enters the cache.
std::optional<sip_socket_addr> sip_continue_lookup(sip_provider& provider,
                                                   const dns_event_query_result& answer,
                                                   const sip_dns_query_context& query,
                                                   const sip_lookup_rules& rules);

} // namespace tarv_os
