// Whose endpoint it is that wants to register, and what it must know for that.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"

namespace tarv_os {

class pbx_api;
class pbx_user;

struct admission {
    pbx_user* user = nullptr; // null: it is refused; `_UNKNOWN_` for one that nobody knows
    ip_addr elsewhere;        // the PBX to ask instead
    std::string name;         // the alias by which it was found; else its first
    std::string hw;           // the device that it is; empty for none
    std::string password;     // in clear; empty when it needs none

    static admission of(pbx_api& pbx, const packet& aliases);
};

} // namespace tarv_os
