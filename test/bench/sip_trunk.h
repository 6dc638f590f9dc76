// Plain SIP calls on a trunk, each from its INVITE until its last transaction has ended.
#pragma once

#include "test/unit/protocol/sip/sip_rig.h"

namespace tarv_os {

class sip_trunk {
public:
    void set_up() {
        rig_.peer = {.call_id = std::to_string(++calls_)};
        rig_.connect_incoming();
        rig_.pass(lingering);
        rig_.forget();
    }
    void whole_call() {
        set_up();
        rig_.request("BYE");
        app_call& call = rig_.calls.back();
        call.close_channel();
        if (rig_.sent() != "200" || call.received() != "SIG_REL")
            fail("the call did not end");
        call.close();
        rig_.calls.pop_back();
        rig_.pass(lingering);
        rig_.forget();
    }

private:
    // Time until all transactions of a call have ended.
    static constexpr uint32_t lingering = 32 * ticks_per_second;

    sip_gateway_rig rig_;
    unsigned calls_ = 0;
};

} // namespace tarv_os
