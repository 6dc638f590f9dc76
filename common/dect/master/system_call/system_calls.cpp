#include "common/dect/master/system_call/system_calls.h"

#include "common/dect/master/handsets/dectmaster_ep.h"
#include "common/dect/master/system_call/dectmaster_sys_call.h"

namespace tarv_os {

system_calls::system_calls(master_context& master) : master_(master) {}

system_calls::~system_calls() = default;

void system_calls::start(const dectmaster_reg& radio, dectmaster_ep& caller, serial* offered_by,
                         sig_event_setup& setup) {
    auto made = std::make_unique<dectmaster_sys_call>(master_, caller, radio, ++last_number_);
    dectmaster_sys_call& call = *made;
    calls_.emplace(&call, std::move(made));
    by_ipei_.emplace(caller.ipei(), &call);
    call.start(radio, offered_by, setup);
}

bool system_calls::serves(const dectmaster_ep& caller) const {
    return by_ipei_.contains(caller.ipei());
}

context_t system_calls::radio_of(const dectmaster_ep& caller) const {
    const auto call = by_ipei_.find(caller.ipei());
    return call == by_ipei_.end() ? 0 : call->second->radio();
}

void system_calls::closed(serial* object) {
    const auto call = calls_.extract(object);
    if (call)
        std::erase_if(by_ipei_, [&](auto& entry) { return entry.second == call.mapped().get(); });
}

} // namespace tarv_os
