// The STUN servers in a channel's setting.
#pragma once

#include "common/lib/str.h"
#include "common/media/media_flow.h"

namespace tarv_os {

struct stun_servers {
    std::array<media_port, 2> servers; // a server without a port isn't used
    text host_name;                    // name of the first server, if it must be resolved

    // "HOST[:PORT][,ADDRESS[:PORT]]". The second server is used only if the first is an address.
    static stun_servers parse(str::view setting);
};

} // namespace tarv_os
