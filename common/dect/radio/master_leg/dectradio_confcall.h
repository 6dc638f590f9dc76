// The leg by which the remote party of a held leg takes part in a conference.
#pragma once

#include "common/dect/radio/master_leg/dectradio_mastercall.h"

namespace tarv_os {

// Calls the conference unit for the leg that owns it, so that the media of the remote party go
// there directly. The radio call isn't notified.
class dectradio_confcall final : public dectradio_mastercall {
public:
    MEM_CLASS_DESCRIBED(dectradio_confcall, "dectradio_confcall", describe)

    dectradio_confcall(radio_context& radio, master_leg_owner& owner,
                       dectradio_reg_if& registration, dectradio_mastercall& party,
                       leg_conference& conference);

private:
    void pass_to_owner(event e, std::vector<event> facilities) override;
    void on_channel_event(event e) override;

    void on_channels(sig_event_channels& e);
    void on_conn(sig_event_conn&);
    void on_disc(sig_event_disc&);
    void on_rel(sig_event_rel&);

    dectradio_mastercall& party_;
    leg_conference& conference_;
};

} // namespace tarv_os
