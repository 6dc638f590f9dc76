// Finds the destination of a telephone number in its NAPTR records (RFC 6116).
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

struct enum_target {
    std::string number; // either number or user is set
    std::string user;
    std::string host; // either host or addr is set
    ip_addr addr;
    uint16_t port = 0;
};

// Uses only the first record whose services contain the scheme. `number` begins with "+".
std::optional<enum_target> enum_naptr_select(const packet_list& records, std::string_view scheme,
                                             const std::string& number);

} // namespace tarv_os
