// The leg by which the remote party of a held leg takes part in a conference.
#pragma once

#include "common/dect/radio/master_leg/dectradio_mastercall.h"

namespace tarv_os {

// Calls the conference unit for the leg that owns it, so that the media of the remote party go
// there directly. The radio call hears nothing of it.
class dectradio_confcall final : public dectradio_mastercall {
public:
    MEM_CLASS_DESCRIBED(dectradio_confcall, "dectradio_confcall", describe)

    dectradio_confcall(dectradio_mastercall& partner);

private:
    void pass_to_owner(event e, std::vector<event> facilities) override;
    void on_channel_event(event e) override;
    void query_directory() override {}

    void on_channels(sig_event_channels& e);
    void on_conn(sig_event_conn&);
    void on_disc(sig_event_disc&);
    void on_rel(sig_event_rel&);
    bool is_wanted() const { return partner_.conference_.is_on(); }

    dectradio_mastercall& partner_;
};

} // namespace tarv_os
