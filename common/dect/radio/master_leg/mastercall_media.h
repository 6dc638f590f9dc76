// The channel of a leg, over which its party and the handset exchange media.
#pragma once

#include "common/dect/radio/interface/master_leg.h"
#include "common/dect/radio/master_leg/leg_hold.h"

namespace tarv_os {

class dectradio_mastercall;
class leg_conference;
struct radio_context;
struct coder_config;

class mastercall_media final : public master_leg_media {
public:
    mastercall_media(dectradio_mastercall& leg, master_leg_owner& owner, leg_conference& conference,
                     const radio_context& radio);

    bool takes_dtmf() const override { return takes_dtmf_; }
    bool is_held() const override { return hold_.by_remote(); }
    packet channels() const override { return channels_; }

    void send_channel_event(event e) override;
    void local_hold() override;
    void local_retrieve() override;

    void init(coder_config config);
    void keep_description(event& signal); // media description from the master
    void on_facility(const event& facility);
    void from_channel(event e);

private:
    void set_remote(leg_hold::remote how);

    dectradio_mastercall& leg_;
    master_leg_owner& owner_;
    leg_conference& conference_; // handles the party's media during a conference
    const radio_context& radio_;
    leg_hold hold_;
    packet channels_;
    bool takes_dtmf_ = false;
};

} // namespace tarv_os
