// Finds the address for the host name in a URI, by SRV records or else by address records (RFC
// 3263).
#pragma once

#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

struct sip_lookup_rules {
    // Unified-communications servers have other SRV names. This type says when these names are
    // tried, over TCP and TLS.
    enum class second_service : uint8_t { after_name_error, after_any_failure };

    second_service second = second_service::after_any_failure;
    bool federation = false;
    bool recursion = true;
};

// Sends the first query. The answer goes to dns_result() of the owner, with the host name in its
// context. Returns false if no answer will come.
bool sip_begin_lookup(sip_provider& provider, serial& owner, str::view host, bool recursion);

// Handles an answer. Returns none if another query was sent for the same owner, an unspecified
// address if the lookup has failed, or the address that was found. The result is also cached.
std::optional<sip_socket_addr> sip_continue_lookup(sip_provider& provider,
                                                   const dns_event_query_result& answer,
                                                   const sip_dns_query_context& query,
                                                   const sip_lookup_rules& rules);

} // namespace tarv_os
