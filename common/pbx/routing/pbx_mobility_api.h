// Interface of a mobility object, which makes a mobile phone one of a user's devices.
#pragma once

#include "common/lib/command_line.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/routing/pbx_cc_request.h"

namespace tarv_os {

class pbx_fork;

class pbx_mobility_api {
public:
    struct ringing {
        uint32_t delay = 0;         // seconds before the mobile is called
        bool user_is_busy = false;  // then only forks with call waiting ring
        uint32_t no_reply_time = 0; // ticks; 0: an unanswered call isn't diverted
    };

    // Calls the mobile for the fork's user. The setup names the fork's target. The mobile's leg
    // must be linked with the calling leg.
    virtual route_result fork_call(pbx_connector_api& calling, pbx_fork& fork,
                                   const sig_event_setup& setup, const ringing& how) = 0;
    // Places a call for the fork's user once the mobile has answered. Returns the user's leg, or
    // null.
    virtual pbx_connector_api* device_call(pbx_fork& fork, sig_event_setup setup) = 0;
    virtual void device_cmd(pbx_fork& fork, arguments args) = 0;
    // Asks the network to report when the fork's mobile is free or, for `no_reply`, has been used
    // again. Null if the network can't be asked.
    virtual cc_request_handle cc_request(const pbx_fork& fork, pbx_cc_info& requester,
                                         bool no_reply) = 0;

protected:
    ~pbx_mobility_api() = default;
};

// device_call() and device_cmd() use the user's fork with that hardware id. They return null or
// false if no such fork has a mobility object.
pbx_connector_api* device_call(pbx_user& user, std::string_view hw, sig_event_setup setup);
bool device_cmd(pbx_user& user, std::string_view hw, arguments args);

} // namespace tarv_os
