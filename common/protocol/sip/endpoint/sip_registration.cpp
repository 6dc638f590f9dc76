// Handles the decisions of the call layer about a registration, and the end of a registration.
#include "common/protocol/sip/endpoint/sip_registration.h"

#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/endpoint/sip_digest_check.h"
#include "common/protocol/sip/endpoint/sip_registrar.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/message/sip_address.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

sip_registration::sip_registration(sip_client& client)
    : client_(client), aliases_(sip_aliases_of_user(SIP_URI(client.aor).user)) {}

void sip_registration::log(std::string event, const sip_socket_addr& addr, str::view reason,
                           str::view domain) const {
    client_.provider.log_line({.category = "GK",
                               .event = std::move(event),
                               .domain = domain,
                               .addr = addr,
                               .aliases = aliases_,
                               .reason = reason});
}

// ---- Discovery: whether the call layer knows the user, and under which password

void sip_registration::discover(sip_registrar& registrar, bool domain_matched) {
    forget_discovery();
    registrar_ = &registrar;
    discovery_ = registrar.queue_discovery(*this);
    registrar.send_bound(ras_event_discovery{.context = discovery_,
                                             .addr = source_.addr,
                                             .port = source_.port,
                                             .own_id = domain_matched,
                                             .alias = aliases_});
}

void sip_registration::forget_discovery() {
    if (discovery_)
        registrar_->forget_discovery(std::exchange(discovery_, 0));
}

static sip_password password_in(const ras_event_discovery_confirm& confirm,
                                const sip_provider& provider) {
    if (!confirm.password.empty())
        return sip_password::from_protected({confirm.password.data(), confirm.password.size()});
    const sip_signaling* sig_app =
        provider.find_signaling(reinterpret_cast<const signaling*>(confirm.password_holder));
    return sig_app ? sig_app->config.account.password : sip_password();
}

void sip_registration::discovery_confirmed(const ras_event_discovery_confirm& confirm) {
    client_.note_function("discovery_confirmed");
    if (!pending_ || client_.registered())
        return;
    log("DISCOVER-OK", source_);
    log("REGISTER-IN", source_);
    password_ = password_in(confirm, client_.provider);
    if (!authenticate(confirm))
        return;
    if (str::contains(client_.aor, sip_multicast_host))
        return redirect(
            sip_address(registrar_->local_domain, SIP_URI(client_.aor).user).to_name_addr());

    ras_event_registration request = registration_request(source_);
    request.v6 = SIP_Accept(*pending_->request()).has_type(sip_content_type::own_data);
    registrar_->send_bound(std::move(request));
}

// Returns false if the REGISTER has been refused.
bool sip_registration::authenticate(const ras_event_discovery_confirm& confirm) {
    authenticated_ = false;
    if (password_.empty() || source_.addr == sip_loopback_addr)
        return true;
    const SIPMessage& request = *pending_->request();
    sip_digest_check check;
    if (request.has_header(sip_header::authorization))
        check = sip_check_digest(client_, SIP_Authorization(request, sip_challenger::server),
                                 "REGISTER", source_.addr, "discovery_confirmed");
    authenticated_ = check.lets_register();
    if (authenticated_)
        return true;

    log("REGISTER-REJ", source_, "Authentication failed");
    if (check.nonce && confirm.id) {
        registrar_->send_bound(ras_event_security_denial{*confirm.id});
        refuse_and_block(403);
    } else {
        refuse(401, {.challenge = {.realm = client_.domain,
                                   .nonce = sip_next_nonce(client_.provider, check, source_.addr),
                                   .stale = check.is_stale()}});
    }
    return false;
}

void sip_registration::discovery_rejected(const ras_event_discovery_reject& reject) {
    client_.note_function("discovery_rejected", "reason_txt=%s ...", reject.info);
    if (client_.registered())
        return;
    if (ip_addr_is_any(alternative_.addr))
        alternative_ = {reject.addr, reject.name};
    if (sip_registrar* next = list<sip_registrar>::next(*registrar_))
        return discover(*next);

    if (ip_addr_is_any(alternative_.addr)) {
        log("DISCOVER-REJ", source_, reject.info);
        return refuse_and_block(404, warning_of(reject.info));
    }
    client_.note_function("discovery_rejected", "Redirecting client to %a (%S) ", alternative_.addr,
                          alternative_.name.view());
    log(lib_string("DISCOVER-REJ->%a", alternative_.addr), source_);
    redirect(alternative_);
}

// ---- Registration: whether the call layer accepts the endpoint

static octets with_closing_zero(const text& value) {
    return value.empty() ? octets() : octets(value.c_str(), value.size() + 1);
}

ras_event_registration sip_registration::registration_request(const sip_socket_addr& from) const {
    return {.context = discovery_,
            .addr = from.addr,
            .port = from.port,
            .alias = aliases_,
            .product = with_closing_zero(product_),
            .authenticated = authenticated_,
            .version = with_closing_zero(version_)};
}

void sip_registration::registration_confirmed(const ras_event_registration_confirm& confirm) {
    forget_discovery();
    if (client_.registered())
        return registration_verify_result(confirm);
    client_.note_function("registration_confirmed");
    if (!confirm.sig)
        assertion_failed("ras_event_registration_confirm::sig is NULL");
    handle_ = confirm.reference;
    client_.serve_at(client_.provider.find_signaling(confirm.sig));
    if (!client_.sig_app || !pending_) // the interface or the REGISTER no longer exists
        return refuse(503);

    client_.set_state(sip_client::state_id::registered);
    confirmed_aliases_ = confirm.alias;
    sip_alias_list_merge(aliases_, confirmed_aliases_);
    client_.port().endpoints.update_indexes(client_);
    log("REGISTER-OK", source_);
    client_.note_function("registration_confirmed", "local addr/port: %#a:%u (behind_nat=%u)",
                          client_.local().addr, client_.local().port, client_.behind_nat);
    find_destination(confirm);
}

void sip_registration::find_destination(const ras_event_registration_confirm& confirm) {
    const sip_target_uri target = sip_parse_target_uri(contact_);
    if (client_.behind_nat) {
        client_.set_addr_port(source_);
    } else if (!ip_addr_is_any(target.addr)) {
        client_.set_addr_port({target.addr, target.port});
    } else if (const auto* known = sip_host_cache::instance().find_addr(target.host)) {
        client_.set_addr_port({known->addr, target.port ? target.port : known->port}, target.host);
    } else {
        if (!target.has_host())
            contact_resolved({}, {});
        else if (!client_.look_up(target.host, *pending_, target.port))
            contact_resolved({}, target.host);
        return;
    }
    accept(*pending_.take(), confirmed_aliases_, confirm.data);
}

void sip_registration::contact_resolved(const sip_socket_addr& found, const text& host) {
    if (!ip_addr_is_any(found.addr)) {
        client_.set_addr_port(found, host);
    } else {
        client_.note_function("dns_result", "Failed to resolve '%s'", host);
        client_.set_addr_port({source_.addr, sip_parse_target_uri(contact_).port}, host);
    }
    accept(*pending_.take(), aliases_);
}

void sip_registration::registration_rejected(const ras_event_registration_reject& reject) {
    constexpr uint16_t account_occupied = 260;
    client_.note_function("registration_rejected", "reason=%u reason_txt=%s ...", reject.reason,
                          reject.info);
    if (reject.verify || client_.registered()) {
        log("UNREGISTER-OUT", client_.remote(), reject.info);
        client_.calls.end_all();
        return refuse(503);
    }
    if (!ip_addr_is_any(reject.addr)) {
        client_.note_function("registration_rejected", "Redirecting client to %a ...", reject.addr);
        return redirect(alternative{reject.addr, reject.name});
    }
    if (reject.reason == account_occupied)
        return refuse(486);
    if (sip_registrar* next = list<sip_registrar>::next(*registrar_)) {
        log("TRY-NEXT", source_);
        return discover(*next);
    }
    log("REGISTER-REJ", source_, reject.info);
    refuse(503, {.warning = warning_of(reject.info)});
}

// ---- Verification: whether the call layer still accepts it after a change of configuration

void sip_registration::registration_verify(const ras_event_registration_verify& verify) {
    client_.note_function("registration_verify");
    if (verify.unregister) {
        log("UNREGISTER-OUT", client_.remote(), verify.info);
        return client_.unregister();
    }
    forget_discovery();
    discovery_ = registrar_->queue_discovery(*this);
    ras_event_registration request = registration_request(client_.remote());
    request.verify = true;
    request.refreshed = handle_;
    registrar_->send_bound(std::move(request));
}

void sip_registration::registration_verify_result(const ras_event_registration_confirm& confirm) {
    if (sip_signaling* sig_app = client_.provider.find_signaling(confirm.sig))
        client_.serve_at(sig_app);
    if (confirm.reference)
        handle_ = confirm.reference;
    if (confirm.alias && !confirm.alias.equal(confirmed_aliases_)) {
        confirmed_aliases_ = confirm.alias;
        aliases_ = sip_aliases_of_user(SIP_URI(client_.aor).user);
        sip_alias_list_merge(aliases_, confirmed_aliases_);
        log("UNREGISTER-OUT", client_.remote(), "Alias changed");
    }
    client_.port().endpoints.update_indexes(client_);
}

// ---- The end

void sip_registration::start_expiry_timer() {
    constexpr uint32_t grace = 2;
    client_.expiry_timer().start((interval_ + grace) * ticks_per_second);
}

bool sip_registration::has_calls() const {
    return !client_.calls.incoming().empty() || !client_.calls.outgoing().empty();
}

void sip_registration::expired() {
    constexpr uint32_t error_registration_expired = 0x7000a;
    client_.note("SIP-Client(%s.%u) Registration expired for <%s>", client_.name(), client_.level(),
                 client_.aor);
    const bool lives_elsewhere =
        moved_ && client_.port().endpoints.registered_at(client_.remote()).size() > 1;
    if (has_calls() && (lives_elsewhere || client_.provider.settings.keep_active_endpoints))
        return start_expiry_timer();
    log("REGISTRATION-LOST", client_.remote());
    client_.provider.log_error(client_, error_registration_expired, "Registration expired",
                               lib_string("<reg_expired aor='%s' contact='%s' />",
                                          str::xml_escape(client_.aor), str::xml_escape(contact_)));
    client_.calls.end_all(); // a phone that renews its registration too late still has its calls
    client_.unregister();
}

void sip_registration::end() {
    forget_discovery();
    if (registrar_ && handle_)
        registrar_->send_bound(ras_event_unregistration{.addr = client_.remote().addr,
                                                        .port = client_.remote().port,
                                                        .reference = std::exchange(handle_, 0)});
    registrar_ = nullptr;
}

} // namespace tarv_os
