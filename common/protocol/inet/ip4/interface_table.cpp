#include "common/protocol/inet/ip4/interface_table.h"

#include "common/os/debug.h"
#include "common/os/vars.h"
#include "common/protocol/inet/ip4/ethernet/ethif.h"
#include "common/protocol/inet/ip4/ppp_factory.h"

namespace tarv_os {

constexpr int interface_slots = 64;

void store_ip_variable(const char* module, const char* name, const std::string& value) {
    if (the_vars)
        the_vars->create(module, name, -1, {value.c_str(), value.size() + 1}, vars_type::text);
}

ethif* as_lan(netif* interface) {
    return interface && interface->is_lan() ? static_cast<ethif*>(interface) : nullptr;
}

ppp_link* as_link(netif* interface) {
    return interface && !interface->is_lan() ? static_cast<ppp_link*>(interface) : nullptr;
}

std::vector<netif*> interface_table::all() const {
    std::vector<netif*> present;
    for (const auto& slot : slots_)
        if (slot)
            present.push_back(slot.get());
    return present;
}

std::vector<ethif*> interface_table::lans() const {
    std::vector<ethif*> present;
    for (const auto& slot : slots_)
        if (ethif* lan = as_lan(slot.get()))
            present.push_back(lan);
    return present;
}

bool interface_table::has_address(ip4_addr address) const {
    return address && std::ranges::any_of(slots_, [&](const auto& slot) {
               return slot && slot->ip.addr() == address;
           });
}

netif* interface_table::find(str::view name) const {
    for (netif* interface : all())
        if (str::equal_nocase(interface->name, name))
            return interface;
    return nullptr;
}

int interface_table::index_for(str::view name) const {
    if (const netif* known = find(name))
        return known->index;
    int free = 1;
    while (at(free))
        ++free;
    return free < interface_slots ? free : 0;
}

netif& interface_table::put(std::unique_ptr<netif> attached) {
    const int index = attached->index;
    if (attached->is_lan())
        highest_lan_ = std::max(highest_lan_, index);
    slots_.resize(std::max(count(), index + 1));
    return *(slots_[index] = std::move(attached));
}

ip4_addr interface_table::source_for(int index) const {
    const netif* interface = at(index);
    return interface && interface->ip.addr() ? interface->ip.addr() : default_addr_;
}

void interface_table::forget_default() {
    default_addr_ = {};
    default_mask_ = ip4_all_ones;
}

// Chooses the default address. While the first interface waits for its own address, no other
// interface provides the default.
void interface_table::choose_default() {
    forget_default();
    for (const ethif* lan : lans()) {
        if (lan->is_disabled())
            continue;
        if (lan->index == 1 && !lan->ip.is_configured())
            return;
        if (!lan->ip.addr())
            continue;
        default_addr_ = lan->ip.addr();
        default_mask_ = lan->ip.mask();
        debug::printf("ipproc: default local addr %A mask %A", default_addr_.bytes(),
                      default_mask_.bytes());
        return store_ip_variable("IP0", "ADDR", default_addr_.str());
    }
}

ip4_addr interface_table::mask_for(ip4_addr address) const {
    if (!address)
        return {};
    const ip4_addr natural = address.natural_mask();
    for (const netif* interface : all())
        if (interface->ip.addr() && (interface->ip.addr() & natural) == (address & natural))
            return interface->ip.mask();
    return natural;
}

} // namespace tarv_os
