// The datagrams of T.38, version 0.
#pragma once

#include "common/media/t38/fax_control.h"

#include <optional>

namespace tarv_os {

// One IFP packet: an indicator, or a message for each of its fields.
using fax_messages = std::vector<fax_message>;

struct udptl_datagram {
    uint16_t number = 0;
    fax_messages primary;
    std::optional<fax_messages> secondary; // the primary of the previous datagram
};

packet udptl_encode(uint16_t number, const fax_message& primary, const fax_message* secondary,
                    bool trace);
std::optional<udptl_datagram> udptl_decode(const packet& datagram, bool trace); // none: malformed

} // namespace tarv_os
