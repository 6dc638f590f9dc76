// Handling of REGISTER requests.
#include "common/lib/codec/base64.h"
#include "common/protocol/inet/ip_blacklist.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/endpoint/sip_digest_check.h"
#include "common/protocol/sip/endpoint/sip_registrar.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "common/protocol/sip/provider/sip_host.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/transport/tsip_connections.h"

namespace tarv_os {

constexpr std::string_view every_contact = "*";

// Addresses from which the last registration was refused for good.
static ip_blacklist& blocked_senders() {
    constexpr uint32_t seconds = 20;
    static ip_blacklist senders(seconds);
    return senders;
}

static sip_socket_addr source_of(const sip_tas& tas) {
    return {tas.source_addr(), tas.source_port()};
}

static std::string registering_user(const SIPMessage& request) {
    return SIP_URI(SIP_To(request).address).user;
}

static uint32_t granted_interval(const sip_tas& tas, const SIP_Contact& contact,
                                 const sip_settings& settings) {
    constexpr uint32_t least = 30, usual = 120, a_day = 86400;
    const uint32_t wanted = SIP_Expires(*tas.request()).value_or(contact.get_expires(usual));
    if (!wanted)
        return 0;
    if (sip_client::count() > 100)
        return usual + sip_client::load_allowance();
    if (tas.source_addr() == sip_loopback_addr)
        return a_day;
    return std::clamp(wanted, least, settings.accept_any_reg_interval ? sip_max_interval : usual);
}

void sip_client::recv_register(sip_tas& tas, SIPMessage& request) {
    note_function("recv_register");
    registration.recv_register(tas, request);
    unregister_if_unused();
}

void sip_registration::recv_register(sip_tas& tas, const SIPMessage& request) {
    if (!check_request(tas, request))
        return;
    const SIP_Contact contact(request);
    const uint32_t interval = granted_interval(tas, contact, client_.provider.settings);
    if (!interval)
        return remove(tas, contact.address == every_contact);
    if (!is_refresh(tas, contact) && !require_password(tas))
        return;

    blocked_senders().expire(kernel::get_uptime());
    if (!client_.registered() && blocked_senders().find(tas.source_addr())) {
        client_.note("sip_client::recv_register() %#a is blocked", tas.source_addr());
        return tas.discard();
    }
    if (const sip_socket_addr source = source_of(tas); replaces_contact(request, source)) {
        const sip_target_uri target = sip_parse_target_uri(contact.address);
        source_ = source;
        client_.behind_nat |= !ip_addr_is_any(target.addr) && target.addr != source.addr;
        client_.set_addr_port({source.addr, target.port}, client_.destination().name);
    }
    set_binding(tas, contact, interval);
    if (client_.registered())
        refresh(tas);
    else
        begin(tas);
}

// ---- Checks

// The scheme "sips" means TLS, even if the URI names TCP or no transport (RFC 3261, section
// 26.2.2).
static bool is_reached_by(const sip_provider& provider, const SIP_URI& contact) {
    if (provider.is_tls() && contact.scheme == sip_scheme::sips)
        return true;
    return str::equal_nocase(contact.transport.empty() ? "UDP" : contact.transport,
                             provider.transport_name());
}

// Returns false if the request has been answered.
bool sip_registration::check_request(sip_tas& tas, const SIPMessage& request) const {
    const auto answer = [&](unsigned code) {
        tas.xmit_register_response(code);
        return false;
    };
    if (client_.provider.stopped())
        return answer(503);
    if (pending_)
        return answer(491);
    if (const SIP_Require required(request); !required.list.empty()) {
        const bool negotiates = required.list.front() == sip_option_tag::sec_agree &&
                                request.has_header(sip_header::security_client);
        return answer(negotiates ? 494 : 420);
    }
    if (!request.has_header(sip_header::contact))
        return answer(200); // the sender only asks for its bindings, and gets none

    const std::string contact = SIP_Contact(request).address;
    if (contact != every_contact && !is_reached_by(client_.provider, SIP_URI(contact))) {
        tas.xmit_register_redirect(lib_string("%s;transport=%s", request.request_uri(),
                                              client_.provider.transport_name()));
        return false;
    }

    const std::string to_text = SIP_To(request).address, from_text = SIP_From(request).address;
    const SIP_URI to(to_text), from(from_text);
    if (to.user.empty() || to.host.empty() || from.user.empty() || from.host.empty())
        return answer(400);
    if (str::utf8_casecmp(to.user, from.user) || str::utf8_casecmp(to.host, from.host)) {
        client_.note("SIP: Reject 3rd party registration for %s from %s ...", to_text, from_text);
        return answer(403);
    }
    return true;
}

bool sip_registration::has_contact(const SIP_Contact& contact) const {
    return contact_ == text(sip_get_uri_with_params(contact.address));
}

// True if the phone repeats its registration from the same address, perhaps with another interval.
// This needs no credentials, because the phone may also end its registration without them.
bool sip_registration::is_refresh(const sip_tas& tas, const SIP_Contact& contact) const {
    return client_.admission.comes_from_phone(tas) && has_contact(contact);
}

// The phone is recognised by its address, its Call-ID and the CSeq number. That must have grown,
// because scripts may play a second phone with a copy of the first phone's REGISTER. If a phone
// registers two Contacts on purpose, both REGISTERs come from the same port. A phone behind NAT
// that corrects its Contact also uses the same port, but the new Contact matches its public address
// better: the phone has learnt that address from our response.
bool sip_registration::replaces_contact(const SIPMessage& request,
                                        const sip_socket_addr& source) const {
    const SIP_Contact contact(request);
    const bool is_same_phone = source.addr == source_.addr &&
                               request.call_id() == call_id_.view() &&
                               SIP_CSeq(request).number > cseq_;
    // The phone may also end the registration of its former Contact.
    const bool ends = !SIP_Expires(request).value_or(contact.get_expires(1));
    if (!is_same_phone || ends || has_contact(contact))
        return false;
    const auto closeness = [&](str::view uri) { // how much of the phone's address the URI names
        const sip_target_uri named = sip_parse_target_uri(uri);
        return named.addr != source.addr ? 0 : named.port != source.port ? 1 : 2;
    };
    return source.port != source_.port || closeness(contact.address) > closeness(contact_);
}

// A change needs valid credentials, because any sender can put the phone's Contact into a REGISTER.
// Returns false if the request has been answered.
bool sip_registration::require_password(sip_tas& tas) const {
    const ip_addr& source = tas.source_addr();
    if (password_.empty() || source == sip_loopback_addr)
        return true;
    const sip_digest_check shown =
        sip_check_digest(client_, SIP_Authorization(*tas.request(), sip_challenger::server),
                         "REGISTER", source, "recv_register");
    if (shown.lets_register())
        return true;
    // A phone gives up if it gets the same nonce again, unless the challenge says that the nonce is
    // stale. After a wrong password it must give up, or it would never stop.
    tas.xmit_register_response(
        401, {.challenge = {.realm = client_.domain,
                            .nonce = sip_next_nonce(client_.provider, shown, source),
                            .stale = !shown.nonce}});
    return false;
}

// ---- The binding

void sip_registration::set_binding(const sip_tas& tas, const SIP_Contact& contact,
                                   uint32_t interval) {
    const SIPMessage& request = *tas.request();
    const text contact_before = contact_, gruu_before = gruu_;
    if (contact.address.empty() || contact.address == every_contact)
        contact_ = lib_string("sip:%s@%#a:%u", sip_escape_user(registering_user(request)),
                              tas.source_addr(), tas.source_port());
    else
        contact_ = sip_get_uri_with_params(contact.address);
    read_gruu(request, contact);
    client_.peer.read_register(request);
    interval_ = interval;
    if (contact_ != contact_before || gruu_ != gruu_before)
        client_.port().endpoints.update_indexes(client_);
}

// Reads the GRUU parameters of RFC 5627, or of its tenth draft.
void sip_registration::read_gruu(const SIPMessage& request, const SIP_Contact& contact) {
    constexpr size_t instance_limit = 255;
    const SIP_Supported supported(request);
    gruu_style_ = supported.has_tag(sip_option_tag::gruu)      ? gruu_style::standard
                  : supported.has_tag(sip_option_tag::gruu_10) ? gruu_style::draft_10
                                                               : gruu_style::none;
    const std::string instance = contact.get_param("+sip.instance");
    if (gruu_style_ == gruu_style::none || instance.empty())
        return;
    instance_ = sip_trim(instance, "<>").substr(0, instance_limit);
    gruu_ = gruu_style_ == gruu_style::standard
                ? lib_string("%s;gr=%s", client_.aor, instance_)
                : lib_string("%s;opaque=%s;gruu", client_.aor, instance_);
}

void sip_registration::remove(sip_tas& tas, bool all_bindings) {
    std::vector<sip_client*> leaving;
    if (all_bindings)
        leaving = client_.port().endpoints.bindings_of(client_.aor);
    std::erase(leaving, &client_);
    leaving.push_back(&client_);
    for (const sip_client* each : leaving)
        if (!each->admission.comes_from_phone(tas) && !each->registration.require_password(tas))
            return;

    log("UNREGISTER-IN", client_.remote());
    tas.xmit_response(200);
    if (sip_inbound_subscription* own = client_.subscriptions.find(sip_event_package::reg))
        client_.subscriptions.remove(*own);
    for (sip_client* each : leaving)
        if (each->registered()) {
            each->calls.end_all();
            each->unregister();
        }
}

// True if the phone uses another Call-ID than before, although it isn't one of the phones that use
// a new one in each REGISTER.
bool sip_registration::notices_restart(const sip_tas& tas) {
    // Two phones of a user at different places may have the same private address, and so share this
    // endpoint. They alternate, and neither has restarted.
    const bool from_elsewhere = client_.behind_nat && tas.source_addr() != client_.remote().addr;
    const SIPMessage& request = *tas.request();
    const bool repeats = request.call_id() == call_id_.view();
    repeats_call_id_ |= repeats && SIP_CSeq(request).number != cseq_; // else it is a retransmission
    return repeats_call_id_ && !repeats && !from_elsewhere;
}

void sip_registration::refresh(sip_tas& tas) {
    if (notices_restart(tas))
        client_.calls.verify_sessions();
    const sip_target_uri target = sip_parse_target_uri(contact_);
    if (client_.behind_nat) {
        client_.set_addr_port(source_of(tas));
    } else if (moved_ && !has_calls() && target.addr == tas.source_addr()) {
        moved_ = false; // the phone is reachable at its old address again
        client_.set_addr_port({target.addr, target.port});
    } else if (arrived_at_ != tas.local_addr()) { // our own address has changed
        client_.set_addr_port(client_.remote(), client_.destination().name);
    }
    accept(tas, aliases_);
    client_.provider.refresh_nonce();
}

// ---- A new registration

void sip_registration::read_product(const SIP_User_Agent& agent) {
    if (!agent.products.empty()) {
        product_ = agent.products.front().name;
        version_ = agent.products.front().version;
    } else if (!agent.text.empty()) {
        const sip_pair parts = sip_split_pair(agent.text, '/').value_or(sip_pair{agent.text});
        product_ = parts.name;
        version_ = parts.value;
    }
    client_.peer.read_product(agent);
}

// True if the phone uses an address of this system as domain. May ask the IP stack.
static bool means_any_registrar(sip_provider& provider, std::string_view domain) {
    const ip_addr addr = str::to_ip(domain).address;
    return domain == sip_multicast_host || addr == sip_multicast_addr ||
           provider.is_local_addr(addr);
}

void sip_registration::begin(sip_tas& tas) {
    read_product(SIP_User_Agent(*tas.request()));
    aliases_ = sip_aliases_of_user(registering_user(*tas.request()));
    client_.set_state(sip_client::state_id::registering);
    pending_ = &tas;
    source_ = source_of(tas);

    // This question to the IP stack must come before the loop. Scripts expect it even if a
    // registrar accepts the domain.
    const bool any = means_any_registrar(client_.provider, client_.domain);
    const list<sip_registrar>& registrars = client_.port().registrars;
    for (sip_registrar& each : registrars) {
        const bool matched = each.accepts_domain(client_.domain);
        if (matched || (any && &each == registrars.first())) {
            log("DISCOVER-IN", source_, {}, client_.domain);
            return discover(each, matched);
        }
    }
    client_.note("SIP: Not maintaining bindings for domain: %s", client_.domain);
    refuse(404, {.warning = "Not maintaining bindings for domain"});
}

// ---- Answers. All but accept() end the endpoint.

// The headers of a message may have at most 4 KB in total, and the response repeats some headers of
// the request.
static size_t room_for_bindings(const sip_tas& tas, const packet& aliases) {
    constexpr size_t all_headers = 4000, own_headers = 600, per_alias_byte = 3;
    const size_t taken = own_headers + tas.request()->used() + per_alias_byte * aliases.length();
    return all_headers - std::min(taken, all_headers);
}

void sip_registration::accept(sip_tas& tas, const packet& aliases, const octets& own_data) {
    if (client_.port().reliable()) {
        client_.keep_connection(tas.connection());
        client_.port().connections().mark_authenticated(tas.connection());
    }
    call_id_ = tas.request()->call_id();
    cseq_ = SIP_CSeq(*tas.request()).number;
    arrived_at_ = tas.local_addr();
    const std::string bindings = build_contact(room_for_bindings(tas, aliases), own_data);
    tas.xmit_register_response(200,
                               {.contact = bindings, .expires = interval_, .aliases = aliases});
    start_expiry_timer();
}

void sip_registration::refuse(unsigned code, const sip_register_response& response) {
    if (sip_tas* tas = pending_.take())
        tas->xmit_register_response(code, response);
    client_.unregister();
}

void sip_registration::refuse_and_block(unsigned code, const text& warning) {
    if (pending_) {
        client_.note("SIP: Put %#a to ip_blacklist", source_.addr);
        blocked_senders().add(source_.addr, kernel::get_uptime());
    }
    refuse(code, {.warning = warning});
}

void sip_registration::redirect(str::view contact) {
    if (sip_tas* tas = pending_.take())
        tas->xmit_register_redirect(contact);
    client_.unregister();
}

void sip_registration::redirect(const alternative& to) {
    redirect(lib_string("%s;phys=%S;maddr=%a", client_.aor, to.name.view(), to.addr));
}

text sip_registration::warning_of(const text& reason) const {
    if (reason.empty())
        return {};
    return lib_string("399 %s \"%s\"", client_.domain, sip_escape_quoted(reason));
}

// ---- The Contact of a 200: always this binding, and the others as far as they fit

std::string sip_registration::build_contact(size_t room, const octets& own_data) const {
    constexpr size_t shortest_entry = 16, own_data_limit = 188;
    constexpr std::string_view separator = ", ";
    std::string own = binding_entry(interval_, gruu_style_);
    if (!own_data.empty() && own_data.size() <= own_data_limit)
        own += ";tarv-param=\"" + base64_encode({own_data.data(), own_data.size()}) + '"';

    std::string before, after;
    for (const sip_client* other :
         client_.port().endpoints.bindings_of(client_.aor, room / shortest_entry)) {
        if (other == &client_)
            continue;
        const sip_registration& binding = other->registration;
        const std::string entry = binding.binding_entry(binding.seconds_left(), gruu_style_);
        if (before.size() + own.size() + after.size() + separator.size() + entry.size() > room)
            break;
        if (other->rank < client_.rank)
            before.append(entry).append(separator);
        else
            after.append(separator).append(entry);
    }
    return before + own + after;
}

std::string sip_registration::binding_entry(uint32_t seconds, gruu_style style) const {
    std::string entry = lib_string("<%s>;expires=%u", contact_, seconds);
    if (style != gruu_style::none && gruu_)
        entry += lib_string(";%s=\"%s\";+sip.instance=\"%s\"",
                            style == gruu_style::standard ? "pub-gruu" : "gruu", gruu_, instance_);
    return entry;
}

uint32_t sip_registration::seconds_left() const {
    sys_timer& timer = client_.expiry_timer();
    return timer.running() ? timer.expiry() - std::min(timer.expiry(), kernel::get_uptime())
                           : interval_;
}

} // namespace tarv_os
