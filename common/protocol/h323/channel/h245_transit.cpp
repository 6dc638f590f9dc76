#include "common/protocol/h323/channel/h245_transit.h"

#include "common/voip/channel_event.h"

namespace tarv_os {

void h245_transit::send() {
    if (!collecting_ && !messages_.empty())
        channel_.send_bound(channel_event_msg{messages_.get_all()});
}

void h245_transit::flush() {
    collecting_ = false;
    send();
}

void h245_transit::send_stored(const packet& capability_set) {
    if (!capability_set)
        return;
    set_forwarded_ = true;
    channel_.send_bound(channel_event_msg{capability_set});
}

bool h245_transit::try_forward(const packet& capability_set, bool is_empty) {
    const bool forwarded = std::exchange(set_forwarded_, false);
    if (is_empty || (other_leg_unaware_ && !forwarded))
        return false;
    if (!forwarded)
        channel_.send_bound(channel_event_msg{capability_set});
    return true;
}

} // namespace tarv_os
