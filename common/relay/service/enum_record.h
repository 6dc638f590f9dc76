// From the NAPTR records of a telephone number to where it can be called (RFC 6116).
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

struct enum_target {
    std::string number; // or else
    std::string user;
    std::string host; // or else
    ip_addr addr;
    uint16_t port = 0;
};

// The first record whose services name the scheme decides alone. The number begins with "+".
std::optional<enum_target> enum_naptr_select(const packet_list& records, std::string_view scheme,
                                             const std::string& number);

} // namespace tarv_os
