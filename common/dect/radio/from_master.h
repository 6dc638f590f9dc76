// Handles the messages from a radio's masters.
#pragma once

#include "common/lib/packet.h"

namespace tarv_os {

class dectradio_reg;
struct radio_parts;

// `from` is null while the radio looks for a master.
void handle_master_message(radio_parts& parts, dectradio_reg* from, const packet& message);

} // namespace tarv_os
