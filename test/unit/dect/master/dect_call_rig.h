// A DECT master with two radios and a handset that is registered at the PBX. The test plays the
// handset's side and the PBX's side of its calls.
#pragma once

#include "common/dect/protocol/dect_message.h"
#include "test/unit/rig/dect/dect_master_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

struct dect_call_rig : dect_master_rig {
    static constexpr char ipei[] = "000010000011";
    // This master pages a handset only at the radio where it is.
    static constexpr char as_member[] = "1 TEST IP4 AIRSYNC";

    explicit dect_call_rig(const std::string& options = "", const std::string& words = as_member)
        : dect_master_rig("/mode ACTIVE /pari-active " + options, stacks::played, words) {
        add_handset("anna", "10", ipei);
        kitchen = add_radio("ZB11-01");
        lobby = add_radio("ZB11-02");
    }
    ~dect_call_rig() { EXPECT_EQ(left(), "") << "calls are left"; }

    // Returns the memory classes of calls that still have objects.
    static std::string left() {
        std::string all;
        for (const char* kind : {"dectmaster_call", "dectmaster_radio_call", "dectmaster_handover",
                                 "dectmaster_sys_call", "dectfty_call"})
            if (!mem_client_count_is(kind, 0))
                all += lib_string("%s ", kind);
        return all;
    }

    void locate(const dect_test_radio& at, const std::string& handset = ipei) {
        at.send(handset_location{.step = location_step::registration, .ipei = handset});
        pbx_side().send_bound(ras_event_registration_up{.addr = ip_addr::v4(192, 0, 2, 10),
                                                        .alias = h323_aliases("anna", "10")});
        serial_queue_run();
        while (const fake_call_ptr dummy = pbx_side().take_call())
            dummy->hang_up();
    }

    fake_signaling& pbx_side() const { return pbx().signaling_of("MASTER_EP-SIG"); }
    fake_signaling& radio_side() const { return radios().signaling_of("DECTMASTER-SIG-RADIOS"); }

    // Calls the handset from the PBX. Returns null if the master refuses the call.
    fake_call_ptr call_handset(sig_event_setup setup = {}) const {
        if (!setup.cgpn)
            setup.cgpn = party_number(party_number::unknown, "20");
        setup.media = app_media(channels_command::proposal);
        return pbx_side().offer(std::move(setup));
    }
    // Returns null if no call has reached that radio.
    fake_call_ptr ringing_at(const dect_test_radio& radio) const {
        return radio_side().take_call(radio.reference);
    }
    // Places a call from the handset at that radio.
    fake_call_ptr call_pbx(const dect_test_radio& from, const std::string& dialled,
                           bool complete = true) const {
        return radio_side().offer({.cgpn = party_number(party_number::unknown, ipei),
                                   .cdpn = party_number(party_number::unknown, dialled),
                                   .sending_complete = complete,
                                   .reference = from.reference,
                                   .media = app_media(channels_command::proposal)});
    }

    dect_test_radio kitchen, lobby;
};

} // namespace tarv_os
