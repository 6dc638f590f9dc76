#include "common/protocol/h323/gatekeeper/h323_gk_user.h"

#include "common/lib/str.h"
#include "common/protocol/h323/gatekeeper/h323_ras.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

using client_state = h323_ras_client::state;

static bool names_gatekeeper(std::u16string_view wanted, std::u16string_view id) {
    if (id.empty() || !wanted.ends_with(id))
        return false;
    wanted.remove_suffix(id.size());
    return wanted.empty() || wanted.back() == u'@';
}

static std::string with_alternate(const char* what, const client_refusal& refusal) {
    return refusal.alternate ? lib_string("%s->%a", what, refusal.alternate->address.ip) : what;
}

h323_gk_user::h323_gk_user(h323& provider, const char* id, const char* second_id)
    : serial("GK_USER", 0, provider.options().ras_trace, &provider), provider_(provider),
      id_(ucs2_text::from_utf8(str::view(id), 64)),
      second_id_(ucs2_text::from_utf8(str::view(second_id), 64)) {}

h323_ras& h323_gk_user::gatekeeper() const {
    return *provider_.gatekeeper();
}

bool h323_gk_user::serves(std::u16string_view wanted) const {
    return names_gatekeeper(wanted, id_) || names_gatekeeper(wanted, second_id_);
}

// ---- Life

void h323_gk_user::serial_event(serial*, event& e) {
    using u = h323_gk_user;
    if (closing_)
        return;
    dispatch<&u::on_discovery_confirm, &u::on_discovery_reject, &u::on_registration_confirm,
             &u::on_registration_reject, &u::on_verify, &u::on_command, &u::on_vendor_data,
             &u::on_start, &u::on_stop, &u::on_set_id>(*this, e);
    if (started_ || !requests_.empty())
        return;
    closing_ = true;
    send_bound(ras_event_stop_complete{});
    send(close_receiver(), serial_event_close{.closing = this});
}

void h323_gk_user::on_start(ras_event_start&) {
    if (!std::exchange(started_, true))
        provider_.start_gatekeeper().add_user(*this);
}

void h323_gk_user::on_stop(ras_event_stop&) {
    if (std::exchange(started_, false))
        gatekeeper().remove_user(*this);
}

void h323_gk_user::on_set_id(ras_event_set_gk_id& e) {
    id_ = {str::latin1_to_ucs2(e.gk_id.view())};
}

// ---- Requests that are with the call logic

context_t h323_gk_user::add_request(const request& made) {
    const context_t handle = gatekeeper().next_request_handle();
    requests_.emplace(handle, made);
    ++made.client->pending;
    ++(made.of == kind::discovery ? gatekeeper().pending_discoveries
                                  : gatekeeper().pending_registrations);
    return handle;
}

std::optional<h323_gk_user::request> h323_gk_user::take_request(kind of, context_t handle) {
    const auto place = requests_.find(handle);
    if (place == requests_.end() || place->second.of != of)
        return {};
    const request taken = requests_.extract(place).mapped();
    --taken.client->pending;
    --(of == kind::discovery ? gatekeeper().pending_discoveries
                             : gatekeeper().pending_registrations);
    return taken;
}

// One that was released meanwhile has only waited for its last answer.
bool h323_gk_user::is_gone(h323_ras_client& client) {
    if (client.now() != client_state::released)
        return false;
    gatekeeper().release(client);
    return true;
}

// ---- Discovery

void h323_gk_user::offer_discovery(h323_ras_client& client, uint16_t sequence) {
    const ucs2_text& wanted = client.request.gatekeeper_id;
    send_bound(ras_event_discovery{.context = add_request({kind::discovery, &client, sequence}),
                                   .addr = client.path().remote.ip,
                                   .port = client.path().remote.port,
                                   .own_id = serves(wanted),
                                   .second_id = serves(wanted) && !names_gatekeeper(wanted, id_),
                                   .alias = client.request.aliases,
                                   .name = wanted});
}

void h323_gk_user::on_discovery_confirm(ras_event_discovery_confirm& e) {
    const auto asked = take_request(kind::discovery, e.context);
    if (!asked || is_gone(*asked->client))
        return;
    h323_ras_client& client = *asked->client;
    client.log("DISCOVER-OK");

    bounded_octets<32> password(byte_view(e.password));
    h323_signaling* with_key = provider_.find_signaling(reinterpret_cast<signaling*>(e.connection));
    if (with_key && !with_key->settings().key.empty())
        password = with_key->settings().key;
    client.login = {.password = octets(password.view()),
                    .given_by = this,
                    .given_for = client.request.aliases,
                    .id = e.id};
    client.discovered(ip_addr_is_any(e.addr) ? client.path().remote
                                             : transport_address{e.addr, e.port},
                      asked->sequence);
}

void h323_gk_user::on_discovery_reject(ras_event_discovery_reject& e) {
    const auto asked = take_request(kind::discovery, e.context);
    if (!asked || is_gone(*asked->client))
        return;
    h323_ras_client& client = *asked->client;
    client.refusal.add_alternate(e.addr, e.name);
    if (h323_gk_user* next = gatekeeper().choose_user(client.request.gatekeeper_id, this))
        return next->offer_discovery(client, asked->sequence);

    client.log(with_alternate("DISCOVER-REJ", client.refusal), e.info);
    if (client.refusal.alternate)
        client.send(asked->sequence,
                    ras::gatekeeper_reject{h323::h225_version(), client.refusal.alternate});
    gatekeeper().release(client);
}

// ---- Registration

void h323_gk_user::offer_registration(h323_ras_client& client, uint16_t sequence) {
    const client_request& said = client.request;
    const bool again = client.owner() == this;
    const auto unless_empty = [](const std::string& text) {
        return text.empty() ? octets() : octets(text);
    };
    send_bound(
        ras_event_registration{.context = add_request({kind::registration, &client, sequence}),
                               .addr = client.path().remote.ip,
                               .port = client.path().remote.port,
                               .alias = said.aliases,
                               .gateway = said.gateway,
                               .product = unless_empty(said.vendor.product),
                               .verify = again,
                               .authenticated = client.login.proof_for(*this, said.aliases),
                               .refreshed = again ? client.reference() : 0,
                               .version = unless_empty(said.vendor.version),
                               .parameter = said.vendor_data,
                               .id_matched = serves(said.gatekeeper_id),
                               .name = said.gatekeeper_id,
                               .v6 = client.has_own_code(),
                               .flags = said.features / ras_feature::first_user_flag & 3});
}

void h323_gk_user::report_unregistration(const h323_ras_client& client, context_t reference) {
    send_bound(ras_event_unregistration{.addr = client.path().remote.ip,
                                        .port = client.path().remote.port,
                                        .reference = reference});
}

// The connection that it has registered through carries its calls, so that moves along.
void h323_gk_user::take_over(h323_ras_client& client,
                             const ras_event_registration_confirm& confirm) {
    h323_signaling* signaling = provider_.find_signaling(confirm.sig);
    gatekeeper().clients().assign(client, *this, signaling,
                                  client.owner() == this ? client.reference() : confirm.reference);
    if (h323_socket* connection = provider_.find_connection(client.path().connection)) {
        connection->kept = true;
        if (signaling)
            connection->move_to(*signaling);
    }
}

void h323_gk_user::on_registration_confirm(ras_event_registration_confirm& e) {
    const auto asked = take_request(kind::registration, e.context);
    if (!asked)
        return;
    h323_ras_client& client = *asked->client;
    if (client.now() == client_state::released && client.owner() != this)
        report_unregistration(client, e.reference); // or the call logic would keep it for ever
    if (is_gone(client))
        return;
    take_over(client, e);

    if (e.verify && (!e.alias || !e.alias.equal(client.aliases() ? client.aliases()
                                                                 : client.request.aliases))) {
        client.log("UNREGISTER-OUT", "Alias changed");
        return client.unregister();
    }
    if (client.now() != client_state::registering)
        return;
    packet data = client.has_own_code()
                      ? vendor_block{static_cast<uint8_t>(provider_.options().fix),
                                     client.request.features, e.data}
                            .encode()
                      : packet(byte_view(e.data));
    client.registered({std::move(e.alias), e.name, std::move(data)});
    gatekeeper().clients().enrol(client);
    client.confirm_registration(asked->sequence);
}

void h323_gk_user::on_registration_reject(ras_event_registration_reject& e) {
    const auto asked = take_request(kind::registration, e.context);
    if (!asked || is_gone(*asked->client))
        return;
    h323_ras_client& client = *asked->client;
    if (e.verify) {
        if (client.now() == client_state::unregistering)
            return;
        client.log("UNREGISTER-OUT", e.info);
        return client.unregister();
    }
    client_refusal& refusal = client.refusal;
    refusal.add(e);
    if (h323_gk_user* next = gatekeeper().choose_user(client.request.gatekeeper_id, this))
        return next->offer_registration(client, asked->sequence);

    if (!refusal.silent || refusal.alternate)
        client.reject_registration(asked->sequence);
    client.log(with_alternate("REGISTER-REJ", refusal), e.info);
    gatekeeper().release(client);
}

// ---- Its registered endpoints

void h323_gk_user::on_verify(ras_event_registration_verify& e) {
    if (ip_addr_is_any(e.addr)) {
        for (h323_ras_client& client : clients_)
            verify(client, e);
    } else if (!clients_.empty()) {
        for (const bool over_connection : {false, true})
            if (auto* client = gatekeeper().clients().find({e.addr, e.port}, over_connection))
                verify(*client, e);
    }
}

void h323_gk_user::verify(h323_ras_client& client, const ras_event_registration_verify& how) {
    if (client.owner() != this || !client.is_registered() || !client.signaling())
        return;
    if (how.unregister) {
        client.log("UNREGISTER-OUT", how.info);
        client.unregister();
    } else if (how.poll_now) {
        client.poll_now();
    } else if (!client.pending) {
        offer_registration(client, 0);
    }
}

void h323_gk_user::on_command(ras_event_non_standard_info& e) {
    if (auto* client = clients_.empty() ? nullptr : gatekeeper().clients().find(*this, e.context))
        client->ask(std::move(e.data));
}

void h323_gk_user::on_vendor_data(ras_event_tarvelonics_data& e) {
    if (!clients_.empty())
        gatekeeper().send_vendor_data(*this, e);
}

} // namespace tarv_os
