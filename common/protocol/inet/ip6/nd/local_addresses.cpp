#include "common/protocol/inet/ip6/nd/local_addresses.h"

#include "common/lib/enum_words.h"
#include "common/protocol/inet/ip6/ip6_addr.h"
#include "common/protocol/inet/ip6/ip6_trace.h"

namespace tarv_os {

// ---- Texts

constexpr enum_words<ip6_laddr::state> laddr_state_names{"", "tentative", "valid-preferred",
                                                         "valid-deprecated"};

static std::string laddr_flag_letters(const ip6_laddr& entry) {
    return lib_string("%s%s%s", entry.flags & ip6_laddr::from_mac ? "E" : "",
                      entry.flags & ip6_laddr::configured ? "M" : "",
                      entry.flags & ip6_laddr::advertised ? "R" : "");
}

static bool has_passed(const ip6_laddr& entry, uint32_t lifetime, nd_clock& now) {
    return lifetime != nd_forever && uint64_t{entry.created} + lifetime < now.uptime();
}

static std::string time_left(const ip6_laddr& entry, uint32_t lifetime, nd_clock& now) {
    return lifetime == nd_forever ? "infinite"
           : has_passed(entry, lifetime, now)
               ? "invalid"
               : nd_duration_text(entry.created + lifetime - now.uptime());
}

static std::string laddr_text(const ip6_laddr& entry, nd_clock& now) {
    std::string text = lib_string("la addr=%a index=%i ", entry.address, entry.slot);
    if (entry.now != ip6_laddr::state::group)
        text += lib_string("state=%s ", laddr_state_names[entry.now]);
    const auto [preferred, valid] = entry.lifetimes;
    for (const auto& [name, seconds] :
         {std::pair("i-sec", entry.created), std::pair("p-sec", preferred), std::pair("d", valid)})
        if (seconds && seconds != nd_forever)
            text += lib_string("%s=%i ", name, seconds);
    return text + lib_string(" pref=%s valid=%s flag=%s", time_left(entry, preferred, now),
                             time_left(entry, valid, now), laddr_flag_letters(entry));
}

std::string local_addresses::text(nd_clock& now) const {
    std::string lines;
    for (const auto& entry : entries_)
        lines += laddr_text(*entry, now) + "\r\n";
    return lines;
}

void local_addresses::add_xml(xml_io& xml, xml_io::index parent, nd_clock& now) const {
    for (const auto& entry : entries_) {
        const xml_io::index element = xml.add_tag(parent, "laddr");
        xml.add_attrib_printf(element, "addr", "%a", entry->address);
        xml.add_attrib(element, "type", ip6_class_of(entry->address));
        xml.add_attrib(element, "state", laddr_state_names[entry->now]);
        xml.add_attrib(element, "pref", time_left(*entry, entry->lifetimes.preferred, now));
        xml.add_attrib(element, "valid", time_left(*entry, entry->lifetimes.valid, now));
        xml.add_attrib(element, "flag", laddr_flag_letters(*entry));
        xml.add_attrib_hex(element, "scope", ip6_scope_of(entry->address));
    }
}

// ---- Lookups

ip6_laddr* local_addresses::find(const ip_addr& address) const {
    const auto found = std::ranges::find(entries_, address, &ip6_laddr::address);
    return found == entries_.end() ? nullptr : found->get();
}

bool local_addresses::is_tentative(const ip_addr& address) const {
    const ip6_laddr* entry = find(address);
    return entry && entry->now == ip6_laddr::state::tentative;
}

bool local_addresses::has_link_local() const {
    const ip6_laddr* entry = find(slots_[0]);
    return entry && entry->now == ip6_laddr::state::preferred;
}

std::optional<ip_addr> local_addresses::select_source(const ip_addr& dst) const {
    ip6_source_choice choice(dst);
    for (const auto& entry : entries_)
        if (entry->is_valid())
            choice.offer(entry->address);
    if (!choice.best())
        debug::printf("ip6:selectsrc on if=%i to %a failed.", link_.index, dst);
    return choice.best();
}

std::optional<ip_addr> local_addresses::source_after_dad(const ip_addr& dst) const {
    ip6_source_choice choice(dst);
    for (const auto& entry : entries_)
        if (entry->now != ip6_laddr::state::group)
            choice.offer(entry->address);
    return choice.best() ? choice.best() : select_source(dst);
}

// ---- Adding and removing

void local_addresses::add(const ip_addr& address, uint8_t flags, nd_lifetimes lifetimes,
                          nd_clock& now) {
    if (const ip6_laddr* equal = find(address))
        remove(*equal);
    ip6_laddr& entry = *entries_.emplace_back(std::make_unique<ip6_laddr>(
        address, ip6_laddr::state::tentative, flags, lifetimes, now.uptime()));
    IP6_TRACE("ip6:add addr %s", laddr_text(entry, now));
    detect(entry, now);
}

void local_addresses::add_from_prefix(const ip_addr& prefix, uint8_t flags, nd_lifetimes lifetimes,
                                      nd_clock& now) {
    add(ip6_with_interface_id(prefix, link_.mac()), flags | ip6_laddr::from_mac, lifetimes, now);
}

void local_addresses::join_group(const ip_addr& group) {
    if (find(group))
        return;
    entries_.push_back(std::make_unique<ip6_laddr>(group));
    link_.stack.routes().add({group, 128});
    link_.set_multicast(ip6_multicast_mac(group), true);
}

void local_addresses::remove(const ip6_laddr& entry) {
    if (entry.now == ip6_laddr::state::tentative) {
        held_.drop(held_packet::waits_for::source, entry.address);
    } else {
        IP6_TRACE("ip6:del trivial route");
        link_.stack.routes().remove({entry.address, 128});
    }
    nd_clock now;
    IP6_TRACE("ip6:del addr %s", laddr_text(entry, now));
    entries_.erase(std::ranges::find(entries_, &entry, &std::unique_ptr<ip6_laddr>::get));
    fill_slots();
}

void local_addresses::remove_all() {
    while (!entries_.empty())
        remove(*entries_.front());
}

void local_addresses::fill_slots() {
    slots_ = {};
    int next_advertised = 3;
    for (const auto& entry : entries_) {
        entry->slot = -1;
        if (!entry->is_valid())
            continue;
        if (ip6_is_link_local(entry->address))
            entry->slot = 0;
        else if (entry->flags & ip6_laddr::configured)
            entry->slot = entry->flags & ip6_laddr::from_mac ? 2 : 1;
        else if (next_advertised < ip6_address_slots)
            entry->slot = next_advertised++;
        if (entry->slot >= 0)
            slots_[entry->slot] = entry->address;
    }
}

bool local_addresses::apply_prefix(const nd_prefix& advertised, nd_clock& now) {
    const nd_lifetimes lifetimes = advertised.lifetimes;
    if (ip6_laddr* known = find(ip6_with_interface_id(advertised.prefix, link_.mac()))) {
        if (!known->is_valid())
            return false;
        if (known->flags & ip6_laddr::configured)
            return true;
        known->now = ip6_laddr::state::preferred;
        known->lifetimes = lifetimes;
        known->created = now.uptime();
        return true;
    }
    if (!lifetimes.preferred || lifetimes.preferred > lifetimes.valid)
        return false;
    add_from_prefix(advertised.prefix, ip6_laddr::advertised, lifetimes, now);
    return true;
}

// ---- Time

void local_addresses::step(nd_clock& now) {
    for (auto next = entries_.begin(); next != entries_.end();) {
        ip6_laddr& entry = **next++;
        if (entry.now == ip6_laddr::state::tentative)
            detect(entry, now);
        else
            age(entry, now);
    }
}

void local_addresses::detect(ip6_laddr& entry, nd_clock& now) {
    if (!entry.last_probe) {
        if (!link_.is_up())
            return;
        entry.probes_left = link_.parameters.dad_xmits;
        IP6_TRACE("ip6:ini starting dad for %a sl=%i", entry.address, entry.probes_left);
    } else if (now.ms() <= *entry.last_probe + link_.parameters.retrans_time_ms) {
        return;
    }
    if (!entry.probes_left)
        return make_valid(entry, now);
    --entry.probes_left;
    entry.last_probe = now.ms();
    link_.send_nd({}, ip6_solicited_node(entry.address),
                  {.type = icmp6_type::neighbour_solicitation, .target = entry.address});
}

// A duplicate address still becomes valid: without an address, the device couldn't be reached to
// correct it.
void local_addresses::on_duplicate(const ip_addr& address, const char* message) {
    debug::printf("ip6:err icmp6,nd,%s received, duplicate tentative addr %a at ifnum=%i", message,
                  address, link_.index);
    nd_clock now;
    IP6_TRACE("ip6:dad duplicate %s", laddr_text(*find(address), now));
    held_.drop(held_packet::waits_for::source, address);
}

void local_addresses::make_valid(ip6_laddr& entry, nd_clock& now) {
    entry.now = ip6_laddr::state::preferred;
    entry.created = now.uptime();
    IP6_TRACE("ip6:dad done %s", laddr_text(entry, now));
    debug::printf("ip6:add local addr %a", entry.address);
    fill_slots();
    link_.stack.routes().add({entry.address, 128});
    join_group(ip6_solicited_node(entry.address));
    if (entry.slot == 0)
        observer_.link_local_is_ready(now);
    for (held_packet& waiting : held_.take(held_packet::waits_for::source, entry.address))
        if (!link_.output(waiting.src, waiting.next_hop, std::move(waiting.whole), waiting.marks))
            held_packets::report_loss();
}

void local_addresses::age(ip6_laddr& entry, nd_clock& now) {
    if (entry.now == ip6_laddr::state::preferred &&
        has_passed(entry, entry.lifetimes.preferred, now)) {
        entry.now = ip6_laddr::state::deprecated;
        IP6_TRACE("ip6:addr %s --> deprecated", laddr_text(entry, now));
    } else if (entry.now == ip6_laddr::state::deprecated &&
               has_passed(entry, entry.lifetimes.valid, now)) {
        IP6_TRACE("ip6:addr %s --> removed", laddr_text(entry, now));
        remove(entry);
    } else {
        return;
    }
    observer_.address_has_aged(now);
}

} // namespace tarv_os
