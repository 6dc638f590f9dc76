// Where the subscriptions of a SIP module are found.
#pragma once

#include "common/lib/text_index.h"
#include "common/os/event.h"
#include "common/protocol/sip/sip_forward.h"

#include <unordered_map>

namespace tarv_os {

// The subscriptions enter and leave by themselves.
class sip_subscription_index {
public:
    void add(context_t number, sip_subscription& made) { by_number_[number] = &made; }
    void remove(context_t number) { by_number_.erase(number); }
    sip_subscription* find(context_t number) const { // null for none
        const auto found = by_number_.find(number);
        return found == by_number_.end() ? nullptr : found->second;
    }

    text_index<sip_subscription> outbound_by_call_id, outbound_by_resource;

private:
    std::unordered_map<context_t, sip_subscription*> by_number_;
};

} // namespace tarv_os
