// Services for calls with endpoints that are registered here. A call's signaling identifies an
// endpoint by the reference of its registration.
#pragma once

#include "common/lib/crypto/replay_guard.h"
#include "common/protocol/h323/gatekeeper/admission_ring.h"
#include "common/protocol/h323/gatekeeper/client_table.h"

namespace tarv_os {

// Data of a registered endpoint, for a call with it.
struct gk_peer {
    context_t reference = 0;
    bool same_vendor = false;
    uint8_t version = 0;
    h235_credentials credentials;
    transport_address address;
    bool tls = false;
    h323_socket* connection = nullptr; // for calls to the endpoint; may be null
};

class endpoint_calls {
public:
    endpoint_calls(h323& provider, client_table& clients)
        : provider_(provider), clients_(clients) {}

    // Call before the SETUP arrives, so that caller() can identify its sender. `replayed`: the same
    // signed request has been received before.
    bool admit(const ras::call_names& call, const h323_ras_client& client, bool replayed);
    using signature_check = std::function<std::string(byte_view key)>; // the signature, if valid
    // Identifies the endpoint that sent a SETUP. If the endpoint has a password, a SETUP from
    // another host must be signed. Endpoints of other vendors needn't sign, and may call from a
    // second address. If the admission request or the SETUP is a replay, the SETUP must come from
    // the endpoint's own host.
    std::optional<gk_peer> caller(const h323_signaling& signaling, const guid& call_id,
                                  h323_socket& connection, const signature_check& setup);

    std::optional<gk_peer> peer(const h323_signaling& signaling, context_t reference) const;
    void attach(const h323_signaling& signaling, context_t reference, h323_socket& connection);
    // Checks whether an endpoint is still there, after a call to it has failed.
    void poll(const h323_signaling& signaling, context_t reference);

private:
    gk_peer describe(const h323_ras_client& client) const;
    void attach(h323_ras_client& client, h323_socket& connection);

    h323& provider_;
    client_table& clients_;
    admission_ring admitted_;
    replay_guard setup_proofs_;
};

} // namespace tarv_os
