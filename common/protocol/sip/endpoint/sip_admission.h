// Decides whether an endpoint's request is accepted.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_protocol.h"

#include <optional>

namespace tarv_os {

class sip_server_transaction;
struct sip_digest_check;

// Checks a request: an interface must serve it, the sender must belong to the domain, and usually
// the request needs the password of the endpoint. If a check returns false, the request has been
// answered, or will be answered later.
class sip_admission {
public:
    explicit sip_admission(sip_client& client) : client_(client) {}

    // Calls the three functions below. If a check fails, the endpoint of an unregistered peer is
    // deleted.
    bool admit(sip_server_transaction& tas, SIPMessage& request, const char* handler);
    // Finds the interface for the request, or answers 404, 403 or 407. `handler` is only used in
    // traces.
    bool require_interface(sip_server_transaction& tas, SIPMessage& request, const char* handler);
    // For a federation over TLS, asks DNS whether the sender belongs to its domain. The request is
    // handled again when DNS has answered.
    bool validate_calling_domain(sip_server_transaction& tas, SIPMessage& request);
    // If the endpoint has a password, the request must have valid credentials. A request without
    // them gets a challenge: 407 for INVITE, 401 for other methods. MESSAGE and PUBLISH need no
    // credentials if they come from the registered address of the phone.
    bool require_credentials(sip_server_transaction& tas, SIPMessage& request);
    // Checks a request within a call. Peers usually send no credentials in such a request, so it is
    // accepted from a known address of the peer. From other addresses, a registered endpoint needs
    // valid credentials; an unregistered endpoint must name both tags of the dialog, or gets 403.
    bool require_address_or_credentials(sip_server_transaction& tas, SIPMessage& request);

    // Finds the interface for the request, if the endpoint has none yet. Returns false if no
    // interface accepts the request, which then remains unanswered.
    bool find_interface(const sip_server_transaction& tas, const SIPMessage& request);

    // These functions only check the sender, and never answer the request.
    bool comes_from_phone(const sip_server_transaction& tas) const;
    // True for the addresses of the peer and its proxies.
    bool is_at_peer(const ip_addr& source, const sip_call* call) const;
    bool is_of_peer(const ip_addr& source, const SIPMessage& request) const;
    bool interface_accepts(const sip_server_transaction& tas) const;

    void sender_looked_up(sip_server_transaction& tas, const ip_addr& found);
    // True if requests from the endpoint's remote address may be attributed to the endpoint.
    bool trusts_remote_address() const;

private:
    sip_digest_check check_auth(const SIPMessage& request, const ip_addr& source) const;

    sip_client& client_;
    // An interface that registers accepts SUBSCRIBE from any sender, but other requests only from
    // its server. If such a SUBSCRIBE has created this endpoint, this is the address of the
    // subscriber.
    std::optional<ip_addr> watcher_;
};

} // namespace tarv_os
