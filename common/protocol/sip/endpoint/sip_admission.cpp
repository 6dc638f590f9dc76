#include "common/protocol/sip/endpoint/sip_admission.h"

#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/endpoint/sip_digest_check.h"
#include "common/protocol/sip/interface/sip_request_filter.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

// Refuses the request. A 401 or 407 contains a challenge for the endpoint.
static void turn_away(const sip_client& client, sip_server_transaction& tas, unsigned code,
                      const sip_digest_check& shown = {}) {
    const sip_own_challenge challenge{.realm = client.domain,
                                      .nonce =
                                          sip_next_nonce(client.provider, shown, tas.source_addr()),
                                      .stale = shown.is_stale()};
    if (tas.kind() == sip_transaction::kind_id::tas_invite)
        static_cast<sip_tas_invite&>(tas).xmit_reject(code, {.challenge = challenge});
    else
        static_cast<sip_tas&>(tas).xmit_reject(code, {.challenge = challenge});
}

bool sip_admission::admit(sip_server_transaction& tas, SIPMessage& request, const char* handler) {
    if (require_interface(tas, request, handler)) {
        if (!validate_calling_domain(tas, request))
            return false; // the request may be waiting for DNS
        const bool in_call = client_.calls.find(request);
        if (in_call && client_.registration.password().empty()
                ? require_address_or_credentials(tas, request)
                : require_credentials(tas, request))
            return true;
    }
    client_.unregister_if_unused();
    return false;
}

// ---- The interface

bool sip_admission::find_interface(const sip_server_transaction& tas, const SIPMessage& request) {
    // A replaced interface keeps its running calls. New ones belong to its successor.
    const bool ending = client_.sig_app && client_.sig_app->lifecycle.stopped() &&
                        !client_.registered() && !client_.calls.find(request);
    if (client_.sig_app && !ending)
        return interface_accepts(tas);
    sip_signaling* const found = client_.port().find_sig_app({tas.source_addr(), tas.source_port()},
                                                             request.request_uri(), tas.method());
    if (ending && !found) // it has no successor
        return interface_accepts(tas);
    client_.serve_at(found);
    if (found && found->config.registers() && tas.method() == sip_method::subscribe)
        watcher_ = tas.source_addr();
    return found;
}

bool sip_admission::interface_accepts(const sip_server_transaction& tas) const {
    return !watcher_ || client_.registered() || tas.method() == sip_method::subscribe ||
           sip_accepts_sender(*client_.sig_app, tas.source_addr());
}

bool sip_admission::require_interface(sip_server_transaction& tas, SIPMessage& request,
                                      const char* handler) {
    if (find_interface(tas, request))
        return true;
    if (!client_.port().find_active_sig_app()) {
        turn_away(client_, tas, 404);
    } else if (request.has_header(sip_header::proxy_authorization)) {
        client_.note_function(handler, "No sig_app assigned.");
        turn_away(client_, tas, 403);
    } else {
        turn_away(client_, tas, 407); // a registered gateway can then prove its identity
    }
    return false;
}

// A sender that only subscribes may put the server's address into its Contact. Without this check,
// the server's calls would then be attributed to that sender.
bool sip_admission::trusts_remote_address() const {
    const ip_addr& remote = client_.remote().addr;
    return !ip_addr_is_any(remote) && (!watcher_ || client_.registered() || watcher_ == remote);
}

// ---- The domain

bool sip_admission::validate_calling_domain(sip_server_transaction& tas, SIPMessage& request) {
    if (request.verified || !client_.provider.is_tls() || !client_.sig_app ||
        !client_.sig_app->config.federation)
        return true;
    const std::string claimed = SIP_URI(SIP_From(request).address).host;
    client_.note_function("validate_calling_domain", "from_domain=%s cert_name=%s ...", claimed,
                          client_.remote_cert_name);
    if (!claimed.empty() && str::equal_nocase(claimed, client_.remote_cert_name))
        return true;
    if (claimed.empty() || !client_.look_up(claimed, tas))
        sender_looked_up(tas, {});
    return false;
}

void sip_admission::sender_looked_up(sip_server_transaction& tas, const ip_addr& found) {
    if (ip_addr_is_any(found) || found != tas.source_addr()) {
        turn_away(client_, tas, 403);
        return client_.unregister_if_unused();
    }
    tas.request()->verified = true;
    tas.deliver_again();
}

// ---- The password

bool sip_admission::require_credentials(sip_server_transaction& tas, SIPMessage& request) {
    const bool only_tells =
        tas.method() == sip_method::message || tas.method() == sip_method::publish;
    if (client_.registration.password().empty() || (only_tells && comes_from_phone(tas)))
        return true;
    const sip_digest_check shown = check_auth(request, tas.source_addr());
    if (shown.lets_act())
        return true;
    turn_away(client_, tas, tas.method() == sip_method::invite ? 407 : 401, shown);
    return false;
}

bool sip_admission::comes_from_phone(const sip_server_transaction& tas) const {
    return client_.registered() &&
           client_.registration.source() == sip_socket_addr{tas.source_addr(), tas.source_port()};
}

bool sip_admission::require_address_or_credentials(sip_server_transaction& tas,
                                                   SIPMessage& request) {
    if (is_of_peer(tas.source_addr(), request))
        return true;
    if (client_.registered() || !client_.registration.password().empty())
        return require_credentials(tas, request);
    turn_away(client_, tas, 403); // this peer has no password, so a challenge would be useless
    return false;
}

// A provider may use many gateways, which have no password. They prove by the tags of the dialog
// that they take part in the call (RFC 3261, section 12).
bool sip_admission::is_of_peer(const ip_addr& source, const SIPMessage& request) const {
    const sip_call* call = client_.calls.find(request);
    const bool signs = client_.registered() || !client_.registration.password().empty();
    return is_at_peer(source, call) ||
           (call && !signs && sip_client_calls::names_dialog(*call, request));
}

static bool is_reached_at(const sip_client& client, const ip_addr& addr) {
    return addr == client.remote().addr || addr == client.registration.source().addr;
}

// True if a request from this address may belong to the peer. The peer may have several addresses:
// a phone registers again when it moves, and a call may pass several proxies.
bool sip_admission::is_at_peer(const ip_addr& source, const sip_call* call) const {
    if (is_reached_at(client_, source) || (call && client_.calls.comes_from(*call, source)))
        return true;
    if (!call && ip_addr_is_any(client_.remote().addr)) // the peer's address isn't known yet
        return true;
    const sip_signaling* sig_app = client_.sig_app;
    if (!client_.registered())
        return sig_app && (sip_is_server(*sig_app, source) || sig_app->hosts.has_proxy_at(source));
    return std::ranges::any_of(
        client_.port().endpoints.bindings_of(client_.aor),
        [&](const sip_client* binding) { return is_reached_at(*binding, source); });
}

// True if the credentials were made for the called number. Otherwise an attacker could replay the
// credentials of a recorded call to call other numbers (RFC 2617, section 3.2.2.5). During a call,
// phones keep signing the first number.
static bool signs_target(const sip_client& client, std::string_view signed_uri,
                         const SIPMessage& request) {
    const std::string user = SIP_URI(signed_uri).user;
    return user.empty() || user == SIP_URI(request.request_uri()).user ||
           client.calls.find(request);
}

sip_digest_check sip_admission::check_auth(const SIPMessage& request, const ip_addr& source) const {
    const bool to_proxy = request.has_header(sip_header::proxy_authorization);
    const SIP_Authorization shown(request,
                                  to_proxy ? sip_challenger::proxy : sip_challenger::server);
    switch (shown.scheme) {
    case sip_auth_scheme::digest: {
        sip_digest_check check = sip_check_digest(
            client_, shown, request.header(sip_header::request_method), source, "check_auth");
        // The number may also differ because a proxy has changed it. So a phone is accepted if it
        // signs a new nonce.
        if (check.lets_act() && !check.own_nonce && !signs_target(client_, shown.uri, request))
            check.ask_for_own_nonce();
        return check;
    }
    case sip_auth_scheme::kerberos:
        debug::printf("KERBEROS to be implemented");
        break;
    case sip_auth_scheme::ntlm:
    case sip_auth_scheme::tls_dsk:
        debug::printf("sip_client::check_auth(%s.%u) Unsupported authentication scheme (%u)",
                      client_.name(), client_.level(), shown.scheme);
        break;
    }
    return {};
}

} // namespace tarv_os
