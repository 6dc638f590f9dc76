// Resolves IPv4 addresses on the link to MAC addresses (RFC 826).
#pragma once

#include "common/lib/list.h"
#include "common/lib/packet.h"
#include "common/os/timer.h"
#include "common/protocol/inet/ip4/ip4_addr.h"

#include <map>

namespace tarv_os {

struct arp_message {
    static constexpr int size = 28;
    enum : uint16_t { request = 1, reply = 2 };

    uint16_t operation = 0;
    mac_addr sender_mac{};
    ip4_addr sender;
    mac_addr target_mac{};
    ip4_addr target;

    bool read(byte_reader& in);
    void write(byte_writer& out) const;
};

struct arp_entry : list_element {
    MEM_CLASS(arp_entry, "arp_entry")

    // Expired entries stay in use, and are then refreshed. Datagrams for an address whose MAC has
    // changed are discarded for a while.
    enum class state : uint8_t { pending, resolved, expired, changed_mac };
    struct waiting {
        packet datagram;
        uint8_t priority;
    };

    arp_entry(serial& timeouts, ip4_addr address)
        : address(address), timer(timeouts, address.value) {}
    ~arp_entry() { timer.stop(); } // scripts see that the timer stops

    void hold(waiting newest);
    int32_t age(uint32_t now) const { return static_cast<int32_t>(now - *resolved_at); }

    const ip4_addr address;
    state now = state::pending;
    uint16_t attempts = 0;
    // Time stamp of the last resolution; null until the MAC is known. Never 0: scripts expect the
    // ages that follow from 1.
    std::optional<uint32_t> resolved_at;
    mac_addr mac{};
    std::vector<waiting> queue;
    p_timer timer;
};

class arp final : serial {
public:
    // The interface for which ARP resolves addresses.
    class link {
    public:
        virtual void xmit_frame(const mac_addr& dst, uint16_t type, uint8_t priority,
                                packet data) = 0;
        // True if the device has a route to the address, and so answers for it.
        virtual bool proxy_check(ip4_addr address) const = 0;
        virtual ip4_addr own_address() const = 0;
        virtual const mac_addr& own_mac() const = 0;
        virtual void report_mac_change(const std::string& line) = 0;

    protected:
        ~link() = default;
    };

    arp(const serial& parent, link& interface) : serial(parent, "ARP-TO", 0), link_(interface) {}

    void receive(const packet& message);
    void send_ip(packet datagram, ip4_addr next_hop, uint8_t priority);
    // Returns the MAC of the host that uses the address, or zeros if several hosts do. If the MAC
    // is unknown, sends a request and returns null.
    std::optional<mac_addr> resolve_probe(ip4_addr address);
    void announce(ip4_addr address); // does nothing if the address is 0

    std::string table_xml() const;
    // Next address in the table; null `after`: the first.
    std::optional<ip4_addr> next(std::optional<ip4_addr> after) const;
    std::optional<mac_addr> mac_of(ip4_addr address) const;

    bool proxy = false;
    bool checks_mac = false;
    // Set in host mode, in which the interface has no address of its own.
    bool answers_any_address = false;

private:
    void serial_timeout(context_t address) override;
    bool is_for_us(const arp_message& message) const;
    bool learn(arp_entry& entry, const mac_addr& mac); // false if the sender isn't trusted
    arp_entry* find(ip4_addr address) const;
    arp_entry& add(ip4_addr address);
    void move_behind_others(arp_entry& entry);
    void refresh(arp_entry& entry);
    void request(arp_entry& entry);
    void transmit(const mac_addr& dst, const arp_message& message);

    link& link_;
    std::map<ip4_addr, std::unique_ptr<arp_entry>> entries_;
    // Each entry is in one of these lists, depending on whether datagrams wait for its MAC. The
    // least recently used one comes first, and is dropped first.
    list<arp_entry> idle_, awaited_;
    ip4_addr probed_; // address that resolve_probe() asks for while the interface has no address
};

} // namespace tarv_os
