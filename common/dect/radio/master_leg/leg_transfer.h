// The role of a leg in a transfer. Either its own call is transferred to another party, or another
// call is transferred to its party.
#pragma once

#include "common/dect/radio/interface/master_leg.h"
#include "common/os/callback_timer.h"
#include "common/os/serial_ptr.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

class dectradio_mastercall;
struct radio_context;

class leg_transfer final : public master_leg_transfer {
public:
    leg_transfer(dectradio_mastercall& leg, master_leg_owner& owner, radio_context& radio);

    transfer_step step() const { return step_; }
    const std::string& identity() const override { return identity_; }
    const dectradio_mastercall* target() const; // leg whose identity is awaited, or null

    bool deflect(event initiate) override;
    bool transfer_to(radio_master_leg& target) override;
    void expect_initiate(radio_master_leg& target) override;
    void expect_reroute(radio_master_leg& target) override;
    void complete_for(radio_master_leg& transferred) override;

    // Progress of the leg's call at the master.
    enum class progress : uint8_t { proceeds, alerts, connects };
    void call_progresses(progress to);
    void call_ends();
    void on_facility(event& facility);

private:
    void on_identify(fty_event_ct_identify&);
    void on_identified(fty_event_ct_identify_result& target);
    void on_initiated(fty_event_ct_initiate_result& result);
    void on_diverted(fty_event_diversion_callreroute_result& result);

    void enter(transfer_step step) { step_ = step; }
    dectradio_mastercall* leave(); // leaves the transfer; returns the partner, or null
    dectradio_mastercall* stop();  // also stops the timer
    void time_out();

    bool be_target(dectradio_mastercall& transferred);
    void ask_identity(uint32_t timeout);
    void initiate(const fty_event_ct_identify_result& target);
    void initiated(uint32_t error);
    void cancel();
    void finish(bool success);
    void completion_progresses(progress to);
    void fail_completion();

    dectradio_mastercall& leg_;
    master_leg_owner& owner_;
    radio_context& radio_;
    std::string identity_; // identity of this leg's call, for a transfer to this call
    transfer_step step_ = transfer_step::none;
    serial_ptr<dectradio_mastercall> partner_;
    callback_timer timer_;
};

} // namespace tarv_os
