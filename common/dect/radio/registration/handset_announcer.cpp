#include "common/dect/radio/registration/handset_announcer.h"

#include "common/dect/radio/handsets/air_relay.h"
#include "common/dect/radio/radio_parts.h"

namespace tarv_os {

handset_announcer::handset_announcer(serial& owner, radio_parts& parts, context_t registration)
    : parts_(parts), registration_(registration), pause_(owner, [this] { announce_next(); }) {}

void handset_announcer::start() {
    last_.clear();
    announce_next();
}

void handset_announcer::announce_next() {
    constexpr uint32_t pause = 200;
    const dectlocalendpoint* next =
        parts_.radio.air_listener ? parts_.users.next_of(registration_, last_) : nullptr;
    if (!next)
        return stop();
    last_ = next->ipei;
    parts_.air.send_to_air(sig_event_dect_aux_master_up{next->reference});
    pause_.start(pause);
}

} // namespace tarv_os
