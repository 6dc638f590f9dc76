// The codec preferences that the call layer sets for a channel.
#pragma once

#include "common/voip/channel_event.h"

namespace tarv_os {

// One set of preferences is for local peers, the other for all other peers. If only one set is
// given, it applies to all.
class sip_channel_preferences {
public:
    const coder_config& general() const { return general_; }
    const coder_config& local() const { return local_; }
    bool accepts_fax() const { return general_.fax; } // true if T.38 can end in this device

    void set(const coder_config& given) {
        (given.local ? has_local_ : has_general_) = true;
        if (!given.local || !has_general_)
            general_ = given;
        if (given.local || !has_local_)
            local_ = given;
    }

private:
    coder_config general_, local_;
    bool has_general_ = false, has_local_ = false;
};

} // namespace tarv_os
