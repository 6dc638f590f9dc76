// An incoming call that is offered to all listeners. The first listener that accepts gets the call.
#pragma once

#include "common/os/event.h"
#include "common/protocol/sip/sip_forward.h"

#include <utility>
#include <vector>

namespace tarv_os {

class sip_call_distribution {
public:
    void add(const sip_call_user& listener) { listeners_.push_back(&listener); }
    // Removes a listener that has answered. Returns false if the call no longer waits for answers.
    bool remove(const sip_call_user& listener) {
        std::erase(listeners_, &listener);
        return !decided_;
    }
    // True if a listener hasn't answered yet.
    bool has_listeners() const { return !listeners_.empty(); }
    bool is_open() const { return has_listeners() && !decided_; }

    // The call's events for the call layer wait until a listener has accepted, or all have refused.
    void postpone(event e) { waiting_.push_back(std::move(e)); }
    std::vector<event> decide() {
        decided_ = true;
        return std::exchange(waiting_, {});
    }

private:
    std::vector<const sip_call_user*> listeners_;
    bool decided_ = false;
    std::vector<event> waiting_;
};

} // namespace tarv_os
