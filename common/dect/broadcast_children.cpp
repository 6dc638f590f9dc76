#include "common/dect/broadcast_children.h"

#include "common/lib/str.h"

namespace tarv_os {

broadcast_child& broadcast_children::add(context_t reference, std::string_view name,
                                         const ip_addr& addr) {
    return children_.emplace_back(
        broadcast_child{.reference = reference, .name = std::string(name), .addr = addr});
}

void broadcast_children::remove(context_t reference) {
    children_.remove_if([&](const broadcast_child& c) { return c.reference == reference; });
}

broadcast_child* broadcast_children::find(context_t reference) {
    const auto found = std::ranges::find(children_, reference, &broadcast_child::reference);
    return found == children_.end() ? nullptr : &*found;
}

uint32_t broadcast_children::total() const {
    uint32_t total = children_.size();
    for (const broadcast_child& child : children_)
        total += child.count;
    return total;
}

broadcast_child* broadcast_children::first_least_loaded(loopback addresses) {
    broadcast_child* least = nullptr;
    for (broadcast_child& child : children_)
        if ((addresses == loopback::counts || !ip_addr_is_loopback(child.addr)) &&
            (!least || child.count < least->count))
            least = &child;
    return least;
}

broadcast_child* broadcast_children::last_least_loaded() {
    broadcast_child* least = first_least_loaded(loopback::counts);
    for (broadcast_child& child : children_)
        if (!ip_addr_is_loopback(child.addr) && child.count <= least->count)
            least = &child;
    return least;
}

std::string broadcast_children::xml(const about& owner) const {
    std::string out = lib_string("<bc-regs src=\"%s\" count=\"%u\"", owner.source, owner.count);
    if (owner.name)
        out +=
            lib_string(" name=\"%s\" in-calls=\"%u\"", str::xml_escape(owner.name), owner.in_calls);
    out += children_.empty() ? "/>\r\n" : ">\r\n";
    for (const broadcast_child& child : children_)
        out += lib_string("<reg name=\"%s\" ip=\"%a\" count=\"%u\" out-calls=\"%u\"/>\r\n",
                          str::xml_escape(child.name), child.addr, child.count, child.out_calls);
    return children_.empty() ? out : out + "</bc-regs>\r\n";
}

} // namespace tarv_os
