// Anna has a handset of a complete DECT system, and Bob and Carl have SIP phones at its PBX. After
// each test no object of their calls may be left.
#pragma once

#include "test/unit/dect/dect_system_rig.h"
#include "test/unit/expect_has.h"

#include <gtest/gtest.h>

namespace tarv_os {

// Encodes a facility event in the way the phone's protocol stack does.
inline packet_list facility_at(app_line& phone, event facility) {
    return {{phone.sig()
                 .create_facility_entity(phone, 0, 0, "FTY", false)
                 ->encode(std::move(facility))}};
}

struct dect_office : dect_system {
    static constexpr char annas_handset[] = "000010000011";

    // `feature_options` enables the feature codes. Null leaves them disabled.
    explicit dect_office(const std::string& options = "", stacks how = stacks::h323,
                         const char* feature_options = nullptr,
                         handset_search search = handset_search::where_it_is)
        : dect_system(options, how, search) {
        if (feature_options)
            modman::cmd_cmdline(
                lib_string("DECT dectfty FTY 0 * DS MASTER - /enable %s", feature_options).c_str());
        put_entry("DECT", {{"pbx", "<dect kp='true'/>"}});
        put_handset("anna", "10", annas_handset);
        kitchen.subscribe(annas_handset);
        kitchen.locate(annas_handset);
        before_ = alive();
    }
    ~dect_office() { EXPECT_EQ(alive(), before_); }

    // Lets time pass, during which the phones agree on their media.
    void wait(uint32_t ticks) {
        for (; ticks--; run_for(1))
            for (agreeing_party& phone : talking_)
                phone.follow();
    }

    agreeing_party& answer(app_line& phone) {
        agreeing_party& made = rings(phone);
        pick_up(made);
        return made;
    }
    void pick_up(agreeing_party& ringing) {
        ringing.call.send(sig_event_conn{
            .media =
                app_media(ringing.sends_to ? channels_command::select : channels_command::proposal,
                          ringing.port)});
        wait(50);
    }
    agreeing_party& rings(app_line& phone) {
        agreeing_party& made = talk(phone.accept());
        const channels offer = channels::decode(phone.offer().media.channels);
        made.sends_to = offer.coders.empty() ? 0 : offer.coders[0].port;
        wait(50);
        made.call.send(sig_event_alert{});
        wait(50);
        return made;
    }
    agreeing_party& dial(app_line& phone, const char* number) {
        return dial(phone, {.cdpn = party_number::from_text(number), .sending_complete = true});
    }
    agreeing_party& dial(app_line& phone, sig_event_setup setup) {
        setup.media = app_media(channels_command::proposal, next_port_);
        agreeing_party& made = talk(phone.dial(std::move(setup)));
        wait(100);
        return made;
    }
    void hangs_up(agreeing_party& phone) {
        phone.call.send(sig_event_rel{.cause = cause_ie::of(cause_normal)});
        is_over(phone);
    }
    void is_over(agreeing_party& phone) {
        wait(100);
        EXPECT_HAS(phone.call.received_until_release(), "SIG_REL");
        phone.call.close();
    }

    static bool talk(const agreeing_party& one, const agreeing_party& other) {
        return one.sends_to == other.port && other.sends_to == one.port;
    }
    // Returns true if the handset's audio comes from the port where the phone sends, and goes to
    // the port where the phone listens.
    bool talk(fake_call& handset, const agreeing_party& phone) {
        const memory_datagram voice = voice_of(handset);
        return voice.from.port == phone.sends_to && voice.to.port == phone.port;
    }
    memory_datagram voice_of(fake_call& handset) {
        memory_datagram voice;
        net.fate = [&](const memory_datagram& sent) {
            voice = sent;
            return datagram_fate::arrives;
        };
        handset.send_from_channel(ph_event_send{.data = packet("hello"), .payload_type = 8});
        net.fate = {};
        return voice;
    }

    // Presses one key after the other. R is the recall key.
    void press(fake_call& handset, std::string_view keys) {
        for (const char key : keys) {
            handset.send(sig_event_info{.keypad = octets(key == 'R' ? "\x15" : &key, 1)});
            wait(20);
        }
        wait(100);
    }

    dect_device& kitchen = add_radio(1);
    app_line& bob = add_phone("bob", "20");
    app_line& carl = add_phone("carl", "30");

private:
    agreeing_party& talk(app_call& call) {
        return talking_.emplace_back(call, std::exchange(next_port_, next_port_ + 2));
    }

    std::string before_;
    std::list<agreeing_party> talking_;
    uint16_t next_port_ = 6000;
};

} // namespace tarv_os
