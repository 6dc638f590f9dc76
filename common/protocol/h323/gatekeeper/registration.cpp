// The gatekeeper's side of discovery, registration and unregistration. Most requests that it
// doesn't accept remain unanswered.
#include "common/lib/str.h"
#include "common/protocol/h323/gatekeeper/h323_gk_user.h"
#include "common/protocol/h323/gatekeeper/h323_ras.h"
#include "common/protocol/h323/h225/vendor_block.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_socket.h"

namespace tarv_os {

using question = user_questions::kind;

// The address claimed in a request is trusted only if the request comes from this device.
static ras_path requester_path(const transport_address& claimed, ras_path path) {
    if (ip_addr_is_loopback(path.remote.ip))
        path.remote = {claimed.ip, claimed.port ? claimed.port : path.remote.port};
    return path;
}

static packet aliases_and_prefixes(packet aliases, const endpoint_description& endpoint) {
    for (const std::string& prefix : endpoint.prefixes)
        alias_list_put_e164(aliases, prefix);
    return aliases;
}

// Devices of the same vendor have a certificate like "IP200-01-02-03", and their MAC address as
// alias.
static bool names_device(std::string_view certified, std::string_view alias) {
    constexpr size_t tail = 9;
    if (!certified.starts_with("IP") || certified.size() < 2 + tail)
        return false;
    std::string mac(own_mac_prefix);
    for (std::string_view rest = certified.substr(certified.size() - tail); !rest.empty();
         rest.remove_prefix(3)) {
        if (rest[0] != '-' || str::hex_value(rest[1]) < 0 || str::hex_value(rest[2]) < 0)
            return false;
        mac += rest.substr(1, 2);
    }
    return str::equal_nocase(mac, alias);
}

// Gatekeeper users log the endpoint in under its first H.323 name, so the certificate must contain
// that name.
static bool certifies_first_name(const text& certified, const packet& aliases) {
    for (const alias_entry& alias : alias_list_entries(aliases)) {
        if (alias.type != alias_type::h323)
            continue;
        const std::string name = str::ucs2_to_utf8(alias.name());
        return !certified.empty() && (certified.view() == name || names_device(certified, name));
    }
    return false;
}

// ---- Discovery

// Enough for endpoints that are about to register. The number is limited because unregistered
// senders can send discoveries, under any name.
constexpr size_t most_discoveries = 2000;

void h323_ras::on(const ras::gatekeeper_request& grq, const received& in) {
    if (!in.path.connection && questions_.are_too_many(question::discovery))
        return;
    ras_path path = requester_path(grq.ras_address, in.path);
    packet aliases = aliases_and_prefixes(grq.aliases, grq.endpoint);
    h323_ras_client* known = clients_.find(path.remote, path.connection);
    // The earlier discovery may have been for another name, with another password.
    if (known && known->is_discovered() && !aliases.equal(known->request().aliases))
        release(*std::exchange(known, nullptr));
    if (known) {
        if (known->is_discovered())
            known->confirm_discovery(in.message.number);
        else if (known->is_registered()) // the endpoint may have restarted
            known->poller().poll_now();
        return;
    }
    if (ip_addr_is_multicast(path.local.ip))
        path.local = {};
    h323_ras_client& client = clients_.create(path);
    client.begin_discovery(grq.gatekeeper_id, std::move(aliases));
    discoveries_.push_back(client.identity.number);
    if (discoveries_.size() > most_discoveries) {
        h323_ras_client* oldest = clients_.find(discoveries_.front());
        discoveries_.pop_front();
        if (oldest && oldest->is_discovered())
            release(*oldest);
    }
    if (h323_gk_user* user = choose_user(grq.gatekeeper_id))
        return user->offer_discovery(client, in.message.number);
    release(client);
}

// ---- Registration

static client_request read_request(const ras::registration_request& rrq, const ras_path& path) {
    constexpr uint32_t longest_life = 120;
    const uint32_t seconds =
        rrq.time_to_live ? std::min(rrq.time_to_live, longest_life) : longest_life;
    client_request request{.gatekeeper_id = rrq.gatekeeper_id,
                           .aliases = aliases_and_prefixes(rrq.aliases, rrq.endpoint),
                           .call_address = {path.remote.ip, rrq.call_address.port},
                           .version = rrq.version,
                           .gateway = rrq.endpoint.gateway,
                           .vendor = rrq.vendor,
                           .time_to_live = seconds * ticks_per_second};
    if (auto block = vendor_block::decode(rrq.own_data);
        block && rrq.vendor.maker == own_h221_identity) {
        request.features = block->features;
        request.vendor_data = std::move(block->data);
    }
    return request;
}

// False if the endpoint requires a feature that we lack. An endpoint behind a NAT can be called
// only through a connection that it keeps open.
static bool grant_features(uint32_t& features, const ras_path& path, bool behind_nat) {
    const bool known = !(features & ras_feature::required & ~ras_feature::known);
    features &= ras_feature::known;
    if (path.connection)
        features |= ras_feature::keep_connection;
    else if (!behind_nat)
        features &= ~ras_feature::keep_connection;
    return known && (!behind_nat || features & ras_feature::keep_connection);
}

void h323_ras::on(const ras::registration_request& rrq, const received& in) {
    if (rrq.keep_alive)
        return keep_alive(rrq, in);
    if (!in.path.connection && questions_.are_too_many(question::registration))
        return;
    const ras_path path = requester_path(rrq.ras_address, in.path);
    client_request request = read_request(rrq, path);

    h323_ras_client* client = clients_.find(path.remote, path.connection);
    if (client && !client->is_discovered())
        return register_again(*client, request, in);
    // The endpoint may already be registering, over UDP instead of its connection or vice versa.
    if (const h323_ras_client* twin = clients_.find(path.remote, !path.connection);
        !client && twin && twin->current_state() == h323_ras_client::state::registering)
        return;
    if (client)
        clients_.move(*client, path);
    else
        client = &clients_.create(path);

    const transport_address& claimed = rrq.ras_address;
    const bool behind_nat =
        claimed.ip != path.remote.ip || (claimed.port && claimed.port != path.remote.port);
    const bool feature_missing = !grant_features(request.features, path, behind_nat);
    client->begin_registration(std::move(request));
    check_and_offer(*client, feature_missing, in);
}

// If a registered endpoint repeats its request, our confirm was lost, so send the confirm again.
// Any other request only ends the existing registration. The endpoint gets no answer, so it repeats
// the request, and that registers it. A restarted endpoint may differ only in its port for calls.
void h323_ras::register_again(h323_ras_client& known, const client_request& request,
                              const received& in) {
    if (known.seen_alive() || in.path.remote != known.identity.path.remote ||
        request.call_address != known.request().call_address ||
        !request.aliases.equal(known.request().aliases)) {
        if (proof_of(known, in) == replay_guard::shown::first)
            release(known);
    } else if (known.is_registered() &&
               (!known.login().has_password || in.message.proves(known.login().password))) {
        known.vendor().forget_received();
        known.confirm_registration(in.message.number);
    }
}

// Endpoints needn't know the time, so their tokens never expire. An eavesdropper could use a token
// again to register from elsewhere, or to end the registration. So the tokens received are
// remembered. Returns none if the token is wrong. Without a password, each request counts as the
// first.
std::optional<replay_guard::shown> h323_ras::proof_of(const h323_ras_client& client,
                                                      const received& in) {
    const octets& password = client.login().password;
    if (password.empty())
        return in.message.proves(password) ? std::optional(replay_guard::shown::first)
                                           : std::nullopt;
    const std::string proof = in.message.proof(password);
    return proof.empty() ? std::nullopt
                         : std::optional(registration_proofs_.record(proof, in.path.remote.ip));
}

void h323_ras::check_and_offer(h323_ras_client& client, bool feature_missing, const received& in) {
    const auto proof = proof_of(client, in);
    const bool proved = proof && proof != replay_guard::shown::elsewhere;
    const bool by_password = proved && !client.login().password.empty();
    if (feature_missing || (in.message.tokens.count && !proved)) {
        client.identified(by_password, false);
        return feature_missing ? refuse(client, in, "Mandatory Feature Missing",
                                        {.reason = ras::registration_reject::feature_not_supported})
                               : refuse(client, in, "Authentication failed",
                                        {.reason = ras::registration_reject::security_denial});
    }

    const h323_socket* connection = provider_.find_connection(in.path.connection);
    const client_request& said = client.request();
    client.identified(by_password, connection && certifies_first_name(connection->certified_name(),
                                                                      said.aliases));
    client.record_request(in.message);
    if (h323_gk_user* user = choose_user(said.gatekeeper_id))
        return user->offer_registration(client, in.message.number);
    release(client);
}

void h323_ras::refuse(h323_ras_client& client, const received& in, const char* why,
                      const client_refusal& refusal) {
    client.log("REGISTER-REJ", why);
    const client_login& login = client.login();
    if (login.id && login.given_by && login.given_by->is_started())
        login.given_by->send_bound(ras_event_security_denial{*login.id});
    client.send(in.message.number, refusal.message());
    release(client);
}

void h323_ras::keep_alive(const ras::registration_request& rrq, const received& in) {
    h323_ras_client* client = find_client(rrq.endpoint_id, in);
    if (!client)
        return;
    const std::string& product = rrq.vendor.product;
    h323_gk_user* owner = client->identity.owner;
    if (client->keep_alive(product) && owner)
        owner->send_bound(ras_event_update{client->identity.reference, octets(product)});
    client->confirm_registration(in.message.number);
}

// ---- Unregistration

void h323_ras::on(const ras::unregistration_request& urq, const received& in) {
    h323_ras_client* client = find_client(urq.endpoint_id, in);
    if (!client)
        return;
    client->log("UNREGISTER-IN");
    client->send(in.message.number, ras::unregistration_confirm{});
    release(*client);
}

void h323_ras::on(const ras::unregistration_confirm&, const received& in) {
    const transport_address& source = in.path.remote;
    h323_ras_client* client = clients_.find(source, in.path.connection);
    // The sender may be in this device, and registered with the device's own address.
    if (!client && ip_addr_is_loopback(source.ip))
        client = clients_.find({sockets_.own_address(source.ip), source.port}, in.path.connection);
    if (client && client->current_state() == h323_ras_client::state::unregistering &&
        client->poller().is_last_request(in.message.number) &&
        in.message.proves(client->login().password))
        release(*client);
}

} // namespace tarv_os
