// What calls need of the endpoints that are registered here. The call's signaling names an endpoint
// by the reference of its registration.
#pragma once

#include "common/protocol/h323/gatekeeper/admission_ring.h"
#include "common/protocol/h323/gatekeeper/client_table.h"

namespace tarv_os {

// What a call must know of a registered endpoint at its other end.
struct gk_peer {
    context_t reference = 0;
    bool own_make = false;
    uint8_t version = 0;
    h235_credentials credentials;
    transport_address address;
    bool tls = false;
    h323_socket* connection = nullptr; // the one that its calls take, if it has one
};

// A part of the gatekeeper.
class endpoint_calls {
public:
    endpoint_calls(h323& provider, client_table& clients)
        : provider_(provider), clients_(clients) {}

    // Before its SETUP, by which it is then known.
    bool admit(const ras::call_names& call, const h323_ras_client& client);
    // From another host than the endpoint's it must be signed, where there is a password. Endpoints
    // of other makes needn't sign their calls, and may place them from a second address.
    using is_signed = std::function<bool(byte_view key)>;
    std::optional<gk_peer> caller(const h323_signaling& signaling, const guid& call_id,
                                  h323_socket& connection, const is_signed& setup);

    std::optional<gk_peer> peer(const h323_signaling& signaling, context_t reference) const;
    void attach(const h323_signaling& signaling, context_t reference, h323_socket& connection);
    void poll(const h323_signaling& signaling, context_t reference); // a call has found no way

private:
    gk_peer describe(const h323_ras_client& client) const;
    void attach(h323_ras_client& client, h323_socket& connection);

    h323& provider_;
    client_table& clients_;
    admission_ring admitted_;
};

} // namespace tarv_os
