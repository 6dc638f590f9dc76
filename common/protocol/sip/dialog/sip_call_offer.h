// An incoming call on offer to those who listen for calls. The first who takes it has it.
#pragma once

#include "common/os/event.h"
#include "common/protocol/sip/sip_forward.h"

#include <utility>
#include <vector>

namespace tarv_os {

class sip_call_offer {
public:
    void add(const sip_call_user& listener) { listeners_.push_back(&listener); }
    // He has answered. False: the call was no longer to be had.
    bool remove(const sip_call_user& listener) {
        std::erase(listeners_, &listener);
        return !decided_;
    }
    bool has_listeners() const { return !listeners_.empty(); } // who have yet to answer
    bool is_open() const { return has_listeners() && !decided_; }

    // What the call has for the call layer waits until one has taken it, or all have refused.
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
