// Whether an endpoint may act on a request.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_protocol.h"

#include <optional>

namespace tarv_os {

class sip_server_transaction;
struct sip_digest_check;

// Checks what a request of the peer must show: an interface that serves it, a domain that is its
// sender's, and the endpoint's password. Unless a line says else, a request that fails has been
// answered, or will be.
class sip_admission {
public:
    explicit sip_admission(sip_client& client) : client_(client) {}

    // The next three in a row. A passing peer that is turned away ends.
    bool admit(sip_server_transaction& tas, SIPMessage& request, const char* handler);
    // Finds the interface that serves it, else 404, 403 or 407. The name is that of the handler.
    bool require_interface(sip_server_transaction& tas, SIPMessage& request, const char* handler);
    // On a federation over TLS, DNS must confirm the sender; the handler then runs again.
    bool validate_calling_domain(sip_server_transaction& tas, SIPMessage& request);
    // With a password: that, else a challenge, 407 for an INVITE and 401 for others. Messages and
    // presence are believed without it if they come from the phone.
    bool require_credentials(sip_server_transaction& tas, SIPMessage& request);
    // For what belongs to a call, and peers are not used to signing: only a request from another
    // address needs that. A passing peer, who has no password, names the whole dialog there, or
    // gets 403.
    bool require_address_or_credentials(sip_server_transaction& tas, SIPMessage& request);

    // These answer nothing.
    bool comes_from_phone(const sip_server_transaction& tas) const; // where it has registered
    bool is_at_peer(const ip_addr& source, const sip_call* call = nullptr) const; // or on its way
    bool is_of_peer(const ip_addr& source, const SIPMessage& request) const;
    bool find_interface(const sip_server_transaction& tas, const SIPMessage& request);
    bool interface_takes(const sip_server_transaction& tas) const;

    void sender_looked_up(sip_server_transaction& tas, const ip_addr& found);
    // Whether requests from its remote address may be taken for its own.
    bool trusts_remote_address() const;

private:
    sip_digest_check check_auth(const SIPMessage& request, const ip_addr& source) const;

    sip_client& client_;
    // An interface that registers lets anybody subscribe, but takes all else from its server only.
    // This is the sender of the SUBSCRIBE by which the endpoint came to such an interface.
    std::optional<ip_addr> watcher_;
};

} // namespace tarv_os
