// The interfaces of the IPv4 stack by their indexes; 0 stands for the device itself.
#pragma once

#include "common/protocol/inet/ip4/netif.h"

namespace tarv_os {

class ethif;
class ppp_link;

// Convert an interface to its own type. Return null if it has another type.
ethif* as_lan(netif* interface);
ppp_link* as_link(netif* interface);

class interface_table {
public:
    netif* at(int index) const {
        return index > 0 && index < count() ? slots_[index].get() : nullptr;
    }
    netif* find(str::view name) const; // ignores the case of the name
    // The index of that interface. If there is none, a free index; 0 if the table is full.
    int index_for(str::view name) const;

    netif& put(std::unique_ptr<netif> attached);
    void remove(int index) { slots_[index].reset(); }

    int count() const { return static_cast<int>(slots_.size()); } // one past the highest index
    int highest_lan() const { return highest_lan_; }

    std::vector<netif*> all() const; // all interfaces, sorted by index
    std::vector<ethif*> lans() const;
    bool has_address(ip4_addr address) const; // true if any interface has this address

    // The source address of packets for which no interface determines it.
    ip4_addr default_addr() const { return default_addr_; }
    ip4_addr default_mask() const { return default_mask_; }
    // The address of that interface, or else the default address.
    ip4_addr source_for(int index) const;
    void choose_default();
    void forget_default();

    // The subnet mask of an interface in the same network, or else the mask of the address class.
    ip4_addr mask_for(ip4_addr address) const;

private:
    std::vector<std::unique_ptr<netif>> slots_ = decltype(slots_)(1);
    int highest_lan_ = 0;
    ip4_addr default_addr_;
    ip4_addr default_mask_ = ip4_all_ones;
};

// Stores a text that survives a restart, for other modules to read.
void store_ip_variable(const char* module, const char* name, const std::string& value);

} // namespace tarv_os
