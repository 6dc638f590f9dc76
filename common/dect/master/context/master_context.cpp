#include "common/dect/master/context/master_context.h"

#include "common/os/kernel.h"
#include "common/protocol/inet/socket_event.h"

namespace tarv_os {

std::string master_context::gatekeeper_name() const {
    const std::string system = users.system_name();
    return system.empty() ? kernel::get_product_short() : system;
}

octets master_context::registration_key() const {
    const text password = users.admin_password();
    voip_provider* const provider = neighbours.radios;
    return provider && !password.empty() ? provider->protect_password(password.c_str()) : octets();
}

ip_addr master_context::own_address_towards(const ip_addr& peer) const {
    serial* const sockets = neighbours.sockets;
    return sockets ? self.ask(*sockets, socket_event_get_local_addr{.remote_addr = peer}).addr
                   : ip_addr();
}

bool master_context::is_own_device(const ip_addr& peer) const {
    const ip_addr own = own_address_towards(peer);
    return ip_addr_is_loopback(peer) || (peer == own && !ip_addr_is_any(own));
}

} // namespace tarv_os
