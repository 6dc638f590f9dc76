// A call of a user, as his client knows it.
#pragma once

#include "common/pbx/client/directory/name_lookup.h"
#include "common/pbx/client/leg_watch.h"
#include "common/pbx/routing/pickup.h"

namespace tarv_os {

class pbx_client_session;

// Belongs to the session's calls, and ends with its leg. One that another leg takes over moves to
// that.
class pbx_client_call final : public leg_watch, public pbx_pickup_req_info {
public:
    MEM_CLASS(pbx_client_call, "pbx_client_call")
    enum class direction : bool { outgoing, incoming };
    pbx_client_call(pbx_client_session& session, uint32_t id, const pbx_connector_api& leg,
                    direction way);
    ~pbx_client_call();

    uint32_t id() const { return id_; }
    call_state state() const { return call_state_in(flags_); }

    void unpark();                           // has it ring at the user's phones
    void go_on_with(pbx_connector_api& leg); // which replaces the present one

private:
    void new_state(uint16_t flags) override;
    void sent_to_endpoint(const event& e) override;
    void leg_ended() override;
    void pickup_result(bool ok) override;
    void report_start(const pbx_connector_api& leg, direction way) const;
    void report_state();

    pbx_client_session& session_;
    const uint32_t id_;
    uint16_t flags_ = 0;         // of the last state
    uint32_t replaced_leg_ = 0;  // waits on when a phone declines to take its call over
    std::string looked_up_;      // the number of a party without a name
    std::string directory_name_; // that it has there
    std::unique_ptr<name_lookup> lookup_;
    text activity_; // of the far party, as its phone has said when it rang
    text note_;
    std::optional<std::string> rang_as_; // the number that this party has been shown with
    std::unique_ptr<pbx_pickup_req> pickup_;
};

} // namespace tarv_os
