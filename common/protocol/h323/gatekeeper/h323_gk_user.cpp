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

static ucs2_text identifier_of(str::view id) {
    constexpr size_t limit = 64;
    return ucs2_text::from_utf8(id, limit);
}

h323_gk_user::h323_gk_user(h323& provider, const char* id, const char* second_id)
    : serial("GK_USER", 0, provider.options().ras_trace, &provider), provider_(provider),
      id_(identifier_of(id)), second_id_(identifier_of(second_id)) {}

h323_ras& h323_gk_user::gatekeeper() const {
    return *provider_.gatekeeper();
}

bool h323_gk_user::serves(std::u16string_view wanted) const {
    return names_gatekeeper(wanted, id_) || names_gatekeeper(wanted, second_id_);
}

// ---- Lifetime

void h323_gk_user::serial_event(serial*, event& e) {
    using u = h323_gk_user;
    if (closing_)
        return;
    dispatch<&u::on_discovery_confirm, &u::on_discovery_reject, &u::on_registration_confirm,
             &u::on_registration_reject, &u::on_verify, &u::on_command, &u::on_vendor_data,
             &u::on_start, &u::on_stop, &u::on_set_id>(*this, e);
    h323_ras* gatekeeper = provider_.gatekeeper();
    if (started_ || (gatekeeper && gatekeeper->questions().wait_for(*this)))
        return;
    closing_ = true;
    send_bound(ras_event_stop_complete{});
    send(close_receiver(), serial_event_close{.closing = this});
}

void h323_gk_user::on_start(ras_event_start&) {
    if (!std::exchange(started_, true))
        place_ = provider_.start_gatekeeper().add_user(*this);
}

void h323_gk_user::on_stop(ras_event_stop&) {
    if (std::exchange(started_, false))
        gatekeeper().remove_user(place_);
}

void h323_gk_user::on_set_id(ras_event_set_gk_id& e) {
    id_ = identifier_of(e.gk_id.view());
}

// ---- Questions to the call layer

std::optional<user_questions::question> h323_gk_user::take_question(kind of, context_t handle) {
    h323_ras* gatekeeper = provider_.gatekeeper();
    return gatekeeper ? gatekeeper->questions().take(of, *this, handle) : std::nullopt;
}

// A released client exists until the last gatekeeper user has decided on its requests.
bool h323_gk_user::drop_if_released(h323_ras_client& client) {
    if (client.current_state() != client_state::released)
        return false;
    gatekeeper().release(client);
    return true;
}

// ---- Discovery

void h323_gk_user::offer_discovery(h323_ras_client& client, uint16_t number,
                                   client_refusal refusal) {
    const ucs2_text& wanted = client.request().gatekeeper_id;
    const transport_address& from = client.identity.path.remote;
    send_bound(
        ras_event_discovery{.context = gatekeeper().questions().add(
                                {kind::discovery, this, &client, number, std::move(refusal)}),
                            .addr = from.ip,
                            .port = from.port,
                            .own_id = serves(wanted),
                            .second_id = serves(wanted) && !names_gatekeeper(wanted, id_),
                            .alias = client.request().aliases,
                            .name = wanted});
}

void h323_gk_user::on_discovery_confirm(ras_event_discovery_confirm& e) {
    auto asked = take_question(kind::discovery, e.context);
    if (!asked || drop_if_released(*asked->about))
        return;
    h323_ras_client& client = *asked->about;
    client.log("DISCOVER-OK");

    bounded_octets<32> password(byte_view(e.password));
    h323_signaling* with_key =
        provider_.find_signaling(reinterpret_cast<signaling*>(e.password_holder));
    if (with_key && !with_key->settings().key.empty())
        password = with_key->settings().key;
    client.discovered({.password = octets(password.view()),
                       .given_by = this,
                       .given_for = client.request().aliases,
                       .id = e.id},
                      ip_addr_is_any(e.addr) ? client.identity.path.remote
                                             : transport_address{e.addr, e.port},
                      asked->number);
}

void h323_gk_user::on_discovery_reject(ras_event_discovery_reject& e) {
    auto asked = take_question(kind::discovery, e.context);
    if (!asked || drop_if_released(*asked->about))
        return;
    h323_ras_client& client = *asked->about;
    client_refusal& refusal = asked->refusal;
    refusal.add_alternate(e.addr, e.name);
    if (h323_gk_user* next = gatekeeper().choose_user(client.request().gatekeeper_id, place_))
        return next->offer_discovery(client, asked->number, std::move(refusal));

    client.log(refusal.described_as("DISCOVER-REJ"), e.info);
    if (refusal.alternate)
        client.send(asked->number, ras::gatekeeper_reject{h323::h225_version(), refusal.alternate});
    gatekeeper().release(client);
}

// ---- Registration

void h323_gk_user::offer_registration(h323_ras_client& client, uint16_t number,
                                      client_refusal refusal) {
    const client_request& said = client.request();
    const client_identity& place = client.identity;
    const bool again = place.owner == this;
    const auto unless_empty = [](const std::string& text) {
        return text.empty() ? octets() : octets(text);
    };
    send_bound(
        ras_event_registration{.context = gatekeeper().questions().add(
                                   {kind::registration, this, &client, number, std::move(refusal)}),
                               .addr = place.path.remote.ip,
                               .port = place.path.remote.port,
                               .alias = said.aliases,
                               .gateway = said.gateway,
                               .product = unless_empty(said.vendor.product),
                               .verify = again,
                               .authenticated = client.login().proof_for(*this, said.aliases),
                               .refreshed = again ? place.reference : 0,
                               .version = unless_empty(said.vendor.version),
                               .parameter = said.vendor_data,
                               .id_matched = serves(said.gatekeeper_id),
                               .name = said.gatekeeper_id,
                               .v6 = said.has_own_code(),
                               .flags = said.features / ras_feature::first_user_flag & 3});
}

void h323_gk_user::report_unregistration(const h323_ras_client& client, context_t reference) {
    send_bound(ras_event_unregistration{.addr = client.identity.path.remote.ip,
                                        .port = client.identity.path.remote.port,
                                        .reference = reference});
}

// Calls use the connection that the client has registered through, so the connection moves to the
// client's signaling.
void h323_gk_user::adopt_client(h323_ras_client& client,
                                const ras_event_registration_confirm& confirm) {
    h323_signaling* signaling = provider_.find_signaling(confirm.sig);
    gatekeeper().clients().assign(client, *this, signaling,
                                  client.identity.owner == this ? client.identity.reference
                                                                : confirm.reference);
    if (h323_socket* connection = provider_.find_connection(client.identity.path.connection)) {
        connection->keep();
        if (signaling)
            connection->move_to(*signaling);
    }
}

void h323_gk_user::on_registration_confirm(ras_event_registration_confirm& e) {
    auto asked = take_question(kind::registration, e.context);
    if (!asked)
        return;
    h323_ras_client& client = *asked->about;
    if (client.current_state() == client_state::released && client.identity.owner != this)
        report_unregistration(client, e.reference); // otherwise the call layer keeps it forever
    if (drop_if_released(client))
        return;
    adopt_client(client, e);

    const packet& former = client.aliases() ? client.aliases() : client.request().aliases;
    const bool keeps_aliases = e.alias && e.alias.equal(former);
    if (e.verify && !keeps_aliases) { // the endpoint gets its new aliases when it registers again
        client.log("UNREGISTER-OUT", "Alias changed");
        return client.unregister();
    }
    if (client.current_state() != client_state::registering)
        return;
    packet data = client.request().has_own_code()
                      ? vendor_block{static_cast<uint8_t>(provider_.options().fix),
                                     client.request().features, e.data}
                            .encode()
                      : packet(byte_view(e.data));
    client.registered({std::move(e.alias), e.name, std::move(data)});
    gatekeeper().clients().assign_identifier(client);
    client.confirm_registration(asked->number);
}

void h323_gk_user::on_registration_reject(ras_event_registration_reject& e) {
    auto asked = take_question(kind::registration, e.context);
    if (!asked || drop_if_released(*asked->about))
        return;
    h323_ras_client& client = *asked->about;
    if (e.verify) {
        if (client.current_state() == client_state::unregistering)
            return;
        client.log("UNREGISTER-OUT", e.info);
        return client.unregister();
    }
    client_refusal& refusal = asked->refusal;
    refusal.add(e);
    if (h323_gk_user* next = gatekeeper().choose_user(client.request().gatekeeper_id, place_))
        return next->offer_registration(client, asked->number, std::move(refusal));

    if (!refusal.silent || refusal.alternate)
        client.send(asked->number, refusal.message());
    client.log(refusal.described_as("REGISTER-REJ"), e.info);
    gatekeeper().release(client);
}

// ---- Registered endpoints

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
    if (client.identity.owner != this || !client.is_registered() || !client.identity.signaling)
        return;
    if (how.unregister) {
        client.log("UNREGISTER-OUT", how.info);
        client.unregister();
    } else if (how.poll_now) {
        client.poller().poll_now();
    } else if (!gatekeeper().questions().concern(client)) {
        offer_registration(client, 0);
    }
}

void h323_gk_user::on_command(ras_event_non_standard_info& e) {
    if (auto* client = clients_.empty() ? nullptr : gatekeeper().clients().find(*this, e.context))
        client->poller().ask(std::move(e.data));
}

void h323_gk_user::on_vendor_data(ras_event_tarvelonics_data& e) {
    if (!clients_.empty())
        gatekeeper().send_vendor_data(*this, e);
}

} // namespace tarv_os
