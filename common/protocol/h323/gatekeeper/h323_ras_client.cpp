#include "common/protocol/h323/gatekeeper/h323_ras_client.h"

#include "common/protocol/h323/gatekeeper/h323_gk_user.h"
#include "common/protocol/h323/gatekeeper/h323_ras.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/ras/ras_discovery.h"

namespace tarv_os {

constexpr int client_retries = 19; // one a second

client_login::proof client_login::proof_for(const h323_gk_user& user, const packet& aliases) const {
    if (certified)
        return by_certificate;
    return has_password && given_by == &user && aliases.equal(given_for) ? by_password : none;
}

void client_refusal::add_alternate(const ip_addr& address, const ucs2_text& id) {
    if (!alternate && !ip_addr_is_any(address))
        alternate = {{address, h323_ras_port}, id};
}

void client_refusal::add(const ras_event_registration_reject& refused) {
    add_alternate(refused.addr, refused.name);
    if (refused.other_role && decided)
        return;
    if (!refused.other_role && !std::exchange(decided, true)) {
        silent = false;
        reason = 0;
    }
    silent |= refused.silent;
    add_cause(refused.reason);
}

// Causes 32 to 63 are reasons of the own make.
void client_refusal::add_cause(uint16_t cause) {
    constexpr uint8_t denial = ras::registration_reject::security_denial;
    if (cause == 256 + denial)
        reason = denial;
    else if (cause >= 32 && cause <= 63 && reason != denial)
        reason = static_cast<uint8_t>(cause);
    else if (!reason)
        reason = ras::registration_reject::undefined;
}

h323_ras_client::h323_ras_client(h323_ras& gatekeeper, context_t number, const ras_path& path)
    : number(number), path_(path), gatekeeper_(gatekeeper),
      timer_(gatekeeper, number, 0, p_timer::calls::timeoutx),
      vendor_timer_(gatekeeper, number, 0, p_timer::calls::timeoutx) {}

bool h323_ras_client::uses_tls() const {
    return request.features & ras_feature::tls;
}

h235_credentials h323_ras_client::credentials() const {
    return {login.password, owner_ ? owner_->id() : ucs2_text(), identifier_};
}

transport_address h323_ras_client::gatekeeper_call_address() const {
    const h323_options& options = gatekeeper_.provider().options();
    const uint16_t own =
        signaling_ ? signaling_->listen_port(h323_transport_to(path_.remote.ip, uses_tls())) : 0;
    return {path_.local.ip, own ? own : uses_tls() ? options.sig_port_tls : options.sig_port_tcp};
}

void h323_ras_client::log(std::string_view what, std::string_view reason) const {
    gatekeeper_.provider().log({"GK",
                                what,
                                path_.remote,
                                confirm_.aliases ? confirm_.aliases : request.aliases,
                                {},
                                reason});
}

void h323_ras_client::log_request(std::string_view what) const {
    gatekeeper_.provider().log(
        {"GK", what, path_.remote, request.aliases, request.gatekeeper_id, {}});
}

// ---- Its steps

void h323_ras_client::discovered(const transport_address& answer_to, uint16_t sequence) {
    discovered_ = true;
    answer_to_ = answer_to;
    confirm_discovery(sequence);
    await_registration();
}

void h323_ras_client::begin_registration(client_request said) {
    request = std::move(said);
    log_request("REGISTER-IN");
    now_ = state::registering;
    discovered_ = false;
}

void h323_ras_client::registered(client_confirm confirm) {
    now_ = state::registered;
    log("REGISTER-OK");
    confirm_ = std::move(confirm);
    login.id.reset();
}

void h323_ras_client::on_keep_alive() {
    seen_alive_ = true;
    confirm_.own_data = {};
}

// ---- Answers

void h323_ras_client::send(uint16_t sequence, const ras_body& body) {
    transmit(gatekeeper_.encode(sequence, body, credentials()));
}

void h323_ras_client::transmit(packet message) {
    gatekeeper_.send_to(path_, std::move(message));
}

// To a multicast it answers from the port of the discovery.
void h323_ras_client::confirm_discovery(uint16_t sequence) {
    ip_addr own = path_.local.ip;
    if (ip_addr_is_loopback(answer_to_.ip))
        own = answer_to_.ip;
    else if (ip_addr_is_any(own))
        own = gatekeeper_.local_address_for(answer_to_.ip);
    const uint16_t port = path_.local.port;
    const ras::gatekeeper_confirm gcf{
        .version = h323::h225_version(),
        .gatekeeper_id = login.given_by ? login.given_by->id() : ucs2_text(),
        .ras_address = {own, port ? port : gatekeeper_.provider().options().ras_port},
        .wants_password = !login.password.empty()};
    gatekeeper_.send_to(
        {answer_to_, {own, port ? port : ras_discovery_address.port}, path_.connection},
        gatekeeper_.encode(sequence, gcf, {}));
}

void h323_ras_client::await_registration() {
    retries_ = client_retries;
    timer_.start(20 * ticks_per_second);
}

void h323_ras_client::confirm_registration(uint16_t sequence) {
    const bool owners_id = seen_alive_ || !confirm_.gatekeeper_id;
    send(sequence,
         ras::registration_confirm{
             .version = h323::h225_version(),
             .own_data = confirm_.own_data,
             .call_address = gatekeeper_call_address(),
             .aliases = confirm_.aliases,
             .gatekeeper_id = owners_id ? credentials().sender : confirm_.gatekeeper_id,
             .endpoint_id = identifier_,
             .time_to_live = request.time_to_live / ticks_per_second,
             .pregranted = path_.connection != 0,
             .maintain_connection = (request.features & ras_feature::keep_connection) != 0});
    stay_for_its_time();
}

void h323_ras_client::reject_registration(uint16_t sequence) {
    send(sequence,
         ras::registration_reject{h323::h225_version(), refusal.reason, refusal.alternate});
}

// ---- Is it still there?

void h323_ras_client::stay_for_its_time() {
    retries_ = 0;
    timer_.start(request.time_to_live);
}

void h323_ras_client::send_irq() {
    request_number_ = gatekeeper_.next_request_number();
    send(*request_number_,
         ras::info_request{packet(byte_view(command_)), {path_.local.ip, gatekeeper_.ras_port()}});
}

void h323_ras_client::poll() {
    if (!retries_)
        on_timeout(timer_);
}

void h323_ras_client::poll_now() {
    constexpr int ten_requests_left = client_retries - 10;
    if (retries_ >= ten_requests_left)
        return;
    retries_ = ten_requests_left;
    timer_.start(1);
}

void h323_ras_client::ask(octets command) {
    command_ = std::move(command);
    send_irq();
    retries_ = 0;
    timer_.start(ticks_per_second);
}

void h323_ras_client::on_info(uint16_t sequence, const ras::info_response& response) {
    if (!is_last_request(sequence))
        return;
    stay_for_its_time();
    if (!std::exchange(command_, {}).empty() && response.own_data && owner_)
        owner_->send_bound(
            ras_event_non_standard_info{reference_, octets(response.own_data.str())});
}

void h323_ras_client::unregister() {
    gatekeeper_.clients().withdraw(*this);
    now_ = state::unregistering;
    retries_ = 0;
    timer_.start(ticks_per_second);
    send_urq();
}

void h323_ras_client::send_urq() {
    request_number_ = gatekeeper_.next_request_number();
    send(*request_number_,
         ras::unregistration_request{.call_address = request.call_address, .register_again = true});
}

void h323_ras_client::on_timeout(const p_timer& expired) {
    if (&expired == &vendor_timer_) {
        if (is_registered())
            vendor_.send_head();
        return;
    }
    if (now_ == state::registering || now_ == state::released)
        return;
    if (retries_ == client_retries) {
        if (is_registered())
            log("REGISTRATION-LOST");
        return gatekeeper_.release(*this);
    }
    is_registered() ? send_irq() : send_urq();
    ++retries_;
    timer_.start(ticks_per_second);
}

// ---- Vendor data

packet h323_ras_client::encode_vendor_message(uint16_t sequence, packet data) {
    return gatekeeper_.encode(sequence, ras::vendor_message{std::move(data)}, credentials());
}

void h323_ras_client::block_received(uint8_t command, packet block) {
    if (signaling_)
        signaling_->send_bound(ras_event_tarvelonics_data{reference_, std::move(block), command});
}

byte_view h323_ras_client::cipher_key() {
    return request.features & ras_feature::enciphered_data ? byte_view(login.password)
                                                           : byte_view();
}

} // namespace tarv_os
