// Call completion (H.450.9): callers who wait until a user can be called again.
#pragma once

#include "common/pbx/routing/call_router.h"

#include <list>
#include <optional>

namespace tarv_os {

class pbx_cc_monitor;
struct routed_setup;

// The phone of a caller who found this user busy or absent asks to be notified when the user is
// free. The PBX answers for the user's phones. After the notification, the caller's phone rings its
// own user and places the new call.
class user_completions {
public:
    explicit user_completions(pbx_user& user);
    ~user_completions();

    // Returns true if a call requests such a notification, or changes the request. Other calls are
    // for the user's phones.
    static bool are_concerned(const routed_setup& routed);
    // Returns false if the call changes no request that its caller has made here.
    bool change_request(const pbx_connector_api& caller, const routed_setup& routed);
    route_result add_request(pbx_connector_api& caller, const routed_setup& routed);
    void check_availability(); // the user's calls have changed
    void end();

    void remove(pbx_cc_monitor& ended); // called by the monitors

private:
    std::vector<pbx_cc_monitor*> requests_of(const pbx_connector_api& caller) const;

    pbx_user& user_;
    std::list<std::unique_ptr<pbx_cc_monitor>> monitors_; // the oldest first
};

} // namespace tarv_os
