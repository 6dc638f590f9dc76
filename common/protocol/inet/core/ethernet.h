// The interface between Ethernet drivers and the IP stacks, and the header of a frame.
#pragma once

#include "common/lib/packet.h"
#include "common/os/kernel.h"

namespace tarv_os {

namespace ether_type {
enum : uint16_t { ip4 = 0x0800, arp = 0x0806, rarp = 0x8035, vlan = 0x8100, ip6 = 0x86dd };
}

// Limits the MAC addresses that an interface remembers: a host on the link can claim any number of
// addresses.
constexpr size_t most_neighbours = 4096;

constexpr mac_addr mac_broadcast{0xff, 0xff, 0xff, 0xff, 0xff, 0xff};
constexpr bool mac_is_group(const mac_addr& mac) {
    return mac[0] & 1;
}

struct ethernet_header {
    static constexpr int size = 14; // length of a header without a VLAN tag
    mac_addr dst{};
    mac_addr src{};
    uint16_t type = 0;
    uint16_t tag = 0; // IEEE 802.1Q, on frames that are sent; 0: none

    bool read(byte_reader& in) { return in.copy(dst) && in.copy(src) && in.u16(type); }
    void write(byte_writer& out) const {
        out.bytes(dst).bytes(src);
        if (tag)
            out.u16(ether_type::vlan).u16(tag);
        out.u16(type);
    }
};

// The access of one protocol, such as IPv4, to an Ethernet port. The driver owns it. Its user
// receives PH_RECV_RESULT, PH_LINK_INFO, PH_RESTART and PH_WLAN_ARP_REQ.
class ethernet_prot_if {
public:
    // Flag for multicasts; the low byte holds the priority.
    static constexpr uint32_t to_group = 0x80000000;

    virtual void attach() = 0;
    virtual void xmit_data(packet frame, uint32_t flags) = 0;
    virtual void recv_ready() = 0; // asks for the next frame
    virtual void set_multicast(const mac_addr& group, bool receive) = 0;
    virtual mac_addr get_mac_addr() = 0;

    void xmit_frame(const ethernet_header& header, packet data, uint8_t priority = 0);

protected:
    ~ethernet_prot_if() = default;
};

// An Ethernet port. It outlives the IP stacks that use it.
class ethernet_if {
public:
    static constexpr interface_id id = interface_id::ethernet_if;

    struct filter {
        uint16_t type;
        uint16_t flags; // their meaning depends on the driver
    };
    virtual ethernet_prot_if* create_prot_if(std::span<const filter> types, serial& user,
                                             const char* name) = 0;
    virtual void set_mac(const mac_addr& mac) { mac_ = mac; }

    void set_vlan_id(uint16_t id) { vlan_id_ = id & 0xfff; }
    void set_vlan_prio(size_t index, uint16_t tag) { vlan_prio_.at(index) = tag & 0xe000; }

protected:
    ~ethernet_if() = default;

    mac_addr mac_{};
    uint16_t vlan_id_ = 0;
    std::array<uint16_t, 4> vlan_prio_{};
};

} // namespace tarv_os
