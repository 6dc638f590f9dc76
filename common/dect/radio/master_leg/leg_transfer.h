// A leg's part in a transfer: that of its own call to another party, or of another leg's call to
// the party here.
#pragma once

#include "common/dect/radio/master_leg/master_leg.h"
#include "common/os/part_timer.h"
#include "common/os/serial_ptr.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

class dectradio_mastercall;

class leg_transfer {
public:
    leg_transfer(dectradio_mastercall& leg, master_leg_owner& owner);

    transfer_step step() const { return step_; }
    const dectradio_mastercall* target() const; // whose identity is awaited, or null

    // The handset's user transfers the call of this leg. False while the leg takes part in another
    // transfer.
    bool start(event initiate);               // to a number
    bool start(dectradio_mastercall& target); // to the party of that leg
    // The master transfers the call of this leg; the radio call has placed `target` for it.
    void expect(transfer_step asked, dectradio_mastercall& target);
    void complete_for(dectradio_mastercall& transferred); // this is such a target

    // What the master says of the call.
    enum class progress : uint8_t { proceeds, alerts, connects };
    void call_progresses(progress to);
    void call_ends();
    void identified(const fty_event_ct_identify_result& target);
    void initiated(uint32_t error);
    void diverted(uint32_t error);

private:
    void enter(transfer_step step) { step_ = step; }
    dectradio_mastercall* leave(); // gives the partner, or null
    void time_out();

    bool be_target(dectradio_mastercall& transferred);
    void ask_identity(uint32_t timeout);
    void initiate(const fty_event_ct_identify_result& target);
    void cancel();
    void finish(bool success);
    void completion_progresses(progress to);
    void fail_completion();

    dectradio_mastercall& leg_;
    master_leg_owner& owner_;
    transfer_step step_ = transfer_step::none;
    serial_ptr<dectradio_mastercall> partner_;
    part_timer timer_;
};

} // namespace tarv_os
