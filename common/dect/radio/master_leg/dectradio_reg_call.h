// The base of every leg that a radio has on a registration at a master.
//
//     class dectradio_fty_call final : public dectradio_reg_call {
//         MEM_CLASS(dectradio_fty_call, "dectradio_fty_call")
//         void on_master_signal(event e, std::vector<event> facilities) override;
//     };
//
// It has to be the first base of its leg.
#pragma once

#include "common/dect/call_report.h"
#include "common/dect/radio/context/radio_context.h"
#include "common/dect/radio/interface/air_leg.h"
#include "common/dect/radio/interface/dectradio_reg_if.h"
#include "common/dect/radio/master_leg/forked_call.h"

namespace tarv_os {

// Has a call at the master with its facility entity and, when the leg wants one, its channel. One
// that came by broadcast is also offered to the radios below, who compete with the leg for it.
class dectradio_reg_call : public serial {
public:
    // The master's setup, which has come for this leg. The master learns that the call has been
    // taken, and the leg hears the setup like every other event.
    void take_setup(sig_event_setup setup);

protected:
    struct place {
        const char* name = ""; // of the serial
        const char* log_name = "RADIOCALL";
        dectradio_reg_if& registration;
        std::unique_ptr<facility_entity> entity; // which has read the setup; none: a new one
        // No single handset is called. One that refuses such a call doesn't speak for the others.
        bool to_all = false;
    };
    dectradio_reg_call(radio_context& radio, place at);

    // From the master. The call is gone after SIG_REL, which is the last one. It also comes when a
    // radio below has taken the call. After the leg has sent SIG_DISC or SIG_REL no other comes.
    virtual void on_master_signal(event e, std::vector<event> facilities) = 0;
    // To the master. Dropped when there is no call any more.
    void forward_to_master(event e, std::vector<event> facilities = {});
    bool has_call() const;
    bool has_ended() const { return call_.has_ended(); } // at the radios below, too

    // All events of the channel but its end, after which there is none.
    virtual void on_channel_event(event) {}
    virtual void on_channel_closed() { end_check(); }
    bool create_channel(const char* name); // false: the stack makes none
    void send_to_channel(event e);
    bool has_channel() const;

    // Runs at the end of the call, here and at the radios below; a leg that was busy runs it again
    // later.
    void end_check() {
        if (call_.has_ended() && !busy())
            ended();
    }
    virtual bool busy() const { return has_channel(); }
    virtual void ended() { send(radio_.self, serial_event_close{.closing = this}); }

    radio_context& radio_;
    registration_use registration_;
    call_report report_; // whose lines the option "log" shows

private:
    friend class forked_call;
    forked_call call_;
};

} // namespace tarv_os
