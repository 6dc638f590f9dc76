// Call completion for a mobile: asks its network to report when it can be called again.
#pragma once

#include "common/lib/observer_list.h"
#include "common/os/memory.h"
#include "common/pbx/routing/pbx_cc_request.h"

namespace tarv_os {

class event;
class pbx_connector_intern;
class pbx_fork;

// Sent to the mobile's network as a call of the fork's user. Owned by its requester.
class pbx_mobility_cc final : public pbx_cc_request, public observer {
public:
    MEM_CLASS(pbx_mobility_cc, "pbx_mobility_cc")
    explicit pbx_mobility_cc(pbx_cc_info& requester) : requester_(requester) {}

    bool send_request(const pbx_fork& fork, bool no_reply); // false when the call can't be placed
    void withdraw() override;
    void object_ends();

private:
    void on_event(const event& e);

    pbx_cc_info& requester_;
    pbx_connector_intern* line_ = nullptr;
};

} // namespace tarv_os
