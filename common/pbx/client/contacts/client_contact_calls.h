// The calls of a contact that the user has the right to see.
#pragma once

#include "common/pbx/pbx_observers.h"
#include "common/pbx/watch/monitors.h"

#include <map>

namespace tarv_os {

class pbx_client_contact_call;
class pbx_client_session;

class client_contact_calls final : private pbx_dialog_info {
public:
    client_contact_calls(pbx_client_session& session, uint16_t contact);
    ~client_contact_calls();

    void start(const sig_party& party);
    void stop();
    void pick_up(uint32_t call);

private:
    void monitor_state(const endpoint_addr& target, bool up, uint32_t rights) override;
    void set_flags(uint32_t rights) override;
    void dialog_added(pbx_connector_api& leg, bool to_endpoint) override;
    void dialog_deleted(pbx_connector_api& leg) override;

    pbx_client_session& session_;
    const uint16_t contact_;
    uint32_t rights_ = 0;
    uint32_t next_call_ = 0;
    // The keys are the ids of the legs.
    std::map<uint32_t, std::unique_ptr<pbx_client_contact_call>> calls_;
    monitor_handle monitor_;
};

} // namespace tarv_os
