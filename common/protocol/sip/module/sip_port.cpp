// Finds the endpoint, registration or interface that handles a new request.
#include "common/protocol/sip/provider/sip_port.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/endpoint/sip_registrar.h"
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/interface/sip_request_filter.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

// ---- Life

sip_port::sip_port(sip_provider& provider, const sip_transport_config& config)
    : sip_transport(provider, config), provider(provider) {}

sip_port::~sip_port() = default;

void sip_port::drop_endpoints() {
    for (sip_client& client : endpoints.all())
        client.unregister();
}

void sip_port::update_users() {
    for (sip_client& client : endpoints.all())
        client.update();
    for (sip_registrar& registrar : registrars)
        registrar.update();
    for (sip_signaling& sig_app : interfaces)
        sig_app.update();
}

void sip_port::connection_lost(tsip_conn_ref connection) {
    for (sip_signaling& sig_app : interfaces)
        sig_app.registrations.connection_lost(connection);
}

std::optional<sip_transport::proxy_domain> sip_port::domain_of_proxy(std::string_view name) const {
    for (const sip_signaling& sig_app : interfaces) {
        const std::string &proxy = sig_app.hosts.proxies()[0].name,
                          &alt = sig_app.hosts.proxies()[1].name;
        if (!sig_app.config.domain.empty() && (name == proxy || name == alt))
            return proxy_domain{proxy, alt, sig_app.config.domain.c_str()};
    }
    return std::nullopt;
}

// ---- Calls

sip_call* sip_port::find_call(const sip_dialog_key& dialog, const sip_client* only_of) const {
    if (dialog.call_id.empty())
        return nullptr;
    for (sip_call& call : calls_by_id.find(dialog.call_id))
        if ((!only_of || call.client() == only_of) && call.dialog.is(dialog))
            return &call;
    return nullptr;
}

// If two phones behind a forking proxy have answered, ends the call with the second one. Otherwise
// that phone would stay connected without audio.
void sip_port::late_invite_response(const SIPMessage& response, const sip_destination& source) {
    const std::string_view callee = sip_get_tag(response.header(sip_header::to));
    for (const sip_call& call : calls_by_id.find(response.call_id())) {
        const std::string_view talking = sip_get_tag(call.dialog.remote_uri());
        if (call.outgoing && !talking.empty() && !callee.empty() && talking != callee)
            cancelled_invites.remember(*call.client(), response.call_id(),
                                       SIP_CSeq(response).number, call.auth);
    }
    cancelled_invites.recv_final(response, source);

    sip_call* const call =
        response.response_code() < 300
            ? find_call({.call_id = response.call_id(),
                         .remote_tag = callee,
                         .local_tag = sip_get_tag(response.header(sip_header::from))})
            : nullptr;
    if (call && call->client() && call->client()->admission.is_at_peer(source.addr, call))
        sip_read_overdue_answer(*call, response);
}

// ---- The owner of a new request

// Returns the endpoint that was created first. Either argument may be null.
static sip_client* earlier_client(sip_client* one, sip_client* other) {
    return !one || (other && other->rank < one->rank) ? other : one;
}

static std::string_view from_uri_of(const SIPMessage& request) {
    return sip_get_uri(request.header(sip_header::from));
}

static bool makes_endpoint(const sip_new_request& request) {
    using enum sip_method;
    const auto opening = {invite, subscribe, message, publish, notify, refer};
    return request.method == register_ ||
           (!request.multicast && std::ranges::count(opening, request.method));
}

sip_transaction_user* sip_port::find_owner(const sip_new_request& request) {
    const SIPMessage& message = request.message;
    sip_transaction_user* owner = find_client_by_dialog(message);
    if (!owner && request.method == sip_method::notify)
        owner = find_notify_target(message);
    if (!owner)
        owner = find_client_by_contact(message, request.source.addr);
    if (!owner && request.method == sip_method::register_)
        owner = find_client_with_new_contact(request);
    if (!owner)
        owner = find_client_by_address(request);
    if (!owner && request.method == sip_method::options)
        if (sip_signaling* asked =
                find_sig_app(request.source, message.request_uri(), request.method))
            owner = &asked->requests;
    if (!owner)
        owner = find_client_by_alias(request);
    if (owner || !makes_endpoint(request))
        return owner;
    return &endpoints.make({.aor = from_uri_of(message),
                            .source_port = request.source.port,
                            .remote_cert_name = request.cert_name,
                            .behind_nat = request.behind_nat});
}

bool sip_port::is_from_unregistered(const sip_new_request& request) {
    if (!makes_endpoint(request) || request.method == sip_method::register_)
        return false;
    const std::array senders{find_client_by_contact(request.message, request.source.addr),
                             find_client_by_address(request), find_client_by_alias(request)};
    if (std::ranges::any_of(senders, [](const sip_client* c) { return c && c->registered(); }))
        return false;
    const sip_signaling* asked =
        find_sig_app(request.source, request.message.request_uri(), request.method);
    return asked && asked->config.registers() && !sip_is_server(*asked, request.source.addr);
}

sip_client* sip_port::find_client_by_dialog(const SIPMessage& request) const {
    const sip_dialog_key dialog{.call_id = request.call_id(),
                                .remote_tag = sip_get_tag(request.header(sip_header::from)),
                                .local_tag = sip_get_tag(request.header(sip_header::to))};
    const sip_call* call = find_call(dialog);
    sip_client* found = call ? call->client() : nullptr;
    if (!dialog.local_tag.empty())
        for (const sip_inbound_subscription& subscription :
             subscriptions_by_id.find(dialog.call_id))
            if (subscription.local_tag() == dialog.local_tag)
                found = earlier_client(found, &subscription.client);
    return found;
}

bool sip_port::is_follow_up(const SIPMessage& request) const {
    if (SIP_CSeq(request).method == sip_method::register_)
        return find_client_by_contact(request);
    return !sip_get_tag(request.header(sip_header::to)).empty() && find_client_by_dialog(request);
}

// Scripts may play the same call twice, byte for byte, or repeat a REFER whose transfer has failed.
// These requests aren't retransmissions.
bool sip_port::is_played_again(const SIPMessage& request, uint64_t number) const {
    const sip_method method = SIP_CSeq(request).method;
    if (method == sip_method::invite) // the call found below would be this INVITE's own call
        return false;
    const sip_call* const call = find_call({.call_id = request.call_id()});
    if (!call || call->is_control())
        return false;
    return number <= call->newest_earlier_request ||
           (method == sip_method::refer && number <= call->newest_failed_refer);
}

static bool registration_has_uri(const sip_reg& reg, std::string_view uri) {
    return std::ranges::any_of(
        std::array{&reg.identity.contact, &reg.identity.gruu, &reg.identity.aor},
        [&](const text* own) { return !own->empty() && sip_get_uri(*own) == uri; });
}

sip_transaction_user* sip_port::find_notify_target(const SIPMessage& notify) const {
    const std::string_view call_id = notify.call_id();
    const std::string_view tag = sip_get_tag(notify.header(sip_header::to));
    for (sip_signaling& sig_app : interfaces) {
        if (sig_app.subscriptions.find(call_id, tag))
            return &sig_app.requests;
        const std::array registrations{sig_app.registrations.primary(),
                                       sig_app.registrations.secondary()};
        for (sip_reg* reg : registrations)
            if (reg && reg->subscription().has_dialog(call_id, tag))
                return reg;
        for (const sip_reg* reg : registrations)
            if (reg && registration_has_uri(*reg, sip_get_uri(notify.request_uri())))
                return &sig_app.requests;
    }
    return nullptr;
}

// Returns the user whom a gateway names in other headers than From, or an empty text.
static std::string asserted_user(const SIPMessage& request) {
    std::string user = SIP_Authorization(request, sip_challenger::proxy).username;
    for (const auto row : {sip_header::p_asserted_identity, sip_header::p_preferred_identity})
        if (user.empty() && request.has_header(row))
            user = SIP_URI(request.header(row)).user;
    return user;
}

// A REGISTER never belongs to another user's endpoint with the same Contact. It would be accepted
// as a refresh, and its own user would stay unregistered.
sip_client* sip_port::find_client_by_contact(const SIPMessage& request,
                                             const ip_addr& source) const {
    const std::string contact(sip_get_uri_with_params(SIP_Contact(request).address));
    sip_client* const any = endpoints.find_by_contact(contact, source);
    if (!any)
        return nullptr;
    const std::string from = SIP_URI(from_uri_of(request)).user;
    if (SIP_CSeq(request).method == sip_method::register_)
        return endpoints.find_by_contact(contact, source, from);
    for (const std::string& user : {asserted_user(request), from}) {
        sip_client* const own =
            user.empty() ? nullptr : endpoints.find_by_contact(contact, source, user);
        if (own)
            return own;
    }
    return any;
}

// The phone keeps its endpoint. Otherwise its calls and lamps would end with the former Contact.
sip_client* sip_port::find_client_with_new_contact(const sip_new_request& request) const {
    for (sip_client* client : endpoints.bindings_of(from_uri_of(request.message)))
        if (client->registration.replaces_contact(request.message, request.source))
            return client;
    return nullptr;
}

sip_client* sip_port::find_client_by_address(const sip_new_request& request) const {
    return endpoints.find_by_sender(request.sender, from_uri_of(request.message));
}

// Phones send these requests without a Contact header (RFC 3261, section 11.1, RFC 3428, RFC 3903).
static bool needs_no_contact(sip_method method) {
    using enum sip_method;
    return method == options || method == message || method == publish;
}

// Returns the user who has sent the request, or an empty text. For a request without Contact, this
// may be the user in From.
static std::string sending_user(const sip_new_request& request) {
    const SIPMessage& message = request.message;
    const bool contactless =
        needs_no_contact(request.method) && !message.has_header(sip_header::contact);
    if (request.method != sip_method::invite && !contactless)
        return {};
    const std::string user = asserted_user(message);
    return user.empty() && contactless ? SIP_URI(message.header(sip_header::from)).user : user;
}

sip_client* sip_port::find_client_by_alias(const sip_new_request& request) const {
    const std::string user = sending_user(request);
    sip_client* found = nullptr;
    if (!user.empty())
        for (const alias_entry& alias : sip_alias_spellings(user))
            found = earlier_client(found, endpoints.find_by_alias(request.sender, alias));
    return found;
}

// ---- The interface of a request

sip_signaling* sip_port::find_sig_app(const sip_socket_addr& source, str::view request_uri,
                                      sip_method method) {
    // An ENUM interface accepts everything, so it is asked last. Otherwise it would take the calls
    // of each line whose settings change, because such a line moves to the end of the list.
    for (const bool by_enum : {false, true})
        for (sip_signaling& each : interfaces)
            if ((each.config.voip_type == sip_voip_type::enum_gateway) == by_enum &&
                sip_accepts_request(each, source.addr, request_uri, method))
                return &each;
    return nullptr;
}

bool sip_port::find_active_sig_app() const {
    for (const sip_signaling& each : interfaces)
        if (each.config.voip_type == sip_voip_type::registrar)
            return true;
    return false;
}

} // namespace tarv_os
