// A complete DECT system whose users act at random, while radios restart and connections are lost.
// In the end no object may be left, and a handset must still be able to call.
#include "test/unit/dect/dect_system_rig.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/disorder.h"

namespace tarv_os {
namespace {

// A SIP phone with any number of calls.
class busy_phone {
public:
    explicit busy_phone(app_line& line) : line_(line) {}

    void dial(const char* number) {
        add(line_.dial({.cdpn = party_number::from_text(number),
                        .sending_complete = true,
                        .media = app_media(channels_command::proposal, port)}));
    }
    bool is_called() const {
        const auto is_setup = [](const event& e) { return e.is<sig_event_setup>(); };
        return taken_ < static_cast<size_t>(std::ranges::count_if(line_.listener.events, is_setup));
    }
    void take_call() {
        ++taken_;
        add(line_.accept());
    }
    void answer() {
        take_call();
        calls_.back().call.send(connect());
    }
    void refuse_call() {
        ++taken_;
        line_.listener.send(sig_event_accept{.cause = cause_ie::of(cause_user_busy)});
    }
    static event connect() {
        return sig_event_conn{.media = app_media(channels_command::select, port)};
    }

    void follow() { // agrees on media, and closes ended calls
        calls_.remove_if([](agreeing_party& each) {
            each.follow();
            const bool over = str::contains(each.call.received_until_release(), "SIG_REL");
            if (over)
                each.call.close();
            return over;
        });
    }
    std::list<agreeing_party>& calls() { return calls_; }

private:
    static constexpr uint16_t port = 6000;
    void add(app_call& call) { calls_.emplace_back(call, port); }

    app_line& line_;
    std::list<agreeing_party> calls_;
    size_t taken_ = 0;
};

class dect_disorder : public chance {
public:
    explicit dect_disorder(unsigned seed) : chance(seed) {
        if (feature_codes_)
            start_feature_codes();
        system_.put_entry("DECT", {{"pbx", "<dect kp='true'/>"}});
        for (const handset& each : handsets) {
            system_.put_handset(each.name, each.number, each.ipei);
            radios_[0]->subscribe(each.ipei);
            radios_[0]->locate(each.ipei);
        }
        before_ = system_.alive();
    }

    void step() {
        one_in(12) ? something_breaks() : act();
        run_for(pick({0, 1, 10, 50}));
        if (one_in(2))
            all_answer();
        follow();
    }

    void wind_up() {
        for (int rounds = 0; rounds < 6; ++rounds) {
            for (const dect_device* radio : radios_)
                for (const fake_call_ptr& call : radio->air().open_calls())
                    call->hang_up();
            for (busy_phone& phone : phones_) {
                while (phone.is_called())
                    phone.refuse_call();
                for (agreeing_party& each : phone.calls())
                    each.call.send(sig_event_rel{.cause = cause_ie::of(cause_normal)});
            }
            run_for(1000);
            follow();
        }
        if (feature_codes_)
            run_for(3600 * ticks_per_second); // longest time that the system waits for a callback
        EXPECT_EQ(system_.alive(), before_);
        expect_a_call();
    }

private:
    void act() {
        using deed = void (dect_disorder::*)();
        (this->*pick<deed>({&dect_disorder::handset_dials, &dect_disorder::handset_acts,
                            &dect_disorder::handset_acts, &dect_disorder::press_keys,
                            &dect_disorder::press_keys, &dect_disorder::consult_and_use,
                            &dect_disorder::phone_dials, &dect_disorder::phone_acts,
                            &dect_disorder::phone_acts, &dect_disorder::handset_moves,
                            &dect_disorder::wait}))();
    }

    struct handset {
        const char *name, *number, *ipei;
    };
    static constexpr handset handsets[] = {{"anna", "10", "000010000011"},
                                           {"ben", "11", "000010000012"}};

    void follow() {
        for (busy_phone& phone : phones_)
            phone.follow();
    }
    void wait() { run_for(pick({75, 250, 1500})); }
    const char* any_number() { return pick({"10", "11", "20", "30", "77", ""}); }
    const char* any_code() {
        return pick({"*21*20#", "*67*30#", "*61*11#", "*00#", "*43#", "#43#", "*0*20#", "*0*10#",
                     "*161", "#161", "*50", "*51", "#37#", "5"});
    }
    const char* any_keys() {
        return feature_codes_ && one_in(2) ? any_code()
                                           : pick({"R", "R0", "R1", "R2", "R2", "R3", "R4", "R530#",
                                                   "RR11#", "R20", "R30", "20", "11"});
    }

    // ---- Handsets

    void handset_dials() {
        const dect_device& at = *one_of(radios_);
        if (at.air().open_calls().size() < 3)
            at.dial(one_of(handsets).ipei, feature_codes_ && one_in(2) ? any_code() : any_number());
    }
    fake_call_ptr any_air_call() {
        const std::vector<fake_call_ptr> open = one_of(radios_)->air().open_calls();
        return open.empty() ? nullptr : one_of(open);
    }
    static bool is_called(const fake_call& call) {
        return std::ranges::any_of(call.events,
                                   [](const event& e) { return e.is<sig_event_setup>(); });
    }
    void handset_acts() {
        const fake_call_ptr call = any_air_call();
        if (!call)
            return;
        if (is_called(*call) && one_in(2))
            return one_in(2) ? call->alert() : call->answer();
        if (one_in(2))
            return call->send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
        call->hang_up(pick<uint8_t>({16, 17, 18, 21}));
    }
    static void press(fake_call& call, std::string_view keys) {
        for (const char key : keys)
            call.send(sig_event_info{.keypad = octets(key == 'R' ? "\x15" : &key, 1)});
    }
    // Puts a call on hold, calls another party and uses a service. Most services need such a
    // second, answered call.
    void consult_and_use() {
        const fake_call_ptr call = any_air_call();
        if (!call)
            return;
        press(*call, pick({"R20", "R30", "R11"}));
        run_for(30);
        all_answer();
        follow();
        run_for(30);
        press(*call, pick({"R2", "R3", "R3", "R4"}));
        run_for(30);
    }
    void press_keys() {
        const fake_call_ptr call = any_air_call();
        if (!call)
            return;
        press(*call, any_keys());
    }
    void handset_moves() {
        const std::string ipei = one_of(handsets).ipei;
        const dect_device& to = *one_of(radios_);
        to.send_from_air(sig_event_dect_req{.ipei = ipei});
        if (one_in(3))
            return to.locate(ipei);
        const fake_call_ptr from = any_air_call();
        const fake_call_ptr now = to.dial(ipei, "", event_list(fty_event_tarvelonics_handover{}));
        if (!from || !now)
            return;
        if (!one_in(4))
            from->send_facility(fty_event_tarvelonics_handover_result{});
        run_for(50);
        if (!one_in(4))
            now->send_facility(fty_event_tarvelonics_handover_complete{});
        if (one_in(2))
            from->hang_up();
    }

    // ---- Phones

    void phone_dials() { one_of(phones_).dial(any_number()); }
    void phone_acts() {
        busy_phone& phone = one_of(phones_);
        if (phone.is_called())
            return one_in(4) ? phone.refuse_call() : phone.take_call();
        if (phone.calls().empty())
            return;
        const cause_ie normal = cause_ie::of(cause_normal);
        one_of(phone.calls())
            .call.send(pick<event (*)(const cause_ie&)>(
                {[](const cause_ie&) { return event(sig_event_alert{}); },
                 [](const cause_ie&) { return busy_phone::connect(); },
                 [](const cause_ie& cause) { return event(sig_event_disc{.cause = cause}); },
                 [](const cause_ie& cause) { return event(sig_event_rel{.cause = cause}); }})(
                normal));
    }

    void all_answer() {
        for (busy_phone& phone : phones_)
            while (phone.is_called())
                phone.answer();
        for (const dect_device* radio : radios_)
            for (const fake_call_ptr& call : radio->air().open_calls())
                if (is_called(*call) && !str::contains(call->received(), "SIG_CONN_ACK")) {
                    call->alert();
                    call->answer();
                }
        run_for(20);
    }

    // ---- The system

    void something_breaks() {
        if (!one_in(4))
            return;
        switch (below(5)) {
        case 0:
            return restart(*one_of(radios_));
        case 1:
            return lose_the_master();
        case 2:
            return replace_user(one_of(handsets));
        case 3:
            // Host numbers of the master, the PBX and the phones.
            return drop_data_from(pick<uint8_t>({1, 10, 30}));
        case 4:
            return run_out_of_media();
        }
    }
    void restart(dect_device& radio) {
        radio.stop();
        run_for(pick({1, 50, 1000}));
        radio.start("/master 192.0.2.1 /no-tls");
        run_for(200);
    }
    void lose_the_master() {
        system_.net.fate = [](const memory_datagram& sent) {
            const ip_addr master = ip_addr::v4(192, 0, 2, 1);
            return sent.to.addr == master || sent.from.addr == master ? datagram_fate::lost
                                                                      : datagram_fate::arrives;
        };
        run_for(pick({50, 1000, 10000}));
        system_.net.fate = {};
    }
    // Drops all data from one host.
    void drop_data_from(uint8_t host) {
        system_.net.fate = [=](const memory_datagram& sent) {
            return sent.from.addr.bytes[15] == host ? datagram_fate::lost : datagram_fate::arrives;
        };
        for (int steps = 0; steps < 5; ++steps) {
            act();
            run_for(pick({1, 50, 500}));
        }
        system_.net.fate = {};
    }
    void run_out_of_media() {
        const size_t capacity = std::exchange(system_.forwarder.capacity, below(3));
        const rtp_channel_factory real = rtp_channels;
        if (one_in(2))
            rtp_channels = [](media_user&, const rtp_channel_config&,
                              const media_services&) -> media_channel* { return nullptr; };
        for (const dect_device* radio : radios_)
            radio->air().refuses_media = one_in(4);
        for (int steps = 0; steps < 5; ++steps)
            act();
        for (const dect_device* radio : radios_)
            radio->air().refuses_media = false;
        system_.forwarder.capacity = capacity;
        rtp_channels = real;
    }
    void replace_user(const handset& of) {
        system_.put_entry(of.name, {{"pbx", "<user/>"}});
        run_for(pick({1, 50, 3000}));
        system_.put_handset(of.name, of.number, of.ipei);
    }

    // Makes a handset subscribe again, since its user may have been replaced, and expects that it
    // can call.
    void expect_a_call() {
        const dect_device& at = *one_of(radios_);
        const std::string ipei = one_of(handsets).ipei;
        at.send_from_air(sig_event_dect_req{.ipei = ipei, .ar_request = 1});
        at.send_from_air(
            sig_event_dect_subscription{.ipei = ipei, .subscription = byte_view("new", 3)});
        at.locate(ipei);
        const fake_call_ptr call = at.dial(ipei, "20");
        ASSERT_TRUE(call && phones_[0].is_called());
        phones_[0].answer();
        run_for(50);
        EXPECT_HAS(call->received(), "SIG_CONN");
        call->hang_up();
        run_for(100);
        follow();
        EXPECT_EQ(system_.alive(), before_);
    }

    static void start_feature_codes() {
        modman::cmd_cmdline("DECT dectfty FTY 0 * DS MASTER - /enable /service-uri bob,carl");
    }

    const bool over_sip_ = one_in(2);
    const bool feature_codes_ = one_in(2);
    // Carl's phone plays the conference unit.
    dect_system system_{over_sip_ ? "/conf-unit-number 30 /prot SIP" : "/conf-unit-number 30",
                        over_sip_ ? dect_system::stacks::sip : dect_system::stacks::h323};
    dect_device* radios_[2] = {&system_.add_radio(1), &system_.add_radio(2)};
    busy_phone phones_[2] = {busy_phone(system_.add_phone("bob", "20")),
                             busy_phone(system_.add_phone("carl", "30"))};
    std::string before_;
};

} // namespace

TEST(dect_system, is_idle_again_after_random_calls_and_failures) {
    play_at_random<dect_disorder>(30, 100, {});
}

} // namespace tarv_os
