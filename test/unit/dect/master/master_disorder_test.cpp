#include "test/unit/dect/master/dect_call_rig.h"
#include "test/unit/rig/disorder.h"

namespace tarv_os {

// The PBX, the radios and the handsets act at random, while radios come and go and the directory
// changes.
class master_disorder : public chance {
public:
    explicit master_disorder(unsigned seed)
        : chance(seed), rig_("/mode ACTIVE /pari-active /em-reg-name help /em-reg-number 112" +
                                 std::string(pick({"", " /enbloc", " /response-timeout 3"})) +
                                 pick({"", "", " /prot PLENVAR /pbx WEX /trunks 192.0.2.31,0,0,1",
                                       " /prot PLENVAR /trunks 192.0.2.31,0,0,1:192.0.2.32,0,0,1"}),
                             dect_master_rig::stacks::played,
                             pick({"0 TEST IP4 AIRSYNC", "1 TEST IP4 AIRSYNC"})) {
        rig_.vars.create_text("LDAPREP0", "STATUS", -1, "Disabled");
        if (one_in(2))
            modman::cmd_cmdline("DECT dectfty FTY 0 * D MASTER - /enable");
        for (size_t n = 0; n < std::size(radios_); ++n)
            register_radio(n);
        for (size_t n = 0; n < 3; ++n)
            add_handset(n);
    }

    void step() {
        static constexpr void (master_disorder::*steps[])() = {
            &master_disorder::pbx_calls,      &master_disorder::handset_calls,
            &master_disorder::send_something, &master_disorder::send_something,
            &master_disorder::send_something, &master_disorder::send_something,
            &master_disorder::clear,          &master_disorder::change_radio,
            &master_disorder::change_handset, &master_disorder::move_handset,
            &master_disorder::wait,           &master_disorder::run_out_of_lines,
        };
        (this->*one_of(steps))();
    }

    void wind_up() {
        constexpr uint32_t ring_time = 200 * ticks_per_second;
        for (int round = 0; round < 5; ++round) {
            for (const fake_call_ptr& each : open_calls()) {
                each->slow = false;
                each->hang_up();
            }
            rig_.time.pass(ring_time);
        }
    }

private:
    static std::string ipei(size_t n) { return lib_string("00001000%u011", n); }

    void register_radio(size_t n) {
        radios_[n] = rig_.add_radio(lib_string("ZB11-%u", n), "", place(n));
        if (one_in(2))
            rig_.register_at("DECT+", lib_string("RADIO-BC:ZB11-%u", n),
                             {.addr = place(n), .authenticated = 1});
    }
    static ip_addr place(size_t n) { return ip_addr::v4(192, 0, 2, 20 + n); }
    void add_handset(size_t n) {
        if (one_in(4))
            rig_.users().subscriptions().update_subscription(
                {.ipei = ipei(n), .subscription = octets("\1\2", 2)}, 0);
        else
            rig_.add_handset(lib_string("user-%u", n), lib_string("%u", 10 * (1 + below(3))),
                             ipei(n));
        move(n);
    }
    void move(size_t n) {
        const dect_test_radio& radio = one_of(radios_);
        switch (below(6)) {
        case 0:
            radio.send(location_cancel{.ipei = ipei(n)});
            break;
        case 1:
            radio.send(location_cancel_confirm{.ipei = ipei(n)});
            break;
        default:
            radio.send(
                handset_location{.step = pick({location_step::update, location_step::complete,
                                               location_step::registration}),
                                 .ipei = ipei(n)});
        }
        for (const auto& each : rig_.pbx().signalings)
            if (one_in(2))
                each->send_bound(ras_event_registration_up{.hot_desk = one_in(2)});
        serial_queue_run();
    }

    std::vector<fake_call_ptr> open_calls() const {
        std::vector<fake_call_ptr> all;
        for (const dect_stack* stack : {&rig_.pbx(), &rig_.radios()})
            for (const auto& each : stack->signalings)
                std::ranges::copy(each->open_calls(), std::back_inserter(all));
        std::ranges::copy(tests_.open_calls(), std::back_inserter(all));
        return all;
    }
    call_media media() {
        return one_in(5) ? call_media()
                         : app_media(pick({channels_command::proposal, channels_command::select}));
    }
    packet_list facilities() {
        if (one_in(4))
            return {{event_to_packet(fty_event_tarvelonics_handover{})}};
        return one_in(2) ? packet_list()
                         : packet_list({event_to_packet(fty_event_ct_setup{.id = 1})});
    }

    // ---- The steps

    void pbx_calls() {
        const auto& all = rig_.pbx().signalings;
        if (!all.empty())
            one_of(all)->offer({.cgpn = party_number::from_text("77"),
                                .cdpn = party_number::from_text(pick({"10", "20", "30"})),
                                .facilities = facilities(),
                                .media = media()});
    }
    void handset_calls() {
        const char* dialled = pick({"", "2", "20", "*42#", "#42#", "#11*#", "*0#", "*16", "*3852*",
                                    "*21*20#", "112", "\x15*50*1#"});
        rig_.radios()
            .signaling_of("DECTMASTER-SIG-RADIOS")
            .offer({.cgpn = party_number(party_number::unknown, ipei(below(3))),
                    .cdpn = party_number(party_number::unknown, dialled).if_digits(),
                    .sending_complete = one_in(2),
                    .facilities = facilities(),
                    .reference = one_of(radios_).reference,
                    .media = media()});
    }
    void send_something() {
        const auto calls = open_calls();
        if (calls.empty())
            return;
        fake_call& sender = *one_of(calls);
        const cause_ie cause = cause_ie::of(pick<uint8_t>({16, 17, 18, 21, 26, 34, 44, 112}));
        event choices[] = {
            sig_event_setup_ack{},
            sig_event_call_proc{},
            sig_event_progress{.media = media()},
            sig_event_alert{.facilities = facilities(), .media = media()},
            sig_event_conn{.facilities = facilities(), .media = media()},
            sig_event_channels{.media = media()},
            sig_event_info{.cdpn = party_number::from_text(pick({"", "5", "#", "*42#"})),
                           .keypad = octets("^5", below(3))},
            sig_event_facility{.facilities = facilities()},
            sig_event_user_info{},
            sig_event_disc{.cause = cause, .in_band_info = one_in(3)},
            sig_event_status{},
            sig_event_media_info{},
        };
        sender.send(std::move(one_of(choices)));
    }
    void clear() {
        const auto calls = open_calls();
        if (calls.empty())
            return;
        fake_call& cleared = *one_of(calls);
        cleared.slow = one_in(3);
        cleared.hang_up(pick<uint8_t>({16, 17, 21, 26, 34, 44, 112}));
    }
    void change_radio() {
        const size_t n = below(std::size(radios_));
        if (one_in(2))
            radios_[n].leave();
        else
            register_radio(n);
    }
    void change_handset() {
        const size_t n = below(3);
        if (one_in(3))
            rig_.users().handsets().delete_handset(ipei(n));
        else if (one_in(3))
            rig_.users().handsets().unassign_handset(ipei(n));
        else
            add_handset(n);
        serial_queue_run();
    }
    void move_handset() { move(below(3)); }
    // Makes some calls and channels fail until this function is called again.
    void run_out_of_lines() {
        for (const dect_stack* stack : {&rig_.pbx(), &rig_.radios()})
            for (const auto& each : stack->signalings) {
                each->full = one_in(6);
                each->refuses_media = one_in(6);
            }
    }
    void wait() { rig_.time.pass(pick({1u, 25u, 200u, 6000u})); }

    dect_master_rig rig_;
    fake_signaling& tests_ = *dynamic_cast<fake_signaling*>(modman::find_serial("TEST"));
    dect_test_radio radios_[3];
};

TEST(master_disorder, leaves_no_call) {
    play_at_random<master_disorder>(300, 60,
                                    {"dectmaster_call", "dectmaster_radio_call",
                                     "dectmaster_handover", "dectmaster_sys_call", "dectfty_call",
                                     "dectmaster_location_upd"});
}

} // namespace tarv_os
