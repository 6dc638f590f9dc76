// Decides whether an endpoint's request is accepted.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_protocol.h"

#include <optional>

namespace tarv_os {

class sip_server_transaction;
struct sip_digest_check;

// A request needs an interface that serves it, a domain that belongs to its sender, and the
// endpoint's password. Unless stated otherwise, a request that fails has been answered, or will be.
class sip_admission {
public:
    explicit sip_admission(sip_client& client) : client_(client) {}

    // Makes the next three checks. If a passing peer fails them, its endpoint ends.
    bool admit(sip_server_transaction& tas, SIPMessage& request, const char* handler);
    // Finds the interface that serves the request, else answers 404, 403 or 407. `handler` is the
    // handler's name for the trace.
    bool require_interface(sip_server_transaction& tas, SIPMessage& request, const char* handler);
    // On a federation over TLS, DNS must confirm the sender; the handler then runs again.
    bool validate_calling_domain(sip_server_transaction& tas, SIPMessage& request);
    // If the endpoint has a password, the request must be signed with it. Otherwise it is
    // challenged: by 407 for an INVITE, by 401 for others. MESSAGE and PUBLISH needn't be signed if
    // they come from the phone's registered address.
    bool require_credentials(sip_server_transaction& tas, SIPMessage& request);
    // For requests within a call, which peers usually don't sign. Only a request from another
    // address must be signed. A passing peer has no password: from there it must name both tags of
    // the dialog, or gets 403.
    bool require_address_or_credentials(sip_server_transaction& tas, SIPMessage& request);

    // These send no response.
    bool comes_from_phone(const sip_server_transaction& tas) const; // from its registered address
    bool is_at_peer(const ip_addr& source, const sip_call* call = nullptr) const; // or its proxies
    bool is_of_peer(const ip_addr& source, const SIPMessage& request) const;
    bool find_interface(const sip_server_transaction& tas, const SIPMessage& request);
    bool interface_accepts(const sip_server_transaction& tas) const;

    void sender_looked_up(sip_server_transaction& tas, const ip_addr& found);
    // Whether requests from its remote address are attributed to this endpoint.
    bool trusts_remote_address() const;

private:
    sip_digest_check check_auth(const SIPMessage& request, const ip_addr& source) const;

    sip_client& client_;
    // An interface that registers accepts SUBSCRIBE from anybody, but all else only from its
    // server. This is the sender of the SUBSCRIBE that brought the endpoint to such an interface.
    std::optional<ip_addr> watcher_;
};

} // namespace tarv_os
