// The users of a PBX for the phone books of other devices.
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/packet.h"

namespace tarv_os {

class pbx_api;

// "/node NAME": numbers as dialled from that node. "/type gsm": in the format of a GSM gateway.
packet xml_phonebook(pbx_api& pbx, arguments options);

} // namespace tarv_os
