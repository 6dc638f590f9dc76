#include "common/protocol/inet/ip4/ethernet/arp.h"

#include "common/lib/enum_words.h"
#include "common/protocol/inet/core/ethernet.h"
#include "common/protocol/inet/core/packet_head.h"

namespace tarv_os {

// Limits the datagrams that wait for the MAC of one neighbour. Enough for the fragments of the
// longest datagram.
constexpr size_t most_waiting_datagrams = 64;
constexpr uint32_t arp_retry_ticks = 30;
constexpr int most_arp_requests = 4;
constexpr uint32_t arp_resolved_ticks = 30 * ticks_per_second;
constexpr uint32_t arp_expired_ticks = 180 * ticks_per_second;
constexpr uint32_t arp_changed_mac_seconds = 5;
constexpr int32_t fresh_for_a_probe = 5 * timestamps_per_second;

// The message's first fields: Ethernet, IPv4, and the lengths of their addresses.
constexpr uint64_t arp_address_kinds = 0x0001'0800'06'04;

bool arp_message::read(byte_reader& in) {
    uint64_t kinds;
    return in.u48(kinds) && kinds == arp_address_kinds && in.u16(operation) &&
           in.copy(sender_mac) && in.u32(sender.value) && in.copy(target_mac) &&
           in.u32(target.value);
}

void arp_message::write(byte_writer& out) const {
    out.u48(arp_address_kinds).u16(operation);
    out.bytes(sender_mac).u32(sender.value).bytes(target_mac).u32(target.value);
}

// ---- Entries

// Keeps the latest datagrams (RFC 1122, section 2.3.2.2).
void arp_entry::hold(waiting newest) {
    if (queue.size() == most_waiting_datagrams)
        queue.erase(queue.begin());
    queue.push_back(std::move(newest));
}

arp_entry* arp::find(ip4_addr address) const {
    const auto found = entries_.find(address);
    return found == entries_.end() ? nullptr : found->second.get();
}

arp_entry& arp::add(ip4_addr address) {
    if (entries_.size() == most_neighbours)
        entries_.erase(ip4_addr((idle_.empty() ? awaited_ : idle_).first()->address));
    serial& timeouts = *this;
    arp_entry& entry = *(entries_[address] = std::make_unique<arp_entry>(timeouts, address));
    move_behind_others(entry);
    return entry;
}

void arp::move_behind_others(arp_entry& entry) {
    entry.remove();
    (entry.queue.empty() ? idle_ : awaited_).put_tail(entry);
}

void arp::serial_timeout(context_t address) {
    arp_entry& entry = *find({static_cast<uint32_t>(address)});
    if (entry.now == arp_entry::state::pending && entry.attempts < most_arp_requests) {
        request(entry);
    } else if (entry.now == arp_entry::state::resolved) {
        entry.now = arp_entry::state::expired;
        entry.timer.start(arp_expired_ticks);
    } else {
        entries_.erase(ip4_addr(entry.address));
    }
}

std::string arp::table_xml() const {
    static constexpr enum_words<arp_entry::state> states{"Pending", "Resolved", "Expired",
                                                         "Zombie"};
    std::string xml;
    std::optional<uint32_t> now;
    for (const auto& [address, entry] : entries_) {
        if (entry->resolved_at && !now)
            now = kernel::get_timestamp();
        const std::string age =
            entry->resolved_at ? std::to_string(entry->age(*now) / int32_t{timestamps_per_second})
                               : "";
        xml += lib_string("<ae ip='%A' mac='%m' state='%s' attempts='%u' valid='%s' queue='%u'/>",
                          address.bytes(), entry->mac, states[entry->now], entry->attempts, age,
                          entry->queue.size());
    }
    return xml;
}

std::optional<ip4_addr> arp::next(std::optional<ip4_addr> after) const {
    const auto found = after ? entries_.upper_bound(*after) : entries_.begin();
    return found == entries_.end() ? std::nullopt : std::optional(found->first);
}

std::optional<mac_addr> arp::mac_of(ip4_addr address) const {
    const arp_entry* entry = find(address);
    return entry ? std::optional(entry->mac) : std::nullopt;
}

// ---- Requests

void arp::transmit(const mac_addr& dst, const arp_message& message) {
    packet bytes;
    put_header(bytes, message);
    link_.xmit_frame(dst, ether_type::arp, 0, std::move(bytes));
}

void arp::request(arp_entry& entry) {
    transmit(entry.resolved_at ? entry.mac : mac_broadcast,
             {arp_message::request, link_.own_mac(), link_.own_address(), {}, entry.address});
    ++entry.attempts;
    entry.timer.start(arp_retry_ticks);
}

void arp::refresh(arp_entry& entry) {
    entry.now = arp_entry::state::pending;
    entry.attempts = 0;
    request(entry);
}

void arp::announce(ip4_addr address) {
    if (address)
        transmit(mac_broadcast,
                 {arp_message::reply, link_.own_mac(), address, link_.own_mac(), address});
}

void arp::send_ip(packet datagram, ip4_addr next_hop, uint8_t priority) {
    arp_entry* known = find(next_hop);
    arp_entry& entry = known ? *known : add(next_hop);
    if (entry.resolved_at)
        link_.xmit_frame(entry.mac, ether_type::ip4, priority, std::move(datagram));
    else if (!checks_mac || entry.now != arp_entry::state::changed_mac)
        entry.hold({std::move(datagram), priority});
    move_behind_others(entry);
    if (!known || entry.now == arp_entry::state::expired)
        refresh(entry);
}

std::optional<mac_addr> arp::resolve_probe(ip4_addr address) {
    if (!address || address.is_broadcast()) {
        probed_ = {};
        return {};
    }
    arp_entry* entry = find(address);
    if (!entry) {
        if (!link_.own_address())
            probed_ = address;
        request(add(address));
        return {};
    }
    if (entry->resolved_at && entry->age(kernel::get_timestamp()) <= fresh_for_a_probe)
        return entry->mac;
    if (entry->now == arp_entry::state::changed_mac)
        return mac_addr{}; // several hosts use the address
    if (entry->now != arp_entry::state::pending) {
        refresh(*entry);
        return {};
    }
    entry->attempts -= entry->attempts > 0; // a probe doesn't count as an attempt
    request(*entry);
    return {};
}

// ---- Received messages

bool arp::is_for_us(const arp_message& message) const {
    if (const ip4_addr own = link_.own_address())
        return message.target == own || (proxy && link_.proxy_check(message.target));
    const bool answers_probe = probed_ && message.operation == arp_message::reply &&
                               !message.target && message.sender == probed_;
    return answers_any_address || answers_probe;
}

bool arp::learn(arp_entry& entry, const mac_addr& mac) {
    if (checks_mac && entry.now == arp_entry::state::changed_mac)
        return false;
    if (checks_mac && entry.resolved_at && entry.mac != mac) {
        entry.queue.clear();
        entry.resolved_at.reset();
        entry.now = arp_entry::state::changed_mac;
        entry.timer.start(arp_changed_mac_seconds * ticks_per_second);
        link_.report_mac_change(
            lib_string("MAC address of %A changed from %m to %m, discard data for %u seconds",
                       entry.address.bytes(), entry.mac, mac, arp_changed_mac_seconds));
        return false;
    }
    entry.mac = mac;
    entry.resolved_at = std::max(kernel::get_timestamp(), 1u);
    for (auto& [datagram, priority] : std::exchange(entry.queue, {}))
        link_.xmit_frame(mac, ether_type::ip4, priority, std::move(datagram));
    move_behind_others(entry);
    entry.now = arp_entry::state::resolved;
    entry.attempts = 0;
    entry.timer.start(arp_resolved_ticks);
    return true;
}

void arp::receive(const packet& bytes) {
    arp_message message;
    if (!look_header(bytes, message) || message.sender_mac == link_.own_mac())
        return;
    arp_entry* entry = find(message.sender);
    if (!is_for_us(message)) {
        // A host that announces itself to the whole link (RFC 5227, section 3) may have moved to
        // another MAC. Its entry still expires when it would have.
        if (message.target == message.sender && entry && entry->resolved_at && !checks_mac)
            entry->mac = message.sender_mac;
        return;
    }
    const bool asks = message.operation == arp_message::request;
    if (!entry && asks)
        entry = &add(message.sender);
    if (entry && learn(*entry, message.sender_mac) && asks)
        transmit(message.sender_mac, {arp_message::reply, link_.own_mac(), message.target,
                                      message.sender_mac, message.sender});
}

} // namespace tarv_os
