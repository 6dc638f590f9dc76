// Receiving and sending of the gatekeeper's messages, and its users.
#include "common/protocol/h323/gatekeeper/h323_ras.h"

#include "common/os/debug.h"
#include "common/protocol/h323/gatekeeper/h323_gk_user.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/provider/h323_socket.h"

namespace tarv_os {

h323_ras::h323_ras(h323& provider)
    : serial("GK-RAS", 0, provider.options().ras_trace, &provider), provider_(provider) {}

void h323_ras::set_trace(bool on) {
    trace = on;
    for (const auto& [place, user] : users_)
        if (user)
            user->trace = on;
}

void h323_ras::serial_event(serial* sender, event& e) {
    if (const auto* datagram = e.as<socket_event_recvfrom_result>()) {
        sockets_.receive_next(sender);
        receive(datagram->data, {.remote = {datagram->src_addr, datagram->src_port},
                                 .local = {datagram->dst_addr, datagram->dst_port}});
    } else if (e.is<socket_event_connect_complete>()) {
        sockets_.receive_next(sender);
    } else if (e.is<ras_event_start>()) {
        sockets_.open();
    }
}

void h323_ras::serial_timeoutx(p_timer& timer, context_t context) {
    if (h323_ras_client* client = clients_.find(context))
        client->on_timeout(timer);
}

// ---- Receiving

void h323_ras::receive(const packet& octets, const ras_path& path) {
    if (const auto message = ras_message::decode(octets, ras_message::room::limited, trace))
        std::visit([&](const auto& body) { on(body, {*message, path}); }, message->body);
}

static bool is_first_alias(const packet& aliases, std::u16string_view name) {
    return alias_list_get(aliases, 0) == alias_entry::of_name(name);
}

// The registered client that sent the message. Behind a NAT its port may change. A new port is
// accepted only if the message is signed with the password, names the client, and can't be a
// replay.
h323_ras_client* h323_ras::find_client(std::u16string_view identifier, const received& in) {
    h323_ras_client* client = clients_.find(identifier);
    if (!client || client->identity.path.has_connection() != in.path.has_connection())
        return nullptr;
    const transport_address &known = client->identity.path.remote, &source = in.path.remote;
    if (!client->identity.is_at(source.ip)) {
        debug::printf("find_client addr mismatch %a %a", known.ip, source.ip);
        return nullptr;
    }
    const octets& password = client->login().password;
    if (source.port == known.port) {
        if (!in.message.proves(password))
            return nullptr;
        if (client->is_new_message(in.message))
            client->record_request(in.message);
        return client;
    }

    debug::printf("find_client port mismatch %u %u", known.port, source.port);
    const bool is_signed = !password.empty() && in.message.proves(password);
    const ucs2_text& sender = in.message.tokens.sender;
    const auto names_client = [&] {
        return is_first_alias(client->request().aliases, sender) ||
               is_first_alias(client->aliases(), sender);
    };
    if (!is_signed || !client->is_new_message(in.message) || !names_client())
        return nullptr;
    debug::print("fix port");
    client->record_request(in.message);
    clients_.move(*client, in.path);
    return client;
}

void h323_ras::on(const ras::info_response& irr, const received& in) {
    if (h323_ras_client* client = find_client(irr.endpoint_id, in))
        client->poller().on_info(in.message.number, irr);
}

void h323_ras::on(const ras::vendor_message& message, const received& in) {
    const std::string data = message.own_data.str();
    byte_reader rest(data);
    const auto identifier = vendor_channel::read_identifier(rest);
    h323_ras_client* client = identifier ? clients_.find(*identifier) : nullptr;
    if (!client || !client->identity.is_at(in.path.remote.ip) ||
        client->identity.path.remote.port != in.path.remote.port ||
        client->identity.path.connection != in.path.connection ||
        !in.message.proves(client->login().password))
        return;
    if (vendor_channel::is_acknowledgement(rest.left()))
        client->set_seen_alive();
    client->vendor().receive(in.message.number, rest.left());
}

// ---- Admission of calls, all of which are routed through this gatekeeper

void h323_ras::on(const ras::admission_request& arq, const received& in) {
    h323_ras_client* client = find_client(arq.call.endpoint_id, in);
    if (!client)
        return;
    const std::string proof = in.message.proof(client->login().password);
    const bool replayed = !proof.empty() && admission_proofs_.record(proof, in.path.remote.ip) !=
                                                replay_guard::shown::first;
    if (!client->identity.signaling)
        client->send(in.message.number,
                     ras::admission_reject{ras::admission_reject::caller_not_registered});
    else if (calls_.admit(arq.call, *client, replayed))
        client->send(in.message.number,
                     ras::admission_confirm{arq.bandwidth, client->gatekeeper_call_address()});
}

void h323_ras::on(const ras::bandwidth_request& brq, const received& in) {
    if (h323_ras_client* client = find_client(brq.call.endpoint_id, in))
        sockets_.send(
            client->identity.path,
            sockets_.encode(in.message.number, ras::bandwidth_confirm{brq.bandwidth}, {}));
}

void h323_ras::on(const ras::disengage_request& drq, const received& in) {
    if (h323_ras_client* client = find_client(drq.call.endpoint_id, in))
        client->send(in.message.number, ras::disengage_confirm{});
}

void h323_ras::send_vendor_data(const serial& whose, ras_event_tarvelonics_data& e) {
    if (h323_ras_client* client = clients_.find(whose, e.reference))
        client->vendor().send(e.cmd, std::move(e.data));
}

// ---- Users

uint64_t h323_ras::add_user(h323_gk_user& user) {
    users_[++last_place_] = &user;
    return last_place_;
}

h323_gk_user* h323_ras::choose_user(std::u16string_view wanted, uint64_t after) const {
    for (auto at = users_.upper_bound(after); at != users_.end(); ++at)
        if (h323_gk_user* user = at->second; user && (wanted.empty() || user->serves(wanted)))
            return user;
    return nullptr;
}

// ---- Release of clients

void h323_ras::release(h323_ras_client& client) {
    h323_gk_user* owner = client.identity.owner;
    if (owner && client.current_state() != h323_ras_client::state::released)
        owner->report_unregistration(client, client.identity.reference);
    client.released();
    questions_.concern(client) ? clients_.unindex(client) : clients_.destroy(client);
}

void h323_ras::connection_closed(context_t connection) {
    while (h323_ras_client* client = clients_.first_through(connection))
        release(*client);
}

void h323_ras::unregister_all() {
    using enum h323_ras_client::state;
    for (const context_t number : clients_.numbers())
        if (h323_ras_client& client = *clients_.find(number);
            client.current_state() != discovering && client.current_state() != released)
            client.unregister();
}

} // namespace tarv_os
