// What a SIP module does for all of its objects: addresses, names, NAT, nonce, causes and the log.
#include "common/os/log_events.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "common/protocol/sip/provider/sip_cause_map.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

// ---- The IP stack

// Unanswered without a provider.
template <class Question>
static Question ask_ip_stack(serial& asker, socket_provider* provider, Question question) {
    return provider ? asker.ask(provider->get_ip_provider(), question) : question;
}

bool sip::check_private_addr(const ip_addr& addr) {
    return ask_ip_stack(*this, ip4_provider, socket_event_addr_check_private{.addr = addr}).result;
}

bool sip::check_local_addr(const ip_addr& addr) {
    return ask_ip_stack(*this, ip4_provider, socket_event_addr_check_local{.addr = addr}).result;
}

sip::local_address sip::get_local_addr(const ip_addr& towards) {
    const bool ip6 = !ip_addr_is_v4_mapped(towards) && !ip_addr_is_unspecified(towards);
    const auto answer = ask_ip_stack(*this, ip6 ? ip6_provider : ip4_provider,
                                     socket_event_get_local_addr{.remote_addr = towards});
    return {answer.addr, answer.mask};
}

bool sip::is_local_addr(const ip_addr& addr) {
    constexpr uint8_t ip4_loopback_net = 127;
    if (ip_addr_is_any(addr))
        return false;
    if (addr == sip_loopback_addr ||
        (ip_addr_is_v4_mapped(addr) && addr.v4_bytes()[0] == ip4_loopback_net))
        return true;
    const socket_event_get_local_addr of_any_interface{.remote_addr = addr, .if_name = {'*'}};
    return ask_ip_stack(*this, ip4_provider, of_any_interface).addr == addr;
}

bool sip::is_outside_local_net(const ip_addr& destination) {
    if (ip_addr_is_any(destination))
        return false;
    const local_address local = get_local_addr(destination);
    return !ip_addr_match_mask(destination, local.addr, local.mask);
}

// ---- Names

const char* sip::srv_prefix() const {
    switch (protocol_) {
    case sip_protocol::tcp:
        return "_sip._tcp.";
    case sip_protocol::tls:
        return settings.microsoft_stuff ? "_sipinternaltls._tcp." : "_sips._tcp.";
    case sip_protocol::udp:
        break;
    }
    return "_sip._udp.";
}

std::string sip::host_alias(std::string_view name) const {
    const sip_host_cache::entry* known = sip_host_cache::instance().find_target(name);
    return known ? known->target : std::string();
}

bool sip::queue_dns_event(str::view name, const sip_dns_query_context& context, bool recursion) {
    const serial* asker = context.owner.get();
    if (!asker || !dns_provider_.get())
        return false;
    const context_t number = ++last_dns_query_;
    note("sip::queue_dns_event() src=%s.%u domain_name=%s caller=%x", asker->name(), asker->level(),
         name, number);
    dns_queries_.emplace(number, std::make_unique<sip_dns_query_context>(context));
    send(dns_provider_, dns_event_query(name, number, context.qtype, recursion));
    return true;
}

void sip::on_dns_result(dns_event_query_result& e, serial*) {
    const auto query = dns_queries_.extract(e.context);
    serial* asker = query ? query.mapped()->owner.get() : nullptr;
    if (auto* sig_app = dynamic_cast<sip_signaling*>(asker))
        sig_app->hosts().dns_result(e, *query.mapped());
    else if (auto* call = dynamic_cast<sip_call*>(asker))
        call->dns_result(e, *query.mapped());
    else if (auto* client = dynamic_cast<sip_client*>(asker); client && !client->ended())
        client->dns_result(e, *query.mapped());
    else
        debug::printf("sip::serial_event(DNS_QUERY_RESULT) Not found");
}

// ---- NAT

void sip::start_nat_discovery(const sip_socket_addr& stun_server, const sip_socket_addr& reserve) {
    if (nat_type_ > stun_nat_type::blocked || discovering_nat_)
        return;
    if (trace)
        debug::printf("SIP: Starting NAT discovery with STUN server %#a:%u ...", stun_server.addr,
                      stun_server.port);
    discovering_nat_ = true;
    reserve_stun_server_ = reserve;
    send(*stun_client_, stun_event_discovery{.addr = stun_server.addr, .port = stun_server.port});
}

void sip::on_nat_type(stun_event_discovery_result& e, serial*) {
    constexpr uint32_t discovery_failed = 0x70001;
    discovering_nat_ = false;
    nat_type_ = e.nat_type;
    debug::printf("SIP: NAT type discovered: %s", stun_nat_type_name(nat_type_));
    if (nat_type_ != stun_nat_type::blocked) {
        if (std::exchange(nat_alarm_, false))
            clear_alarm(*this, discovery_failed);
        return;
    }

    if (!std::exchange(nat_alarm_, true))
        raise_alarm(*this, discovery_failed, "NAT discovery failed",
                    lib_string("<stun addr='%a' port='%u'/>", e.addr, e.port));
    const sip_socket_addr tried{e.addr, e.port}, reserve = reserve_stun_server_;
    if (ip_addr_is_any(reserve.addr))
        start_nat_discovery(tried);
    else
        start_nat_discovery(reserve, tried);
}

// ---- The nonce of challenges

void sip::refresh_nonce() {
    constexpr uint32_t stamps_per_second = 8000, lifetime = 300 * stamps_per_second;
    const uint32_t now = kernel::get_timestamp();
    if (!nonce_.empty() && now - nonce_drawn_ <= lifetime) // the stamps wrap around
        return;
    const guid drawn = kernel::create_guid();
    nonce_ = lib_string("%.*H", drawn.size(), drawn.data());
    nonce_drawn_ = now;
}

// ---- Causes

unsigned sip::map_q931_to_sip(uint8_t cause) const {
    if (cause == cause_call_rejected && settings.cause_21_to_403)
        return 403;
    return sip_code_of_cause(cause);
}

uint8_t sip::map_sip_to_q931(unsigned code) {
    return sip_cause_of_code(code);
}

// ---- The log

void sip::log_line(const sip_log_entry& entry) {
    if (!traces.log)
        return;
    std::string line = lib_string("%s(%#a:%u)", entry.event, entry.addr.addr, entry.addr.port);
    if (!entry.domain.empty())
        line += lib_string(",DOMAIN=%s", entry.domain);
    line += sip_aliases_for_log(entry.aliases);
    if (!entry.reason.empty())
        line += lib_string(",Reason=%s", entry.reason);
    std::ranges::replace_if(
        line, [](char c) { return c == '\r' || c == '\n'; }, ' '); // peers choose their names
    send(log_provider, log_event_packet_prefix(entry.category, 0, packet(line)));
}

} // namespace tarv_os
