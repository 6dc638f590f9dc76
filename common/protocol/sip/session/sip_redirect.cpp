// The peer's server redirects an INVITE to another target.
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

static SIP_Contact best_contact(const SIPMessage& response, sip_protocol protocol) {
    SIP_Contact best(response);
    unsigned best_q = 0;
    for (const SIP_Contact& contact : SIP_Contact::all(response)) {
        const std::string in_uri = SIP_URI(contact.address).transport;
        const std::string transport = in_uri.empty() ? contact.get_param("transport") : in_uri;
        if (sip_transport_from_text(transport) == protocol && contact.get_q() > best_q) {
            best = contact;
            best_q = contact.get_q();
        }
    }
    return best;
}

static void let_app_reroute(sip_call& call, const SIP_URI& target) {
    const sig_party called = target.get_party();
    call.reroute();
    call.report_facility(fty_event_diversion_callreroute{
        .last_rerouting = {call.parties.called().number, call.parties.called().id},
        .called = {called.number, called.name},
        .reason = diversion_reason::unconditional,
        .counter = 1,
        .subscription_option = diversion_notice::with_number});
}

// Some servers put the port for "maddr" into "phone-context=name@host:port".
static std::optional<uint16_t> port_in_context(std::string_view context) {
    const size_t colon = context.find(':', context.find('@'));
    if (colon == context.npos)
        return {};
    return static_cast<uint16_t>(sip_parse_number(context.substr(colon + 1)).value_or(0));
}

// Sends the INVITE to another target. Returns false while the address is being looked up.
static bool redirect_to(sip_call& call, const SIP_URI& target) {
    sip_client& client = *call.client();
    sip_socket_addr to{target.get_host_addr(), target.get_port(call.provider.default_port())};
    text host_name;
    if (!target.maddr.empty()) {
        to = {
            str::to_ip(target.maddr).address,
            port_in_context(target.phone_context).value_or(target.get_port(client.remote().port))};
    } else if (ip_addr_is_any(to.addr)) {
        host_name = target.host;
        if (const auto* known = sip_host_cache::instance().find_addr(target.host))
            to.addr = known->addr;
        else if (call.route.await_redirect({.host = target.host, .port = target.get_port(0)}))
            return false;
    }

    if (ip_addr_is_any(to.addr))
        debug::printf("SIP: No dest_addr for redirect.");
    else if (call.route.kind() == sip_route_kind::registered_client)
        debug::printf("SIP: Not accepting redirect from registered client.");
    else
        client.set_addr_port(to, host_name);
    return true;
}

bool sip_follow_redirect(sip_call& call, const SIPMessage& response) {
    sip_client& client = *call.client();
    const bool choice = response.response_code() == 300;
    const SIP_Contact contact =
        choice ? best_contact(response, call.provider.protocol()) : SIP_Contact(response);
    if (contact.address.empty())
        return false;

    const SIP_URI target(contact.address);
    if (!choice && !call.provider.settings.no_app_rerouting && !target.user.empty() &&
        target.user != SIP_URI(call.dialog.target()).user) {
        let_app_reroute(call, target);
    } else if (!call.route.count_redirect()) {
        client.calls.unbind(call);
    } else {
        call.dialog.set_target(sip_get_uri_with_params(contact.address));
        const bool ready = redirect_to(call, target);
        client.note_function("recv_reject", "redirected to %s ...", call.dialog.target());
        if (ready)
            call.invites.send_new();
    }
    return true;
}

} // namespace tarv_os
