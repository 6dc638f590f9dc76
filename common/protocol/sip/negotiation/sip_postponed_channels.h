// Keeps channels of the call layer that arrive during another exchange.
#pragma once

#include "common/protocol/sip/description/sip_media_events.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

class sip_postponed_channels {
public:
    explicit sip_postponed_channels(sip_call& call) : call_(call) {}

    // Replaces channels that were kept before.
    void keep(const private_event_media& given) { given_ = given; }
    bool empty() const { return !given_; }
    bool has_request() const { return given_ && given_->command == channels_command::request; }
    // The other party may still give a better answer than the one that is kept.
    bool has_assumed_answer() const {
        return given_ && given_->refusal == media_refusal::unanswered;
    }
    void drop() { given_.reset(); }
    // Sends the kept channels to the call again. Returns false if there are none. `handler` is only
    // used in traces.
    bool resume(const char* handler = nullptr);

private:
    sip_call& call_;
    std::optional<private_event_media> given_;
};

} // namespace tarv_os
