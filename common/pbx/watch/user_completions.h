// Who waits until a user can be called again (H.450.9, call completion).
#pragma once

#include "common/pbx/routing/call_router.h"

#include <list>
#include <optional>

namespace tarv_os {

class pbx_cc_monitor;
struct call_offer;

// A phone whose user has met this one busy or absent asks his phones to tell it when he is free.
// The PBX answers for them. When it has heard, the phone rings its own user and places the new
// call.
class user_completions {
public:
    explicit user_completions(pbx_user& user);
    ~user_completions();

    // A call that makes such a request, or changes one. None: it is for his phones.
    std::optional<route_result> take(pbx_connector_api& caller, const call_offer& offer);
    void look_again(); // his calls have changed
    void end();

    void remove(pbx_cc_monitor& ended); // for the monitors

private:
    pbx_user& user_;
    std::list<std::unique_ptr<pbx_cc_monitor>> monitors_; // the oldest first
};

} // namespace tarv_os
