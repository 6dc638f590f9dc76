#include "common/protocol/inet/ip6/nd/neighbour_cache.h"

#include "common/lib/enum_words.h"
#include "common/protocol/inet/core/ethernet.h"
#include "common/protocol/inet/ip6/ip6_addr.h"
#include "common/protocol/inet/ip6/ip6_trace.h"

namespace tarv_os {

// ---- Texts

constexpr enum_words<nd_state> nd_state_names{"none",  "incomplete", "reachable",
                                              "stale", "delay",      "probe"};

static std::string nd_time_text(uint64_t ms) {
    const auto high = static_cast<uint32_t>(ms >> 32), low = static_cast<uint32_t>(ms);
    return high ? lib_string("%u%10.10u", high, low) : lib_string("%u", low);
}

static std::string nd_mac_text(const mac_addr& m) {
    return lib_string("%02x-%02x-%02x-%02x-%02x-%02x", m[0], m[1], m[2], m[3], m[4], m[5]);
}

static std::string neighbour_text(const ip6_nde& entry, nd_clock& now) {
    const uint64_t difference = std::max(entry.time, now.ms()) - std::min(entry.time, now.ms());
    return lib_string(
        "nd %a mac=%s state=%s time=%s (diff=%s) %s%s", entry.address, nd_mac_text(entry.mac),
        nd_state_names[entry.state], nd_time_text(entry.time), nd_time_text(difference),
        entry.solicitations_left ? lib_string("sl=%i ", entry.solicitations_left) : "",
        entry.is_router ? "flags=R " : "");
}

std::string neighbour_cache::text(nd_clock& now) const {
    std::string lines;
    for (const auto& entry : entries_)
        lines += neighbour_text(*entry, now) + "\r\n";
    return lines;
}

std::string neighbour_cache::xml() const {
    std::string xml = "<info>";
    for (const auto& entry : entries_)
        xml += lib_string("<nd addr='%a' mac='%s' state='%s' time='%s' sl='%i'/>", entry->address,
                          nd_mac_text(entry->mac), nd_state_names[entry->state],
                          nd_time_text(entry->time), entry->solicitations_left);
    return xml + "</info>";
}

// ---- Entries

ip6_nde* neighbour_cache::find(const ip_addr& address) const {
    const auto found = by_address_.find(address);
    return found == by_address_.end() ? nullptr : found->second->get();
}

ip6_nde& neighbour_cache::insert(ip6_nde entry) {
    if (entries_.size() == most_neighbours)
        remove((*std::ranges::find_if_not(entries_, [&](const auto& older) {
                   return held_.has(held_packet::waits_for::neighbour, older->address);
               }))->address);
    const auto at = entries_.insert(entries_.end(), std::make_unique<ip6_nde>(entry));
    by_address_.emplace(entry.address, at);
    return **at;
}

void neighbour_cache::add(const ip_addr& address, const mac_addr& mac, nd_state state,
                          nd_clock& now) {
    remove(address);
    insert({state, address, mac, time_for(state, now)});
}

bool neighbour_cache::remove(const ip_addr& address) {
    const auto found = by_address_.extract(address);
    if (!found)
        return false;
    nd_clock now;
    IP6_TRACE("ip6:del %s", neighbour_text(**found.mapped(), now));
    held_.drop(held_packet::waits_for::neighbour, found.key());
    entries_.erase(found.mapped());
    return true;
}

void neighbour_cache::remove_all() {
    while (!entries_.empty())
        remove(entries_.front()->address);
}

uint64_t neighbour_cache::time_for(nd_state state, nd_clock& now) const {
    const ip6_link_parameters& p = link_.parameters;
    return now.ms() + (state == nd_state::reachable ? p.reachable_time_ms
                       : state == nd_state::delay   ? p.delay_first_probe_sec * 1000
                                                    : 0);
}

void neighbour_cache::change(ip6_nde& entry, const char* transition, nd_state state,
                             nd_clock& now) {
    IP6_TRACE("ip6:nde chg %s/%i < %s", transition, link_.index, neighbour_text(entry, now));
    entry.state = state;
    entry.time = time_for(state, now);
    entry.solicitations_left = state == nd_state::probe ? link_.parameters.ucast_solicit_xmits : 0;
    IP6_TRACE("ip6:nde chg %s/%i > %s", transition, link_.index, neighbour_text(entry, now));
}

// ---- Sending

void neighbour_cache::solicit(ip6_nde& entry, nd_clock& now) {
    link_.send_nd(entry.state == nd_state::incomplete ? ip6_solicited_node(entry.address)
                                                      : entry.address,
                  {.type = icmp6_type::neighbour_solicitation, .target = entry.address});
    entry.time = now.ms();
    entry.solicitations_left -= entry.solicitations_left > 0;
}

bool neighbour_cache::output(held_packet leaving) {
    nd_clock now;
    ip6_nde* entry = find(leaving.next_hop);
    if (!entry && leaving.marks & ip6_mark::discovery) {
        ip6_trace_failure("ip6_nd", 1);
        return false;
    }
    if (!entry) {
        entry = &insert({.state = nd_state::incomplete,
                         .address = leaving.next_hop,
                         .solicitations_left = link_.parameters.mcast_solicit_xmits});
        solicit(*entry, now);
    }
    if (entry->state == nd_state::incomplete) {
        IP6_TRACE("ip6:que ..out packet=%x (%s)", 0, neighbour_text(*entry, now));
        held_.hold(std::move(leaving));
        return true;
    }
    if (entry->state == nd_state::stale)
        change(*entry, "t1", nd_state::delay, now);
    return link_.xmit(entry->mac, std::move(leaving.whole));
}

// ---- Received messages

void neighbour_cache::learn(const ip_addr& address, const std::optional<mac_addr>& mac,
                            nd_clock& now) {
    if (!mac || ip_addr_is_unspecified(address))
        return;
    ip6_nde* entry = find(address);
    if (!entry) {
        insert({nd_state::stale, address, *mac, now.ms()});
    } else if (std::exchange(entry->mac, *mac) != *mac) {
        change(*entry, "t9", nd_state::stale, now);
        release(*entry);
    }
}

void neighbour_cache::on_advertisement(const nd_message& message, nd_clock& now) {
    ip6_nde* entry = find(message.target);
    if (!entry)
        return;
    const bool incomplete = entry->state == nd_state::incomplete;
    const bool differs = entry->mac != *message.target_mac;
    if (incomplete || message.overrides || !differs) {
        entry->mac = *message.target_mac;
        if (message.solicited)
            change(*entry, "t8", nd_state::reachable, now);
        else if (incomplete || differs)
            change(*entry, incomplete ? "t2" : "t4", nd_state::stale, now);
    } else if (entry->state == nd_state::reachable) {
        change(*entry, "t3", nd_state::stale, now);
    }
    entry->is_router = message.from_router;
    IP6_TRACE("ip6:rcv ..AR ok for %s", neighbour_text(*entry, now));
    release(*entry);
}

void neighbour_cache::release(const ip6_nde& entry) {
    for (held_packet& waiting : held_.take(held_packet::waits_for::neighbour, entry.address))
        if (!link_.xmit(entry.mac, std::move(waiting.whole)))
            held_packets::report_loss();
}

void neighbour_cache::confirm_reachable(const ip_addr& address, nd_clock& now) {
    if (ip6_nde* entry = find(address); entry && entry->state != nd_state::incomplete)
        change(*entry, "t8", nd_state::reachable, now);
}

// ---- Time

bool neighbour_cache::is_due(const ip6_nde& entry, nd_clock& now) const {
    const ip6_link_parameters& p = link_.parameters;
    const bool solicited = entry.state == nd_state::incomplete || entry.state == nd_state::probe;
    return now.ms() > entry.time + (solicited                        ? p.retrans_time_ms
                                    : entry.state == nd_state::stale ? p.stale_entry_ttl_sec * 1000
                                                                     : 0);
}

bool neighbour_cache::advance(ip6_nde& entry, nd_clock& now) {
    switch (entry.state) {
    case nd_state::stale:
        return false;
    case nd_state::reachable:
        change(entry, "t5", nd_state::stale, now);
        return true;
    case nd_state::delay:
        change(entry, "t6", nd_state::probe, now);
        break;
    case nd_state::incomplete:
    case nd_state::probe:
        break;
    }
    if (!entry.solicitations_left)
        return false;
    solicit(entry, now);
    return true;
}

void neighbour_cache::step(nd_clock& now) {
    for (auto next = entries_.begin(); next != entries_.end();)
        if (ip6_nde& entry = **next++; is_due(entry, now) && !advance(entry, now))
            remove(entry.address);
}

} // namespace tarv_os
