// The STUN servers of a channel as a setting names them.
#pragma once

#include "common/lib/str.h"
#include "common/media/media_flow.h"

namespace tarv_os {

struct stun_servers {
    std::array<media_port, 2> servers; // none without a port
    text host_name;                    // of the first, whose address is not known then

    // "HOST[:PORT][,ADDRESS[:PORT]]". The second counts only behind an address.
    static stun_servers parse(str::view setting);
};

} // namespace tarv_os
