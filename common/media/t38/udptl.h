// The datagrams of T.38, version 0.
#pragma once

#include "common/media/t38/fax_control.h"

#include <optional>

namespace tarv_os {

// The contents of an IFP packet: one indicator, or one message for each field.
using fax_messages = std::vector<fax_message>;

struct udptl_datagram {
    uint16_t number = 0;
    fax_messages primary;
    std::optional<fax_messages> secondary; // a copy of the previous datagram's `primary`
};

packet udptl_encode(uint16_t number, const fax_message& primary, const fax_message* secondary,
                    bool trace);
// Returns none if the datagram is malformed.
std::optional<udptl_datagram> udptl_decode(const packet& datagram, bool trace);

} // namespace tarv_os
