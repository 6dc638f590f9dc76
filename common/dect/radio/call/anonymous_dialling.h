// Calls of a handset without user. It dials "*", the id of a master, "*" and a number, or only a
// number at the master that it knows.
#pragma once

#include "common/os/callback_timer.h"
#include "common/voip/sig_event.h"

#include <optional>

namespace tarv_os {

struct radio_call_parts;

class anonymous_dialling {
public:
    explicit anonymous_dialling(radio_call_parts& parts);

    void begin(sig_event_setup setup, std::vector<event> facilities);
    void dial(const sig_event_info& keys); // does nothing unless the handset is dialling
    void stop() { retry_.stop(); }         // stops asking for the master
    void give_up() { kept_.reset(); }      // the handset has gone, so don't place its call

private:
    void read_master_id();
    void choose_master();
    void place_call(uint8_t signal);
    void fail(uint8_t cause);

    struct kept_setup {
        sig_event_setup setup;
        std::vector<event> facilities;
    };

    radio_call_parts& parts_;
    std::optional<kept_setup> kept_; // setup kept until the call is placed
    std::string digits_;
    std::optional<std::string> master_id_;
    bool recall_pressed_ = false;
    unsigned retries_ = 0;
    callback_timer retry_;
};

} // namespace tarv_os
