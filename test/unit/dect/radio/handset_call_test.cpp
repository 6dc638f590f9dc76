// A handset's call at a radio, with real legs towards the handset and the masters. The test plays
// the handset and the masters on fake stacks.
#include "common/dect/radio/air/dectradio_dectcall.h"
#include "common/dect/radio/call/dectradio_call.h"
#include "common/dect/radio/master_leg/dectradio_mastercall.h"
#include "test/unit/rig/dect/fake_forwarder.h"
#include "test/unit/rig/dect/played_radio.h"
#include "test/unit/rig/disorder.h"

namespace tarv_os {
namespace {

class handset_call_rig final : radio_leg_factory {
public:
    played_radio radio;
    fake_forwarder forwarder;
    fake_signaling air{"AIR"};
    std::vector<std::unique_ptr<dectradio_call>> calls;

    handset_call_rig() {
        air.coders = {coder::g729a, coder::g711a};
        radio.system.kp = true;
        radio.registration.profile.conf_unit_number = "99";
        context_.air = &air;
        context_.air_listener = air.create_call(self_, 0, 0, "LISTEN", false);
        self_.send(*context_.air_listener, sig_event_listen{});
        serial_queue_run();
    }

    fake_call_ptr handset_calls(const char* number) {
        return air.offer({.cdpn = party_number(party_number::unknown, number),
                          .media = {.channel = any_channel}});
    }
    // Makes a master call the handset. Returns the master's end of the call.
    fake_call_ptr master_calls() {
        dectradio_call& call = calls.empty() || calls.back()->has_ended() ? begin() : *calls.back();
        call.offer(
            radio.registration,
            {.cgpn = party_number(party_number::unknown, "30"), .media = {.channel = any_channel}},
            nullptr, dectradio_call::turn::now);
        const fake_call_ptr made = radio.registration.master.open_calls().back();
        serial_queue_run();
        return made;
    }
    fake_call_ptr next_at_master() { return radio.registration.master.take_call(); }

    void press(fake_call& handset, std::string_view keys) {
        for (const char key : keys)
            handset.send(sig_event_info{.keypad = octets(key == 'R' ? "\x15" : &key, 1)});
        for (const auto& channel : forwarder.open)
            if (str::contains(channel->received(), "CHANNEL_UNPAUSE"))
                channel->send_bound(channel_event_unpause_done{});
        serial_queue_run();
    }

    bool all_gone() const {
        return calls.empty() && forwarder.open.empty() && !radio.in_use() &&
               !radio.registration.uses && air.open_calls().empty() &&
               radio.registration.master.open_calls().empty();
    }

private:
    struct radio_serial final : serial {
        explicit radio_serial(handset_call_rig& rig) : serial("RADIO"), rig(rig) {}
        void serial_event(serial*, event& e) override {
            if (auto* setup = e.as<sig_event_setup>())
                rig.begin().air_setup(std::move(*setup), rig.air.create_facility_entity(
                                                             *this, 0, 0, "DECT-FTY", false));
            else if (const auto* close = e.as<serial_event_close>())
                std::erase_if(rig.calls,
                              [&](const auto& call) { return call.get() == close->closing; });
        }
        handset_call_rig& rig;
    };

    dectradio_call& begin() {
        return *calls.emplace_back(std::make_unique<dectradio_call>(
            context_, radio.registration, dectradio_call::handset{.ipei = "000010000011"}));
    }
    std::unique_ptr<air_leg> make_air_leg(radio_call& owner, call_direction direction,
                                          std::unique_ptr<facility_entity> entity) override {
        return make_dectcall(context_, owner, owner.ipei(), direction, std::move(entity));
    }
    std::unique_ptr<radio_master_leg>
    make_master_leg(radio_call& owner, dectradio_reg_if& registration, call_direction direction,
                    unsigned number, std::unique_ptr<facility_entity> entity) override {
        return make_mastercall(context_, owner, registration, direction, number, std::move(entity));
    }

    radio_serial self_{*this};
    radio_context context_{.self = self_,
                           .name = "RADIO",
                           .options = radio.options,
                           .users = radio.context().users,
                           .masters = radio.context().masters,
                           .legs = *this,
                           .streams = radio.context().streams};
};

// The handset, the masters and the radio act at random.
class handset_disorder : public chance {
public:
    explicit handset_disorder(unsigned seed) : chance(seed) {}

    void step() {
        using deed = void (handset_disorder::*)();
        (this->*pick<deed>({&handset_disorder::begin, &handset_disorder::master_acts,
                            &handset_disorder::master_acts, &handset_disorder::master_acts,
                            &handset_disorder::handset_acts, &handset_disorder::handset_acts,
                            &handset_disorder::press, &handset_disorder::press,
                            &handset_disorder::press, &handset_disorder::wait}))();
    }

    // Hangs up at the handset. Then all calls must end, although the masters release none: they
    // only report the results of transfers.
    void wind_up() {
        for (int rounds = 0; rounds < 10; ++rounds) {
            for (const fake_call_ptr& call : rig_.air.open_calls())
                call->hang_up();
            run_for(3100);
            for (const fake_call_ptr& call : rig_.radio.registration.master.open_calls()) {
                call->send_facility(fty_event_ct_identify_result{.id = 7});
                call->send_facility(fty_event_ct_initiate_result{.error = 5});
                call->send_facility(fty_event_diversion_callreroute_result{.error = 5});
            }
        }
        EXPECT_TRUE(rig_.all_gone());
    }

private:
    fake_call_ptr any(fake_signaling& side) {
        const std::vector<fake_call_ptr> open = side.open_calls();
        return open.empty() ? nullptr : one_of(open);
    }

    void begin() {
        if (rig_.air.open_calls().empty() && one_in(2))
            rig_.handset_calls(pick({"23", ""}));
        else if (rig_.radio.registration.master.open_calls().size() < 6)
            rig_.master_calls();
    }
    void master_acts() {
        const fake_call_ptr call = any(rig_.radio.registration.master);
        if (!call)
            return;
        switch (below(16)) {
        case 0:
            return call->send(sig_event_setup_ack{});
        case 1:
            return call->send(sig_event_call_proc{});
        case 2:
            return call->alert();
        case 3:
        case 4:
        case 5:
        case 6:
            return call->send(sig_event_conn{});
        case 7:
            return call->send(sig_event_disc{.cause = cause_ie::of(pick({16, 17, 26}))});
        case 8:
            return call->hang_up();
        case 9:
            return call->send_facility(fty_event_remote_hold{});
        case 10:
            return call->send_facility(fty_event_ct_identify_result{.id = 7});
        case 11:
            return call->send_facility(
                fty_event_ct_initiate_result{.error = pick<uint16_t>({0, 5})});
        case 12:
            return call->send_facility(
                fty_event_ct_initiate{.rerouting = party_number(party_number::unknown, "40")});
        case 13:
            return call->send_facility(fty_event_diversion_callreroute{});
        case 14:
            return call->send_facility(fty_event_tarvelonics_remote_control{
                .control = pick<uint16_t>({remote_control::connect, remote_control::three_party_on,
                                           remote_control::dtmf_digit}),
                .digit = '5'});
        case 15:
            return call->send_facility(fty_event_ct_identify{});
        }
    }
    void handset_acts() {
        const fake_call_ptr call = any(rig_.air);
        if (!call)
            return;
        switch (below(6)) {
        case 0:
            return call->alert();
        case 1:
        case 2:
        case 3:
            return call->send(sig_event_conn{});
        case 4:
            return call->send(sig_event_disc{});
        case 5:
            return call->hang_up();
        }
    }
    void press() {
        if (const fake_call_ptr call = any(rig_.air))
            rig_.press(*call, pick({"R", "R", "R0", "R1", "R2", "R2", "R3", "R3", "R4", "R5", "RR",
                                    "40", "#", "5"}));
    }
    void wait() { run_for(pick({1, 20, 75, 250, 1500})); }

    handset_call_rig rig_;
};

} // namespace

TEST(dect_handset_call, consults_and_transfers) {
    handset_call_rig rig;
    const fake_call_ptr handset = rig.handset_calls("23");
    const fake_call_ptr first = rig.next_at_master();
    first->answer();
    rig.press(*handset, "R");
    const fake_call_ptr second = rig.next_at_master();
    rig.press(*handset, "24");
    second->answer();
    EXPECT_EQ(first->received(), "SIG_SETUP SIG_FACILITY(FTY_REMOTE_HOLD)");
    EXPECT_EQ(second->received(), "SIG_SETUP SIG_INFO SIG_INFO");
    rig.press(*handset, "R2");
    EXPECT_EQ(first->received(), "SIG_FACILITY(FTY_REMOTE_RETRIEVE)");
    EXPECT_EQ(second->received(), "SIG_FACILITY(FTY_REMOTE_HOLD)");
    rig.press(*handset, "R2");
    EXPECT_EQ(first->received(), "SIG_FACILITY(FTY_REMOTE_HOLD)");
    EXPECT_EQ(second->received(), "SIG_FACILITY(FTY_REMOTE_RETRIEVE)");

    rig.press(*handset, "R4");
    EXPECT_EQ(second->received(), "SIG_FACILITY(FTY_CT_IDENTIFY)");
    second->send_facility(fty_event_ct_identify_result{.id = 7});
    EXPECT_EQ(first->received(), "SIG_FACILITY(FTY_CT_INITIATE)");
    first->send_facility(fty_event_ct_initiate_result{});
    EXPECT_TRUE(first->is_over() && second->is_over() && handset->is_over());
    EXPECT_TRUE(rig.all_gone());
}

TEST(dect_handset_call, three_parties_use_the_conference_unit) {
    handset_call_rig rig;
    const fake_call_ptr first = rig.master_calls();
    const fake_call_ptr handset = rig.air.take_call();
    handset->alert();
    handset->answer();
    const fake_call_ptr second = rig.master_calls();
    run_for(2);
    rig.press(*handset, "R2");
    EXPECT_EQ(first->received(), "SIG_ALERT SIG_CONN SIG_FACILITY(FTY_REMOTE_HOLD)");
    EXPECT_EQ(second->received(), "SIG_ALERT(FTY_CALL_WAITING) SIG_CONN");

    rig.press(*handset, "R3");
    std::vector<fake_call_ptr> at_unit{rig.next_at_master()};
    at_unit[0]->answer();
    while (fake_call_ptr call = rig.next_at_master()) {
        EXPECT_EQ(call->setup().cdpn.digits(), "99");
        at_unit.push_back(call);
        call->answer();
    }
    EXPECT_EQ(at_unit.size(), 3);

    handset->hang_up();
    EXPECT_TRUE(rig.all_gone());
}

TEST(dect_handset_call, leaves_no_objects_after_random_events) {
    play_at_random<handset_disorder>(
        1000, 60,
        {"dectradio_call", "dectradio_dectcall", "dectradio_mastercall", "dectradio_confcall"});
}

} // namespace tarv_os
