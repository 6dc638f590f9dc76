#include "common/protocol/sip/call/sip_call_address.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/message/sip_address.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

// ---- The dialog

static sip_socket_addr address_facing_peer(const sip_call& call) {
    if (call.client() && !ip_addr_is_any(call.client()->local().addr))
        return call.client()->local();
    return {call.sig_app.addresses.local(), call.sig_app.addresses.local_port()};
}

void sip_init_call_id(sip_call& call) {
    call.set_call_id(sip_make_call_id(address_facing_peer(call).addr));
}

// ---- This side

static sip_user_param user_param_unless(bool dropped) {
    return dropped ? sip_user_param::drop : sip_user_param::keep;
}

static std::string named_uri(str::view display_name, str::view uri) {
    if (display_name.empty())
        return lib_string("<%s>", uri);
    return lib_string("\"%s\" <%s>", sip_escape_quoted(display_name), uri);
}

// Returns an empty text for a name without a host.
static std::string uri_of_id(const ucs2_text& id, const sip_settings& settings) {
    if (sip_is_sip_uri(id) && id.view().find(u':') != std::u16string_view::npos)
        return sip_uri_from_ucs2(id);
    if (!sip_has_domain_part(id.utf8()))
        return "";
    return sip_uri_from_ucs2(str::utf8_to_ucs2(settings.uri_scheme) + u":" + std::u16string(id));
}

static std::string shown_name(const sip_call_party& party) {
    return party.restricted ? "" : party.name.utf8();
}

static std::string anonymous_at(const sip_call& call, const party_number& number, str::view host) {
    constexpr uint8_t screening = 0x03, network_provided = 0x03; // bits in octet 3a of the number
    const bool has_octet3a = number.length() > 1 && !(number.octet3() & 0x80);
    if (has_octet3a && (number.view()[1] & screening) == network_provided)
        return sip_address(host, "gateway").to_name_addr();
    if (call.provider.settings.anonymize_host)
        return named_uri("Anonymous", "sip:anonymous@anonymous.invalid");
    return sip_address(host, "anonymous").to_name_addr();
}

static std::string own_party_at(const sip_call& call, const sip_call_party& party, str::view host) {
    const sip_settings& settings = call.provider.settings;
    const sip_user_param param = user_param_unless(settings.no_user_param_in_from);
    if (party.restricted)
        return anonymous_at(call, party.number, host);
    if (call.sig_app.config.federation && sip_is_sip_uri(party.id))
        return named_uri(party.name.utf8(), sip_uri_from_ucs2(party.id));
    if (party.number.digits().empty())
        return sip_address(host, party.id.utf8(), party.name).to_name_addr(param);
    const sip_address address = sip_address::from_number_and_name(host, party.number, party.name);
    return settings.prefer_tel_uri ? address.to_tel_uri(sip_brackets::with)
                                   : address.to_name_addr(param);
}

static text registered_aor(const sip_signaling& sig_app) {
    const sip_reg* reg = sig_app.registrations.current();
    return reg ? reg->identity.aor : text();
}

text sip_own_domain(const sip_signaling& sig_app) {
    if (sig_app.config.federation && !sig_app.provider.local_domain.empty())
        return sig_app.provider.local_domain;
    return sig_app.config.local_domain.empty() ? sig_app.config.domain
                                               : sig_app.config.local_domain;
}

static std::string domain_or_local_addr(const sip_call& call, const text& domain) {
    return domain.empty() ? lib_string("%#a", address_facing_peer(call).addr) : domain.c_str();
}

static std::string from_address(const sip_call& call) {
    const sip_call_party& party = call.parties.calling();
    const sip_signaling& sig_app = call.sig_app;
    if (call.route.kind() == sip_route_kind::registrar) {
        const bool digits = !party.number.digits().empty();
        if (digits && sig_app.has(sip_option::from_number_as_name))
            return named_uri(party.restricted ? "" : lib_string("%n", party.number),
                             registered_aor(sig_app));
        if (!digits || !sig_app.has(sip_option::from_number_as_user))
            return named_uri(shown_name(party), registered_aor(sig_app));
    }
    const bool own_host = call.route.kind() == sip_route_kind::direct &&
                          !call.provider.settings.remote_domain_in_from;
    return own_party_at(call, party,
                        domain_or_local_addr(call, own_host ? sip_own_domain(call.sig_app)
                                                            : call.client()->domain));
}

static void require_outgoing(const sip_call& call) {
    if (!call.outgoing)
        assertion_failed("Not an outgoing call!");
}

void sip_init_from(sip_call& call) {
    require_outgoing(call);
    std::string from = from_address(call);
    from += lib_string(";tag=%u", sip_next_sequence());
    if (!call.sig_app.config.endpoint_id.empty())
        from += ";epid=" + call.sig_app.config.endpoint_id;
    call.dialog.set_local_uri(from);
    call.note_function("init_from", "%s", call.dialog.local_uri());
}

void sip_init_contact(sip_call& call) {
    text contact =
        call.route.kind() == sip_route_kind::registrar ? call.sig_app.addresses.contact() : "";
    if (contact.empty()) {
        const sip_socket_addr local = address_facing_peer(call);
        sip_address address = sip_address::from_number_and_host(
            local.addr, local.port, SIP_URI(call.dialog.local_uri()).user);
        address.transport = call.provider.transport_name();
        contact =
            address.to_name_addr(user_param_unless(call.provider.settings.no_user_param_in_from));
    }
    call.dialog.set_contact(contact);
    call.note_function("init_contact", "%s", contact);
}

static text identity_domain(const sip_call& call) {
    switch (call.route.kind()) {
    case sip_route_kind::registered_client:
        return call.client()->domain;
    case sip_route_kind::direct:
        return call.provider.settings.remote_domain_in_from ? call.client()->domain : text();
    case sip_route_kind::registrar:
        return call.sig_app.registrations.current()
                   ? call.sig_app.registrations.current()->identity.domain
                   : text();
    case sip_route_kind::none:
        break;
    }
    return {};
}

void sip_init_identity(sip_call& call) {
    if (!call.client())
        return;
    const sip_call_party& party = call.parties.own();
    const std::string id = party.id.utf8();
    if (call.route.kind() == sip_route_kind::registrar &&
        call.sig_app.has(sip_option::registered_identity))
        call.parties.set_local_identity(named_uri(shown_name(party), registered_aor(call.sig_app)));
    else if (!party.restricted && party.number.digits().empty() && sip_has_domain_part(id))
        call.parties.set_local_identity(
            named_uri(party.name.utf8(), uri_of_id(party.id, call.provider.settings)));
    else
        call.parties.set_local_identity(
            own_party_at(call, party, domain_or_local_addr(call, identity_domain(call))));
    call.note_function("init_identity", "%s", call.parties.local_identity());
}

// ---- The other side

static const sip_call_party& party_in_to(const sip_call& call) {
    if (call.sig_app.has(sip_option::first_called_in_to) &&
        call.route.kind() != sip_route_kind::registered_client)
        for (const sip_call_party* party : {&call.setup.first_called, &call.setup.diverting})
            if (!party->restricted && (!party->number.digits().empty() || party->id))
                return *party;
    return call.parties.called();
}

static std::string to_address(const sip_call& call) {
    const sip_settings& settings = call.provider.settings;
    const sip_user_param param = user_param_unless(settings.no_user_param_in_to);
    const sip_call_party& party = party_in_to(call);
    const text& host = call.client()->domain;
    if (!party.number.digits().empty()) {
        const sip_address address =
            sip_address::from_number_and_name(host, party.number, {}, settings.phone_context);
        return settings.prefer_tel_uri ? address.to_tel_uri(sip_brackets::with)
                                       : address.to_name_addr(param);
    }
    if (const std::string uri = uri_of_id(party.id, settings); !uri.empty())
        return named_uri("", uri);
    if (party.id)
        return sip_address(host, party.id.utf8()).to_name_addr(param);
    return lib_string("<%s:%s>", settings.uri_scheme, host.view());
}

void sip_init_to(sip_call& call) {
    require_outgoing(call);
    call.dialog.set_remote_uri(to_address(call));
    call.note_function("init_to", "%s", call.dialog.remote_uri());
}

static std::string dialled_uri(const sip_call& call) {
    const sip_settings& settings = call.provider.settings;
    const sip_call_party& party = call.parties.called();
    const text& host = call.client()->domain;
    const bool digits = !party.number.digits().empty();
    if (!digits && !party.id)
        return lib_string("%s:%s%s", settings.uri_scheme, host.view(),
                          call.provider.is_tls() ? ";transport=TLS" : "");
    if (const std::string uri = uri_of_id(party.id, settings); !digits && !uri.empty())
        return uri;

    sip_address address = digits ? sip_address::from_number_and_name(host, party.number, {})
                                 : sip_address(host, party.id.utf8());
    if (digits && settings.prefer_tel_uri)
        return address.to_tel_uri();
    if (call.provider.is_tls())
        address.transport = call.provider.transport_name();
    return address.to_uri(user_param_unless(settings.no_user_param_in_to));
}

void sip_init_request_uri(sip_call& call) {
    sip_client& client = *call.client();
    require_outgoing(call);
    if (call.route.kind() == sip_route_kind::registered_client && !client.peer.multipoint_unit()) {
        const text& registered = client.registration.contact();
        call.dialog.set_target(
            sip_get_uri_with_params(registered.empty() ? client.aor : registered));
    } else if (!call.setup.refer_to.empty() &&
               call.sig_app.has(sip_option::take_refer_to_as_remote_target)) {
        call.dialog.set_target(sip_get_uri_with_params(call.setup.refer_to));
        const sip_target_uri target = sip_parse_target_uri(call.dialog.target());
        if (call.route.kind() == sip_route_kind::direct && !ip_addr_is_any(target.addr))
            client.set_addr_port({target.addr, target.port});
    } else {
        call.dialog.set_target(dialled_uri(call));
    }
    call.note_function("init_request_uri", "%s", call.dialog.target());
}

} // namespace tarv_os
