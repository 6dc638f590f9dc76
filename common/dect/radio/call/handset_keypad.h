// Handles the keys that the handset dials.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

struct radio_call_parts;
class radio_master_leg;

constexpr size_t max_dialled = 30; // digits in one keypad

class handset_keypad {
public:
    explicit handset_keypad(radio_call_parts& parts) : parts_(parts) {}

    // Returns true if the keys must be sent to the master. The event then contains them as called
    // number.
    bool handle(sig_event_info& keys);
    // Sends digits during a conversation.
    void send_digits(radio_master_leg& leg, sig_event_info keys);

private:
    enum class echo : uint8_t { single_key, all_keys };
    bool dial(sig_event_info& keys, echo shown);

    radio_call_parts& parts_;
};

} // namespace tarv_os
