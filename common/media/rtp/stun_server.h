// The STUN servers in a channel's setting.
#pragma once

#include "common/lib/str.h"
#include "common/media/media_flow.h"

namespace tarv_os {

struct stun_servers {
    std::array<media_port, 2> servers; // unused without a port
    text host_name;                    // of the first server, if its address isn't known yet

    // "HOST[:PORT][,ADDRESS[:PORT]]". The second server is used only if the first is an address.
    static stun_servers parse(str::view setting);
};

} // namespace tarv_os
