// The base of every leg that a radio has on a registration at a master.
//
//     class dectradio_fty_call final : public dectradio_reg_call {
//         MEM_CLASS(dectradio_fty_call, "dectradio_fty_call")
//         void on_master_signal(event e, std::vector<event> facilities) override;
//     };
//
// dectradio_reg_call must be the first base class of the leg.
#pragma once

#include "common/dect/call_report.h"
#include "common/dect/radio/context/radio_context.h"
#include "common/dect/radio/interface/air_leg.h"
#include "common/dect/radio/interface/dectradio_reg_if.h"
#include "common/dect/radio/master_leg/forked_call.h"

namespace tarv_os {

// Has a call at the master with its facility entity and, if the leg wants one, its channel. A
// broadcast call is also offered to the radios below, which compete with the leg for it.
class dectradio_reg_call : public serial {
public:
    // Accepts the master's setup, and passes it to on_master_signal() like any other event.
    void handle_setup(sig_event_setup setup);

protected:
    struct config {
        const char* name = ""; // name of the serial
        const char* log_name = "RADIOCALL";
        dectradio_reg_if& registration;
        std::unique_ptr<facility_entity>
            entity; // has decoded the setup; if null, a new one is made
        // The call is for all handsets, so the refusal of one doesn't end it for the others.
        bool to_all = false;
    };
    dectradio_reg_call(radio_context& radio, config given);

    // Events from the master. SIG_REL is the last one; it also comes when a radio below has taken
    // the call. After the leg has sent SIG_DISC or SIG_REL, only SIG_REL follows.
    virtual void on_master_signal(event e, std::vector<event> facilities) = 0;
    // Sends the event to the master, or drops the event if the call has ended.
    void forward_to_master(event e, std::vector<event> facilities = {});
    bool has_call() const;
    bool has_ended() const { return call_.has_ended(); } // at this radio and at those below it

    // All events of the channel except its end.
    virtual void on_channel_event(event) {}
    virtual void on_channel_closed() { end_check(); }
    bool create_channel(const char* name); // false if the stack creates none
    void send_to_channel(event e);
    bool has_channel() const;

    // Called when the call has ended, here and at the radios below. A leg that is busy at that time
    // must call it again later.
    void end_check() {
        if (call_.has_ended() && !busy())
            ended();
    }
    virtual bool busy() const { return has_channel(); }
    virtual void ended() { send(radio_.self, serial_event_close{.closing = this}); }

    radio_context& radio_;
    registration_use registration_;
    call_report report_; // its lines need the option "log"

private:
    friend class forked_call;
    forked_call call_;
};

} // namespace tarv_os
