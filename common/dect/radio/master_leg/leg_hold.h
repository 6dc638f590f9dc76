// Which way the media of a call flow while one side or both hold it.
#pragma once

#include "common/voip/channel_event.h"

namespace tarv_os {

class leg_hold {
public:
    enum class remote : uint8_t {
        none,
        held,    // the other side wants no media either way
        notified // it only tells that it holds, and may play music
    };

    void set_remote(remote by) { remote_ = by; }
    bool by_remote() const { return remote_ != remote::none; }

    // The own side holds or retrieves. False when the media stay as they are.
    bool set_local(bool hold) {
        return std::exchange(local_, hold) != hold && remote_ != remote::held;
    }

    event media() const { // for the channel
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
