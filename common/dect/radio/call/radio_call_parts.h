// Everything that the parts of a handset's call share.
#pragma once

#include "common/dect/radio/call/anonymous_dialling.h"
#include "common/dect/radio/call/call_clearing.h"
#include "common/dect/radio/call/dectradio_call.h"
#include "common/dect/radio/call/handset_conference.h"
#include "common/dect/radio/call/handset_keypad.h"
#include "common/dect/radio/call/handset_side.h"
#include "common/dect/radio/call/leg_switch.h"
#include "common/dect/radio/call/leg_transfers.h"
#include "common/dect/radio/call/master_requests.h"
#include "common/dect/radio/call/recall_menu.h"
#include "common/dect/radio/call/signal_control.h"
#include "common/dect/radio/call/waiting_calls.h"

namespace tarv_os {

struct radio_call_parts {
    radio_call_parts(radio_call& self, radio_context& radio, dectradio_reg_if& registration,
                     dectradio_call::handset&& who);

    radio_call& self; // owner of the parts' timers
    radio_context& radio;
    const std::string ipei;
    const bool dials_anonymously;
    registration_use registration; // registration for the handset's own calls

    handset_side handset;
    leg_set legs;

    // Keep this order: scripts see in which order the parts create their timers.
    signal_control signals{*this};
    recall_menu menu{*this};
    call_clearing clearing{*this};
    waiting_calls waiting{*this};
    callback_timer number_timer{self, [this] { menu.number_time_over(); }};
    leg_switch calls{*this};
    leg_transfers transfers{*this};
    anonymous_dialling anonymous{*this};

    handset_keypad keypad{*this};
    handset_conference conference{*this};
    master_requests requests{*this};
};

} // namespace tarv_os
