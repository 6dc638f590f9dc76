// The trunk's intercept on the leg of one of its gateways.
#pragma once

#include "common/pbx/legs/pbx_intercept.h"
#include "common/pbx/pbx_timer.h"
#include "common/pbx/trunk/pbx_trunk_user.h"

namespace tarv_os {

// One call of a trunk. Owned by the leg, and removed from it when the trunk ends.
class pbx_trunk_call final : public pbx_intercept {
public:
    MEM_CLASS(pbx_trunk_call, "pbx_trunk_call")
    pbx_trunk_call(pbx_trunk_user& trunk, int32_t line, bool outgoing);

    // Handles a call from the line before it is routed.
    void accept_from_line(sig_event_setup& setup);
    void set_retry(trunk_setup call) { retry_ = std::move(call); }
    void trunk_ends();

private:
    // Reasons for which the trunk diverts a call. A call is diverted at most once for each.
    enum diversion : uint8_t { for_incomplete = 1, for_invalid = 2, for_no_resp = 4, for_busy = 8 };

    bool intercept_xmit(event& e) override;
    bool intercept_recv(event& e) override;
    bool divert_request(divert_reason reason) override;
    void leg_ended(pbx_connector_api&) override;

    party_number number_at_line(const party_number& number) const;
    void present_new_caller(packet_list& facilities) const;
    // Like the intercept's operations, these return false if they consume the event.
    bool fake_connect(event& e);
    bool follow_fake_connect(event& e);
    bool add_digits(sig_event_info& info);

    bool divert_failure(const cause_ie& cause);
    bool divert_once(diversion kind, const endpoint_addr& to, uint16_t reason);
    bool try_next_device(const cause_ie& cause);

    const trunk_config& config() const { return trunk_.config(); }

    pbx_trunk_user& trunk_;
    const int32_t line_;
    const bool outgoing_;
    bool alerted_ = false;
    bool connected_ = false;
    bool looped_back_ = false;
    bool connect_faked_ = false;  // the line is connected, but not yet in the leg's state
    bool media_answered_ = false; // the line's media offer has been answered
    uint8_t diverted_ = 0;
    party_number collected_;           // digits dialled while the setup is held for a name
    std::optional<trunk_setup> retry_; // setup to send to the next gateway; none after the answer
    pbx_timer hangup_timer_;
};

} // namespace tarv_os
