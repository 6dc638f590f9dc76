// The codecs that a channel runs.
#pragma once

#include "common/protocol/sip/description/sip_coder_selection.h"

#include <utility>

namespace tarv_os {

class sip_channel_coders {
public:
    // Has coder 0 if no audio codec runs.
    const coder_entry& audio() const { return running_.audio; }
    const coder_entry& video() const { return running_.video; }
    const coder_entry& saved_audio() const { return saved_.audio; }

    void run(const sip_active_coders& agreed) { running_ = agreed; }
    void run_audio(const coder_entry& entry) { running_.audio = entry; }
    void rest() { saved_ = std::exchange(running_, {}); } // no codec runs during an exchange
    void restore() { // runs the codecs from before the exchange again
        if (saved_.audio.coder)
            running_ = saved_;
    }

private:
    sip_active_coders running_, saved_;
};

} // namespace tarv_os
