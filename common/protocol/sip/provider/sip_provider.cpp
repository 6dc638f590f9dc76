#include "common/protocol/sip/provider/sip_provider.h"

#include "common/os/log_events.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "common/protocol/sip/provider/sip_cause_map.h"
#include "common/protocol/sip/provider/sip_host.h"

namespace tarv_os {

sip_provider::sip_provider(const char* name) : module_entity(name), voip_provider("SIP", *this) {}

void sip_provider::begin(sip_protocol protocol) {
    protocol_ = protocol;
    nat_.emplace(*this);
    refresh_nonce();
}

sip_call* sip_provider::find_call(uint32_t call_number) const {
    const auto found = calls_by_number_.find(call_number);
    return found == calls_by_number_.end() ? nullptr : found->second;
}

// ---- The IP stack

// Returns the question unanswered if there is no provider.
template <class Question>
static Question ask_ip_stack(serial& asker, socket_provider* provider, Question question) {
    return provider ? asker.ask(provider->get_ip_provider(), question) : question;
}

bool sip_provider::check_private_addr(const ip_addr& addr) {
    return ask_ip_stack(*this, ip4_provider, socket_event_addr_check_private{.addr = addr}).result;
}

bool sip_provider::check_local_addr(const ip_addr& addr) {
    return ask_ip_stack(*this, ip4_provider, socket_event_addr_check_local{.addr = addr}).result;
}

static socket_event_get_local_addr from_any_interface(const ip_addr& towards) {
    return {.remote_addr = towards, .if_name = {'*'}};
}

sip_provider::local_address sip_provider::get_local_addr(const ip_addr& towards) {
    const bool ip6 = !ip_addr_is_v4_mapped(towards) && !ip_addr_is_unspecified(towards);
    const auto answer =
        ask_ip_stack(*this, ip6 ? ip6_provider : ip4_provider, from_any_interface(towards));
    return {answer.addr, answer.mask};
}

bool sip_provider::is_local_addr(const ip_addr& addr) {
    constexpr uint8_t ip4_loopback_net = 127;
    if (ip_addr_is_any(addr))
        return false;
    if (addr == sip_loopback_addr ||
        (ip_addr_is_v4_mapped(addr) && addr.v4_bytes()[0] == ip4_loopback_net))
        return true;
    return ask_ip_stack(*this, ip4_provider, from_any_interface(addr)).addr == addr;
}

bool sip_provider::is_outside_local_net(const ip_addr& destination) {
    if (ip_addr_is_any(destination))
        return false;
    const local_address local = get_local_addr(destination);
    return !ip_addr_match_mask(destination, local.addr, local.mask);
}

// ---- Names

const char* sip_provider::srv_prefix() const {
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

std::string sip_provider::host_alias(std::string_view name) const {
    const sip_host_cache::entry* known = sip_host_cache::instance().find_target(name);
    return known ? known->target : std::string();
}

// ---- The nonce of challenges

void sip_provider::refresh_nonce() {
    constexpr uint32_t lifetime = 300 * timestamps_per_second;
    const uint32_t now = kernel::get_timestamp();
    if (!nonce_.empty() && now - nonce_drawn_ <= lifetime /* the stamps wrap around */ &&
        !proofs.is_full())
        return;
    const guid drawn = kernel::create_guid();
    nonce_ = lib_string("%.*H", drawn.size(), drawn.data());
    nonce_drawn_ = now;
    proofs.clear(); // the signatures were made with the old nonce
}

// ---- Causes

unsigned sip_provider::map_q931_to_sip(uint8_t cause) const {
    if (cause == cause_call_rejected && settings.cause_21_to_403)
        return 403;
    return sip_code_of_cause(cause);
}

// ---- The log

void sip_provider::log_line(const sip_log_entry& entry) {
    if (!traces.log)
        return;
    std::string line = lib_string("%s(%#a:%u)", entry.event, entry.addr.addr, entry.addr.port);
    if (!entry.domain.empty())
        line += lib_string(",DOMAIN=%s", entry.domain);
    line += sip_aliases_for_log(entry.aliases);
    if (!entry.reason.empty())
        line += lib_string(",Reason=%s", entry.reason);
    std::ranges::replace_if(
        // Peers choose their names, and must not start a new line.
        line, [](char c) { return c == '\r' || c == '\n'; }, ' ');
    send(log_provider, log_event_packet_prefix(entry.category, 0, packet(line)));
}

} // namespace tarv_os
