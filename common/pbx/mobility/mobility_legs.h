// The leg that a mobility call has inside the PBX for each of its parties.
#pragma once

#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/mobility/call_record.h"
#include "common/pbx/pbx_timer.h"

namespace tarv_os {

class pbx_mobility_call;

// Seconds since the mobile first alerted; 0: no limit. An answer before `min` comes from the
// mobile's mailbox.
struct mobile_ringing_time {
    uint32_t min = 0;
    uint32_t max = 0;
};

// Represents the user's mobile to one other party. It has media while it is paired with the
// mobile's leg.
class pbx_mobility_local final : public pbx_connector_api {
public:
    MEM_CLASS(pbx_mobility_local, "pbx_mobility_local")
    enum class direction : bool { from_user, to_user };

    struct facts {
        mobile_ringing_time ringing; // how long the mobile rings if it is called for this line
        octets user_user;            // user-user data of the setup that the leg answers
        uint8_t hops = 64;
        bool routed = false; // the leg has its party, and can't dial another
        // If this is the last line, its end also ends the mobile's call.
        bool clears_mobile = false;
    };

    pbx_mobility_local(pbx_mobility_call& call, pbx_user& of, std::string device);

    // begin() and begin_for() add this leg to the owner's calls.
    void begin(direction way, const call_identifier& conference);
    void begin_for(pbx_connector_api& caller, const sig_event_setup& setup);
    void await_answer(uint32_t ticks);     // 0: no limit
    void move_to(pbx_mobility_call* call); // null: no more notifications

    facts& known() { return known_; }
    bool is_in_call() const { return links().peer() || links().has_called_legs(); }
    bool rings_alone() const; // no other phone rings for its caller, or will ring later

    // The following operations report the mobile's actions to the other party.
    void alert(sig_event_alert alert);
    void wait(); // notifies the caller that the user has another call
    // Pair the leg with the mobile's before these two.
    void answer(event conn); // the mobile answers its call
    void connect();          // the mobile switches to this line
    void hang_up(const cause_ie& cause = {});
    void no_reply(); // lets the call be diverted, which releases this leg

    void hold_request() override;
    void retrieve_request() override;
    bool is_delayed() const override;
    void start_now() override;

private:
    void on_xmit(event& e) override;
    void send(event e) override;
    void on_end() override;
    void leave_call();
    void send_alert(event alert);
    void record(const char* message); // `message` is "setup-to", "conn-from" and so on

    pbx_mobility_call* call_;
    facts known_;
    std::optional<call_record> record_; // set once the call has begun
    pbx_timer answer_timer_;
};

} // namespace tarv_os
