#include "common/dect/broadcast_children.h"

#include "common/lib/str.h"

namespace tarv_os {

broadcast_child& broadcast_children::add(std::unique_ptr<broadcast_child> child) {
    return *children_.emplace_back(std::move(child));
}

void broadcast_children::remove(context_t reference) {
    std::erase_if(children_, [&](const auto& child) { return child->reference == reference; });
}

broadcast_child* broadcast_children::find(context_t reference) {
    for (const auto& child : children_)
        if (child->reference == reference)
            return child.get();
    return nullptr;
}

uint32_t broadcast_children::total() const {
    uint32_t total = children_.size();
    for (const auto& child : children_)
        total += child->count;
    return total;
}

broadcast_child* broadcast_children::first_least_loaded(loopback addresses) {
    broadcast_child* least = nullptr;
    for (const auto& child : children_)
        if ((addresses == loopback::counts || !ip_addr_is_loopback(child->addr)) &&
            (!least || child->count < least->count))
            least = child.get();
    return least;
}

broadcast_child* broadcast_children::last_least_loaded() {
    broadcast_child* least = first_least_loaded(loopback::counts);
    for (const auto& child : children_)
        if (!ip_addr_is_loopback(child->addr) && child->count <= least->count)
            least = child.get();
    return least;
}

std::string broadcast_children::xml(const about& owner) const {
    std::string out = lib_string("<bc-regs src=\"%s\" count=\"%u\"", owner.source, owner.count);
    if (owner.name)
        out +=
            lib_string(" name=\"%s\" in-calls=\"%u\"", str::xml_escape(owner.name), owner.in_calls);
    out += children_.empty() ? "/>\r\n" : ">\r\n";
    for (const auto& child : children_)
        out +=
            lib_string("<reg name=\"%s\" ip=\"%a\" count=\"%u\" out-calls=\"%u\"/>\r\n",
                       str::xml_escape(child->name), child->addr, child->count, child->out_calls);
    return children_.empty() ? out : out + "</bc-regs>\r\n";
}

} // namespace tarv_os
