#include "common/protocol/h323/gatekeeper/endpoint_calls.h"

#include "common/protocol/h323/gatekeeper/h323_gk_user.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

// The sender of a SETUP is identified by the connection that it registered through, else by the
// call identifier.
bool endpoint_calls::admit(const ras::call_names& call, const h323_ras_client& client,
                           bool replayed) {
    return client.identity.path.connection || admitted_.add(call, client.identity.number, replayed);
}

gk_peer endpoint_calls::describe(const h323_ras_client& client) const {
    h323_socket* connection = provider_.find_connection(client.identity.call_connection());
    if (connection && connection->is_shutting_down())
        connection = nullptr;
    const client_request& said = client.request();
    return {.reference = client.identity.reference,
            .same_vendor = is_same_vendor(said.vendor.maker),
            .version = said.version,
            .credentials = client.credentials(),
            .address = connection ? connection->peer() : said.call_address,
            .tls = said.has(ras_feature::tls),
            .connection = connection};
}

std::optional<gk_peer> endpoint_calls::peer(const h323_signaling& signaling,
                                            context_t reference) const {
    const h323_ras_client* client = clients_.find(signaling, reference);
    return client ? std::optional(describe(*client)) : std::nullopt;
}

std::optional<gk_peer> endpoint_calls::caller(const h323_signaling& signaling, const guid& call_id,
                                              h323_socket& connection,
                                              const signature_check& setup) {
    const auto may_be = [&](context_t number, bool replayed) {
        const h323_ras_client* admitted = clients_.find(number);
        if (!admitted)
            return false;
        const octets& password = admitted->login().password;
        const ip_addr& from = connection.peer().ip;
        const std::string proof = setup(password);
        const bool copied =
            !proof.empty() && setup_proofs_.record(proof, from) == replay_guard::shown::elsewhere;
        if (admitted->identity.is_at(from) || from == connection.local_end().ip)
            return true;
        const bool must_sign =
            !password.empty() && is_same_vendor(admitted->request().vendor.maker);
        return !replayed && !copied && (!must_sign || !proof.empty());
    };
    h323_ras_client* client = clients_.first_through(connection.number());
    if (!client)
        client = clients_.find(admitted_.take(call_id, may_be));
    if (!client || !client->is_registered() || client->identity.signaling != &signaling)
        return {};
    // An endpoint behind a NAT keeps this connection open, as there is no other way to call it.
    if (client->request().has(ras_feature::keep_connection) &&
        connection.peer().ip == client->identity.path.remote.ip)
        attach(*client, connection);
    return describe(*client);
}

void endpoint_calls::attach(const h323_signaling& signaling, context_t reference,
                            h323_socket& connection) {
    if (h323_ras_client* client = clients_.find(signaling, reference))
        attach(*client, connection);
}

void endpoint_calls::attach(h323_ras_client& client, h323_socket& connection) {
    if (describe(client).connection)
        return;
    clients_.attach(client, connection.number());
    connection.keep();
}

void endpoint_calls::poll(const h323_signaling& signaling, context_t reference) {
    if (h323_ras_client* client = clients_.find(signaling, reference))
        client->poller().poll();
}

} // namespace tarv_os
