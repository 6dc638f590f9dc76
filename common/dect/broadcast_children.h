// Radios registered for broadcast calls, at a master or at a radio that forwards such calls.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/os/event.h"

#include <memory>
#include <vector>

namespace tarv_os {

struct broadcast_child {
    broadcast_child(context_t reference, std::string_view name, const ip_addr& addr)
        : reference(reference), name(name), addr(addr) {}
    virtual ~broadcast_child() = default;

    const context_t reference; // reference of the child's registration
    const std::string name;
    const ip_addr addr;
    uint32_t count = 0; // number of radios below this one, plus radios redirected to it
    uint32_t out_calls = 0;
};

// Keeps the radios in the order of registration.
class broadcast_children {
public:
    static constexpr size_t capacity = 10; // more radios are redirected to one of the children

    broadcast_child& add(std::unique_ptr<broadcast_child> child);
    void remove(context_t reference);
    broadcast_child* find(context_t reference); // null if no child has this reference

    bool full() const { return children_.size() >= capacity; }
    bool empty() const { return children_.empty(); }
    uint32_t total() const; // number of children and of all radios below them
    auto begin() const { return children_.begin(); }
    auto end() const { return children_.end(); }

    // The child to which a new radio is redirected: one with the fewest radios below it. Null if
    // there are no children.
    enum class loopback : uint8_t { counts, left_out };
    broadcast_child* first_least_loaded(loopback addresses); // first child with the lowest load
    // The last child with the lowest load. A child at a loopback address is chosen only if it has a
    // lower load than all others.
    broadcast_child* last_least_loaded();

    // Attributes of the document "bc-regs". `name` and `in_calls` are only for a radio's test
    // registration.
    struct about {
        std::string source; // "DECTMASTER-BC.1"
        uint32_t count = 0;
        text name;
        uint32_t in_calls = 0;
    };
    std::string xml(const about& owner) const;

private:
    std::vector<std::unique_ptr<broadcast_child>> children_;
};

} // namespace tarv_os
