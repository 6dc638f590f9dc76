// Everything that the parts of a radio share, except its calls.
#pragma once

#include "common/dect/radio/context/radio_context.h"
#include "common/dect/radio/handsets/dectlocalusers.h"
#include "common/os/services.h"

namespace tarv_os {

class air_activation;
class air_relay;
class call_dispatch;
class master_table;
class message_waiting;
class radio_reports;

struct radio_parts {
    radio_context& radio;
    dectlocalusers& users;
    master_table& masters;
    air_activation& activation;
    air_relay& air;
    message_waiting& waiting;
    radio_reports& reports;
    call_dispatch& calls;

    cmdx* commands = nullptr;  // module that takes configuration lines; may be null
    context_t last_number = 0; // number of the newest registration
};

} // namespace tarv_os
