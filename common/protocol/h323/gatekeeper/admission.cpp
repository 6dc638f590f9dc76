// The gatekeeper's part in calls. All of them are routed through it.
#include "common/protocol/h323/gatekeeper/h323_ras.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

// ---- Requests

// A SETUP is known by the connection that an endpoint has registered through, else by its call
// identifier.
void h323_ras::on(const ras::admission_request& arq, const received& in) {
    h323_ras_client* client = find_client(arq.call.endpoint_id, in);
    if (!client)
        return;
    if (!client->signaling())
        client->send(in.message.number,
                     ras::admission_reject{ras::admission_reject::caller_not_registered});
    else if (client->path().connection || admitted_.add(arq.call, client->number))
        client->send(in.message.number,
                     ras::admission_confirm{arq.bandwidth, client->gatekeeper_call_address()});
}

void h323_ras::on(const ras::bandwidth_request& brq, const received& in) {
    if (h323_ras_client* client = find_client(brq.call.endpoint_id, in))
        send_to(client->path(),
                encode(in.message.number, ras::bandwidth_confirm{brq.bandwidth}, {}));
}

void h323_ras::on(const ras::disengage_request& drq, const received& in) {
    if (h323_ras_client* client = find_client(drq.call.endpoint_id, in))
        client->send(in.message.number, ras::disengage_confirm{});
}

// ---- Services for calls

gk_peer h323_ras::peer_of(const h323_ras_client& client) const {
    h323_socket* connection = provider_.find_connection(client.call_connection());
    if (connection && connection->is_shutting_down())
        connection = nullptr;
    return {.reference = client.reference(),
            .own_make = is_own_make(client.request.vendor.maker),
            .version = client.request.version,
            .credentials = client.credentials(),
            .address = connection ? connection->peer() : client.request.call_address,
            .tls = client.uses_tls(),
            .connection = connection};
}

std::optional<gk_peer> h323_ras::client_info(const h323_signaling& signaling, context_t reference) {
    const h323_ras_client* client = clients_.find(signaling, reference);
    return client ? std::optional(peer_of(*client)) : std::nullopt;
}

std::optional<gk_peer> h323_ras::client_for_call(const h323_signaling& signaling,
                                                 const guid& call_id, h323_socket& connection) {
    h323_ras_client* client = clients_.first_through(connection.number());
    if (!client)
        client = clients_.find(admitted_.take(call_id));
    if (!client || !client->is_registered() || client->signaling() != &signaling)
        return {};
    // One behind a NAT keeps this connection open, for it can't be called otherwise.
    if (client->request.features & ras_feature::keep_connection &&
        connection.peer().ip == client->path().remote.ip)
        attach(*client, connection);
    return peer_of(*client);
}

void h323_ras::attach_connection(const h323_signaling& signaling, context_t reference,
                                 h323_socket& connection) {
    if (h323_ras_client* client = clients_.find(signaling, reference))
        attach(*client, connection);
}

void h323_ras::attach(h323_ras_client& client, h323_socket& connection) {
    if (peer_of(client).connection)
        return;
    client.set_call_connection(connection.number());
    connection.kept = true;
}

void h323_ras::poll(const h323_signaling& signaling, context_t reference) {
    if (h323_ras_client* client = clients_.find(signaling, reference))
        client->poll();
}

} // namespace tarv_os
