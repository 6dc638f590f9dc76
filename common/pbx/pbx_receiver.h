// Dispatches the events and timeouts of the PBX's only serial to the objects that they are for.
#pragma once

#include "common/os/event.h"

#include <map>

namespace tarv_os {

class pbx_api;
class pbx_receivers;

// Base of the objects that receive events through the PBX's serial. Its context identifies it in
// the events of its signalings, connections and timers. Events that arrive after its end are
// dropped.
class pbx_receiver {
public:
    explicit pbx_receiver(pbx_api& pbx);
    pbx_receiver(const pbx_receiver&) = delete;
    pbx_receiver& operator=(const pbx_receiver&) = delete;

    context_t context() const { return context_; } // no other receiver of this PBX ever has it

    virtual void on_event(serial* /*sender*/, event&) {}
    virtual void on_timeout() {}
    void stop_receiving(); // for a receiver that has ended and waits to be deleted

protected:
    ~pbx_receiver() { stop_receiving(); }

private:
    pbx_receivers* all_; // null after stop_receiving()
    const context_t context_;
};

class pbx_receivers {
public:
    ~pbx_receivers(); // detaches receivers that still wait to be deleted

    context_t add(pbx_receiver& receiver);
    void remove(context_t context) { by_context_.erase(context); }
    pbx_receiver* find(context_t context) const;

private:
    std::map<context_t, pbx_receiver*> by_context_;
    context_t last_context_ = 0;
};

} // namespace tarv_os
