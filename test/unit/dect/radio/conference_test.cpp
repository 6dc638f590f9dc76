// A conference over real H.323. The conference unit and the remote party are at the master.
#include "test/unit/dect/radio/master_leg_rig.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/h323_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

struct h323_registration final : dectradio_reg_if {
    explicit h323_registration(app_line& line) : line(line) {}
    app_line& line;
    master_settings profile;

    context_t reference() const override { return 9; }
    shared_signaling master_signaling() const override { return line.sig(); }
    call* listen_call() const override { return line.listener.its_call(); }
    const master_settings& settings() const override { return profile; }

private:
    void inc_usage() override {}
    void dec_usage() override {}
};

} // namespace

TEST(dect_master_leg, a_remote_party_gets_its_media_from_the_conference_unit) {
    h323_rig net;
    app_line& master = net.a.add_line({.port = 1720});
    h323_registration registration(net.b.add_line({.addr = net.a.addr}));
    master_leg_rig radio;
    auto& leg = radio.make_leg(call_direction::from_handset, registration);
    leg->send_to_master(sig_event_setup{.cdpn = party_number(0x80, "20"),
                                        .media = app_media(channels_command::proposal)});
    run_for(50);
    app_call& party = master.accept();
    party.send(sig_event_conn{.media = app_media(channels_command::select, 4002)});
    run_for(50);
    std::ignore = leg.to_call.received();
    leg->remote_hold();
    run_for(50);
    leg->open_conference_leg(party_number(0x80, "900"));
    run_for(50);
    app_call& unit = master.accept();
    unit.send(sig_event_conn{.media = app_media(channels_command::select, 4004)});
    run_for(50);
    EXPECT_EQ(leg->state(), master_leg_state::connected);
    EXPECT_EQ(first_port_of(party.last<sig_event_channels>().media), 4004);
    party.send(sig_event_channels{.media = app_media(channels_command::select, 4006)});
    run_for(50);
    EXPECT_EQ(first_port_of(unit.last<sig_event_channels>().media), 4006);

    party.send(sig_event_rel{});
    run_for(50);
    EXPECT_HAS(unit.received_until_release(), "SIG_REL");
    EXPECT_HAS(leg.to_call.received(), "SIG_REL");
    EXPECT_EQ(mem_init("dectradio_confcall", 0).live(), 0u);
}

} // namespace tarv_os
