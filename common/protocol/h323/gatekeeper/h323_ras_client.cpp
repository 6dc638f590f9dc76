#include "common/protocol/h323/gatekeeper/h323_ras_client.h"

#include "common/protocol/h323/gatekeeper/h323_gk_user.h"
#include "common/protocol/h323/gatekeeper/h323_ras.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/ras/ras_discovery.h"

namespace tarv_os {

ras_proof::kind client_login::proof_for(const h323_gk_user& user, const packet& aliases) const {
    using namespace ras_proof;
    if (certified)
        return by_certificate;
    return has_password && given_by == &user && aliases.equal(given_for) ? by_password : none;
}

h323_ras_client::h323_ras_client(h323_ras& gatekeeper, const client_identity& identity)
    : identity(identity), gatekeeper_(gatekeeper), poller_(gatekeeper, *this),
      vendor_(gatekeeper, *this) {}

h235_credentials h323_ras_client::credentials() const {
    return {login_.password, identity.owner ? identity.owner->id() : ucs2_text(),
            identity.identifier};
}

transport_address h323_ras_client::gatekeeper_call_address() const {
    const bool tls = request_.has(ras_feature::tls);
    const h323_transport listener = h323_transport_to(identity.path.remote.ip, tls);
    return {identity.path.local.ip,
            identity.signaling ? identity.signaling->listen_port(listener) : uint16_t{0}};
}

void h323_ras_client::log(std::string_view what, std::string_view reason) const {
    gatekeeper_.provider().log({"GK",
                                what,
                                identity.path.remote,
                                confirm_.aliases ? confirm_.aliases : request_.aliases,
                                {},
                                reason});
}

void h323_ras_client::log_request(std::string_view what) const {
    gatekeeper_.provider().log(
        {"GK", what, identity.path.remote, request_.aliases, request_.gatekeeper_id, {}});
}

// ---- Steps of a registration

void h323_ras_client::begin_discovery(const ucs2_text& gatekeeper_id, packet aliases) {
    request_.gatekeeper_id = gatekeeper_id;
    request_.aliases = std::move(aliases);
    log_request("DISCOVER-IN");
}

void h323_ras_client::discovered(client_login login, const transport_address& answer_to,
                                 uint16_t number) {
    login_ = std::move(login);
    discovered_ = true;
    answer_to_ = answer_to;
    confirm_discovery(number);
    poller_.await_registration();
}

void h323_ras_client::begin_registration(client_request said) {
    request_ = std::move(said);
    log_request("REGISTER-IN");
    state_ = state::registering;
    discovered_ = false;
}

// Without proof of the password, send nothing signed with it: the endpoint could guess passwords
// offline.
void h323_ras_client::identified(bool by_password, bool by_certificate) {
    login_.has_password = by_password;
    login_.certified = by_certificate;
    if (!by_password)
        login_.password = {};
}

void h323_ras_client::record_request(const ras_message& request) {
    if (!std::holds_alternative<ras::info_response>(request.body))
        last_request_ = request.number;
}

bool h323_ras_client::is_new_message(const ras_message& message) const {
    return std::holds_alternative<ras::info_response>(message.body)
               ? poller_.is_last_request(message.number)
               : static_cast<int16_t>(message.number - last_request_) > 0; // numbers wrap around
}

void h323_ras_client::registered(client_confirm confirm) {
    state_ = state::registered;
    log("REGISTER-OK");
    confirm_ = std::move(confirm);
    login_.id.reset();
}

bool h323_ras_client::keep_alive(const std::string& product) {
    seen_alive_ = true;
    confirm_.own_data = {};
    return !product.empty() && std::exchange(request_.vendor.product, product) != product;
}

void h323_ras_client::unregister() {
    gatekeeper_.clients().unindex_registration(*this);
    state_ = state::unregistering;
    poller_.unregister();
}

// ---- Messages

void h323_ras_client::send(uint16_t number, const ras_body& body) {
    ras_sockets& out = gatekeeper_.sockets();
    out.send(identity.path, out.encode(number, body, credentials()));
}

// The answer to a multicast is sent from the discovery port.
void h323_ras_client::confirm_discovery(uint16_t number) {
    ras_sockets& out = gatekeeper_.sockets();
    const auto& [remote, local, connection] = identity.path;
    ip_addr own = local.ip;
    if (ip_addr_is_loopback(answer_to_.ip))
        own = answer_to_.ip;
    else if (ip_addr_is_any(own))
        own = out.own_address(answer_to_.ip);
    const ras::gatekeeper_confirm gcf{
        .version = h323::h225_version(),
        .gatekeeper_id = login_.given_by ? login_.given_by->id() : ucs2_text(),
        .ras_address = {own, local.port ? local.port : gatekeeper_.provider().options().ras_port},
        .wants_password = !login_.password.empty()};
    out.send({answer_to_, {own, local.port ? local.port : ras_discovery_address.port}, connection},
             out.encode(number, gcf, {}));
}

// If the gatekeeper user that confirmed the registration has gone, the endpoint must register
// again: its calls wouldn't be accepted, and no other user knows it.
void h323_ras_client::confirm_registration(uint16_t number) {
    if (!identity.owner) {
        log("UNREGISTER-OUT");
        return unregister();
    }
    const bool owners_id = seen_alive_ || !confirm_.gatekeeper_id;
    send(number, ras::registration_confirm{
                     .version = h323::h225_version(),
                     .own_data = confirm_.own_data,
                     .call_address = gatekeeper_call_address(),
                     .aliases = confirm_.aliases,
                     .gatekeeper_id = owners_id ? credentials().sender : confirm_.gatekeeper_id,
                     .endpoint_id = identity.identifier,
                     .time_to_live = request_.time_to_live / ticks_per_second,
                     .pregranted = identity.path.connection != 0,
                     .maintain_connection = request_.has(ras_feature::keep_connection)});
    poller_.await_refresh();
}

void h323_ras_client::on_timeout(const p_timer& expired) {
    poller_.has(expired) ? poller_.on_timeout() : vendor_.on_timeout();
}

} // namespace tarv_os
