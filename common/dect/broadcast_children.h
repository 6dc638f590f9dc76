// The radios that are registered for broadcast calls at a master, or at a radio that passes them
// on.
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

    const context_t reference; // of its registration
    const std::string name;
    const ip_addr addr;
    uint32_t count = 0; // of the registrations below it, and of the newcomers that were sent there
    uint32_t out_calls = 0;
};

// In the order of their registration.
class broadcast_children {
public:
    static constexpr size_t capacity = 10; // further ones are sent to one of these

    broadcast_child& add(std::unique_ptr<broadcast_child> child);
    void remove(context_t reference);
    broadcast_child* find(context_t reference); // or null

    bool full() const { return children_.size() >= capacity; }
    bool empty() const { return children_.empty(); }
    uint32_t total() const; // the children with all that is below them
    auto begin() const { return children_.begin(); }
    auto end() const { return children_.end(); }

    // Whose place a newcomer gets: who serves the fewest. Null without one.
    enum class loopback : uint8_t { counts, left_out };
    broadcast_child* first_least_loaded(loopback addresses); // of equals the first
    // The last; one at a loopback address only when it serves fewer than all others.
    broadcast_child* last_least_loaded();

    // The document "bc-regs". A radio's test registration has a name, and tells its calls, too.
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
