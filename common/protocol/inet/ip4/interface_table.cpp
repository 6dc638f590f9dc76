#include "common/protocol/inet/ip4/interface_table.h"

#include "common/os/debug.h"
#include "common/os/vars.h"

namespace tarv_os {

constexpr int interface_slots = 64;

void store_ip_variable(const char* module, const char* name, const std::string& value) {
    if (the_vars)
        the_vars->create(module, name, -1, {value.c_str(), value.size() + 1}, vars_type::text);
}

std::vector<netif*> interface_table::all() const {
    std::vector<netif*> present;
    for (const auto& slot : slots_)
        if (slot)
            present.push_back(slot.get());
    return present;
}

std::vector<netif*> interface_table::lans() const {
    std::vector<netif*> present = all();
    std::erase_if(present, [](const netif* interface) { return !interface->is_lan(); });
    return present;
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
    return interface && interface->addr ? interface->addr : default_addr_;
}

void interface_table::forget_default() {
    default_addr_ = {};
    default_mask_ = ip4_all_ones;
}

// While the first interface waits for its address no other takes its place.
void interface_table::choose_default() {
    forget_default();
    for (const netif* lan : lans()) {
        if (lan->disabled)
            continue;
        if (lan->index == 1 && !lan->configured)
            return;
        if (!lan->addr)
            continue;
        default_addr_ = lan->addr;
        default_mask_ = lan->mask;
        debug::printf("ipproc: default local addr %A mask %A", lan->addr.bytes(),
                      lan->mask.bytes());
        return store_ip_variable("IP0", "ADDR", lan->addr.str());
    }
}

ip4_addr interface_table::mask_for(ip4_addr address) const {
    if (!address)
        return {};
    const ip4_addr natural = address.natural_mask();
    for (const netif* interface : all())
        if (interface->addr && (interface->addr & natural) == (address & natural))
            return interface->mask;
    return natural;
}

} // namespace tarv_os
