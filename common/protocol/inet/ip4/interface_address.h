// The address, mask and subnet of an IPv4 interface.
#pragma once

#include "common/protocol/inet/ip4/ip4_addr.h"

namespace tarv_os {

class interface_address {
public:
    ip4_addr addr() const { return addr_; } // 0 if there is no address
    ip4_addr mask() const { return mask_; }
    ip4_addr subnet() const { return addr_ & mask_; }
    ip4_addr subnet_broadcast() const { return {addr_.value | ~mask_.value}; }
    bool has_in_subnet(ip4_addr other) const { return addr_ && (other & mask_) == subnet(); }
    bool is_subnet_broadcast(ip4_addr other) const { return addr_ && other == subnet_broadcast(); }
    bool is(ip4_addr addr, ip4_addr mask) const; // true if the interface has this address and mask
    bool is_configured() const { return is_configured_; }

    // A mask that is too short is replaced by that of the address class.
    void set(ip4_addr addr, ip4_addr mask);
    void forget() { *this = {}; }
    // For an interface in host mode. It has no address of its own, and leads to another system in
    // the device.
    void serve_host(bool has_address) { is_configured_ = has_address; }

private:
    ip4_addr addr_;
    ip4_addr mask_;
    bool is_configured_ = false; // true if the interface or, in host mode, the host has an address
};

} // namespace tarv_os
