#include "common/protocol/sip/provider/sip_host.h"

#include "common/os/debug.h"
#include "common/os/kernel.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/message/sip_uri.h"

#include <algorithm>
#include <map>

namespace tarv_os {

constexpr size_t max_host_name = 255;
constexpr size_t max_host_addresses = 10;

sip_target_uri sip_parse_target_uri(str::view text) {
    const SIP_URI uri(text);
    sip_target_uri target{.host = str::copy(uri.host, max_host_name),
                          .addr = str::to_ip(uri.maddr.empty() ? uri.host : uri.maddr).address,
                          .port = uri.get_port(0)};
    if (!uri.transport.empty())
        target.protocol = sip_transport_from_text(uri.transport);
    return target;
}

// ---- SRV answers

namespace {

// SRV targets with the same priority, in the order of the DNS answer.
struct srv_group {
    std::vector<sip_srv_target> targets;
    std::vector<uint16_t> weights;
};

ip_addr address_of_target(const dns_event_query_result& answer, std::string_view target) {
    for (const packet& record : answer.ar_rrs)
        if (dns_rr_get_type(record) == dns_type::a &&
            str::equal_nocase(dns_rr_get_name(record), target))
            return dns_rr_get_a(record);
    return dns_ip_literal(target).value_or(ip_addr{});
}

std::map<uint16_t, srv_group> srv_groups_by_priority(const dns_event_query_result& answer,
                                                     uint32_t ends) {
    std::map<uint16_t, srv_group> groups;
    size_t kept = 0;
    for (const packet& record : answer.answer_rrs) {
        const std::optional<dns_srv> srv = dns_rr_get_srv(record);
        if (!srv)
            break;
        if (srv->target.empty() || srv->target.size() > max_host_name)
            continue;
        const ip_addr addr = address_of_target(answer, srv->target);
        if (!ip_addr_is_any(addr))
            sip_host_cache::instance().add(srv->target, addr, srv->port, ends);
        if (kept++ >= max_host_addresses)
            continue;
        srv_group& group = groups[srv->priority];
        group.targets.push_back({srv->target, addr, srv->port, srv->priority});
        group.weights.push_back(srv->weight);
    }
    return groups;
}

bool is_among(std::span<const sip_socket_addr> servers, const sip_srv_target& target) {
    sip_socket_addr at{target.addr, target.port};
    if (const auto* known = sip_host_cache::instance().find_addr(target.name);
        known && ip_addr_is_any(at.addr))
        at.addr = known->addr;
    return std::ranges::find(servers, at) != servers.end();
}

} // namespace

// Returns one target for each of the four best priorities. If there are fewer priorities, the
// remaining targets of the last one follow.
sip_srv_targets sip_srv_order(const dns_event_query_result& answer, str::view name,
                              std::span<const sip_socket_addr> in_use, uint32_t ends) {
    constexpr size_t priorities = 4;
    std::map<uint16_t, srv_group> groups = srv_groups_by_priority(answer, ends);
    if (groups.empty())
        return {};

    sip_srv_targets order{.ttl = dns_rr_get_ttl(answer.answer_rrs[0])};
    for (auto& [priority, group] : groups) {
        if (order.targets.size() == priorities)
            break;
        auto picked = std::ranges::find_if(
            group.targets, [&](const sip_srv_target& each) { return is_among(in_use, each); });
        if (picked == group.targets.end())
            picked = group.targets.begin() + sip_weighted_pick(group.weights);
        order.targets.push_back(std::move(*picked));
        group.targets.erase(picked);
    }
    if (groups.size() < priorities)
        std::ranges::move(groups.rbegin()->second.targets, std::back_inserter(order.targets));

    const sip_srv_target& first = order.targets.front();
    if (!ip_addr_is_any(first.addr))
        sip_host_cache::instance().add(name, first.addr, first.port, ends);
    return order;
}

// ---- Hosts

void sip_host::set_text(str::view configured) {
    *this = {};
    // An IPv6 address contains colons, too.
    const size_t colon = configured.find(':', str::to_ip(configured).end);
    if (colon != configured.npos && colon == configured.rfind(':')) {
        name = configured.substr(0, colon);
        fixed_port = static_cast<uint16_t>(str::to_unsigned(configured.substr(colon + 1), 10));
    } else {
        name = configured;
    }
    refresh_ = refresh::due;
}

void sip_host::add_addr(const sip_socket_addr& addr, uint16_t priority) {
    if (ip_addr_is_any(addr.addr) || addrs_.size() == max_host_addresses)
        return;
    const auto place = std::ranges::upper_bound(priorities_, priority);
    addrs_.insert(addrs_.begin() + (place - priorities_.begin()),
                  {addr.addr, fixed_port ? fixed_port : addr.port});
    priorities_.insert(place, priority);
}

void sip_host::set_results(std::span<const sip_srv_target> found, uint16_t default_port,
                           uint32_t ttl) {
    constexpr uint32_t ttl_bits = 0x7fffffff;
    forget_outdated();
    for (const sip_srv_target& target : found)
        add_addr({target.addr, target.port ? target.port : default_port}, target.priority);
    refresh_ = refresh::at_deadline;
    // Waits one second more, because the uptime has no fractions of a second.
    deadline_ = kernel::get_uptime() + (ttl & ttl_bits) + 1;
    lookup_failed = found.empty();
    if (lookup_failed)
        debug::printf("SIP: DNS lookup failed for '%s'", name);
}

void sip_host::forget_outdated() {
    if (!std::exchange(outdated_, false))
        return;
    addrs_.clear();
    priorities_.clear();
    failed_mask = 0; // the bits belonged to the old addresses
}

void sip_host::set_failed(const sip_socket_addr& addr, bool failed) {
    for (size_t index = 0; index < addrs_.size(); ++index) {
        const uint32_t bit = 1u << index;
        if (addrs_[index] == addr)
            failed_mask = failed ? failed_mask | bit : failed_mask & ~bit;
    }
}

bool sip_host::has_dns_name() const {
    return !name.empty() && !dns_ip_literal(name);
}

bool sip_host::lookup_due() const {
    return has_dns_name() && (refresh_ == refresh::due || (refresh_ == refresh::at_deadline &&
                                                           deadline_ <= kernel::get_uptime()));
}

void sip_host::begin_lookup() {
    outdated_ = true;
    refresh_ = refresh::under_way;
}

void sip_host::retry_lookup(uint32_t seconds) {
    lookup_failed = true;
    refresh_ = seconds ? refresh::at_deadline : refresh::due;
    if (seconds)
        deadline_ = kernel::get_uptime() + seconds;
}

std::optional<uint16_t> sip_host::priority_of(const sip_socket_addr& addr) const {
    const auto known = std::ranges::find(addrs_, addr);
    return known == addrs_.end() ? std::nullopt
                                 : std::optional(priorities_[known - addrs_.begin()]);
}

sip_socket_addr sip_host::get_addr(size_t index) const {
    return index < addrs_.size() ? addrs_[index] : sip_socket_addr();
}

// ---- The cache

sip_host_cache& sip_host_cache::instance() {
    static sip_host_cache cache;
    return cache;
}

void sip_host_cache::add(str::view name, const ip_addr& addr, uint16_t port, uint32_t ends) {
    put({.name = std::string(name), .addr = addr, .port = port, .ends = ends});
}

void sip_host_cache::add_srv(str::view name, str::view target, uint16_t port) {
    std::erase_if(entries_, [&](const entry& known) {
        return !known.target.empty() && str::equal_nocase(known.name, name);
    });
    put({.name = std::string(name), .target = std::string(target), .port = port});
}

void sip_host_cache::remove_outdated(str::view name, std::span<const sip_srv_target> now) {
    std::erase_if(entries_, [&](const entry& known) {
        const auto is_known = [&](str::view other) { return str::equal_nocase(known.name, other); };
        return known.target.empty() &&
               (is_known(name) || std::ranges::any_of(now, is_known, &sip_srv_target::name)) &&
               std::ranges::find(now, known.addr, &sip_srv_target::addr) == now.end();
    });
}

void sip_host_cache::put(entry added) {
    constexpr size_t capacity = 40;
    const auto is_same = [&](const entry& known) {
        return known.port == added.port && known.addr == added.addr &&
               str::equal_nocase(known.name, added.name) &&
               str::equal_nocase(known.target, added.target);
    };
    if (const auto known = std::ranges::find_if(entries_, is_same); known != entries_.end()) {
        known->ends = added.ends;
        return;
    }
    entries_.push_back(std::move(added));
    if (entries_.size() > capacity)
        entries_.pop_front();
}

const sip_host_cache::entry* sip_host_cache::find_addr(str::view name) const {
    for (const entry& known : entries_)
        if (known.target.empty() && str::equal_nocase(known.name, name) &&
            (known.ends == forever || known.ends > kernel::get_uptime()))
            return &known;
    return nullptr;
}

const sip_host_cache::entry* sip_host_cache::find_target(str::view name) const {
    for (const entry& known : entries_)
        if (!known.target.empty() && str::equal_nocase(known.name, name))
            return &known;
    return nullptr;
}

bool sip_host_cache::has(str::view name, const ip_addr& addr) const {
    return std::ranges::any_of(entries_, [&](const entry& known) {
        return known.target.empty() && known.addr == addr && str::equal_nocase(known.name, name);
    });
}

} // namespace tarv_os
