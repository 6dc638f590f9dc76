// The direction of a call's media while one or both sides hold it.
#pragma once

#include "common/voip/channel_event.h"

namespace tarv_os {

class leg_hold {
public:
    enum class remote : uint8_t {
        none,
        held,    // the other side holds the call: no media in either direction
        notified // the other side only reports its hold, and may play music
    };

    void set_remote(remote by) { remote_ = by; }
    bool by_remote() const { return remote_ != remote::none; }

    // Holds or retrieves the call from our side. Returns false if this doesn't change the media.
    bool set_local(bool hold) {
        return std::exchange(local_, hold) != hold && remote_ != remote::held;
    }

    event media() const { // event that sets the direction of the media channel
        if (remote_ == remote::held || (local_ && by_remote()))
            return channel_event_media_inactive{};
        if (by_remote())
            return channel_event_media_recvonly{};
        if (local_)
            return channel_event_media_sendonly{};
        return channel_event_media_sendrecv{};
    }

private:
    remote remote_ = remote::none;
    bool local_ = false;
};

} // namespace tarv_os
