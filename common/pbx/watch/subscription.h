// A call by which a phone or another PBX watches a user or a group.
#pragma once

#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/watch/monitor_binding.h"

namespace tarv_os {

// Owned by the call's leg. A monitor watches the target; when the monitor goes down, the call ends.
class subscription : public pbx_intercept {
protected:
    monitor_request request_of_call() const;
    void start(monitor_handle monitor);

    void connect_or_release(const endpoint_addr& target, bool up, uint32_t rights);
    void send_rights(uint32_t rights);
    void leg_ended(pbx_connector_api&) override { monitor_.reset(); }
    // Facilities from later messages of the call.
    virtual void on_facilities(const std::vector<event>& /*facilities*/) {}
    void members_wanted_changed() { monitor_->members_wanted_changed(); }

private:
    bool intercept_recv(event& e) override;
    bool is_from_pbx() const;

    monitor_handle monitor_;
};

// Functions for a leg whose setup has passed. They subscribe to the leg's remote party.
void subscribe_to_presence(pbx_connector_api& leg);
void subscribe_to_dialogs(pbx_connector_api& leg);

} // namespace tarv_os
