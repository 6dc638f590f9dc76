// A user's call, as the client sees it.
#pragma once

#include "common/pbx/client/directory/name_lookup.h"
#include "common/pbx/client/leg_observer.h"
#include "common/pbx/routing/pickup.h"

namespace tarv_os {

class pbx_client_session;

// Owned by the session's calls; ends with its leg. If another leg takes over the call, follows that
// leg.
class pbx_client_call final : public leg_observer, public pbx_pickup_req_info {
public:
    MEM_CLASS(pbx_client_call, "pbx_client_call")
    enum class direction : bool { outgoing, incoming };
    pbx_client_call(pbx_client_session& session, uint32_t id, const pbx_connector_api& leg,
                    direction way);
    ~pbx_client_call();

    uint32_t id() const { return id_; }
    call_state state() const { return call_state_in(flags_); }

    void unpark();                       // lets the parked call ring at the user's phones
    void follow(pbx_connector_api& leg); // from now on, `leg` carries the call

private:
    void new_state(uint16_t flags) override;
    void sent_to_endpoint(const event& e) override;
    void leg_ended() override;
    void pickup_result(bool ok) override;
    void report_start(const pbx_connector_api& leg, direction way) const;
    void report_state();

    pbx_client_session& session_;
    const uint32_t id_;
    uint16_t flags_ = 0;         // state and call_flag bits, as last reported
    uint32_t replaced_leg_ = 0;  // parked leg, to return to if the phone declines
    std::string looked_up_;      // number last looked up in the directory
    std::string directory_name_; // name found for that number
    std::unique_ptr<name_lookup> lookup_;
    text activity_; // presence text that the remote phone sent when it rang
    text note_;
    std::optional<std::string> rang_as_; // number shown while the current party rang
    std::unique_ptr<pbx_pickup_req> pickup_;
};

} // namespace tarv_os
