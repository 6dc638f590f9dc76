// Decides as which user an endpoint may register, and with which password.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"

namespace tarv_os {

class pbx_api;
class pbx_user;

struct admission {
    pbx_user* user = nullptr; // null: refused; `_UNKNOWN_` for an unknown endpoint
    ip_addr elsewhere;        // another PBX at which to register instead
    std::string name;         // the alias that identified the endpoint, or its first alias
    std::string hw;           // hardware id of the user's device; empty if none
    std::string password;     // in clear text; empty if the endpoint needs none

    static admission of(pbx_api& pbx, const packet& aliases);
};

} // namespace tarv_os
