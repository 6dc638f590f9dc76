#include "common/pbx/conference/conference_config.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/routing/automatic/wakeup_clock.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/routing/transfer.h"
#include "common/voip/channel_event.h"
#include "common/voip/fty/fty_presence.h"
#include "test/unit/expect_has.h"
#include "test/unit/pbx/calls/office.h"

namespace tarv_os {
namespace {

struct conference_office : office {
    conference_office() {
        put_user("conf", "5",
                 {"<device hw='mcu'/>",
                  "<pseudo type='conference' trace='true' room-number-length='2' "
                  "with-reservations='true' announcement-url='http://a.example/$type'>"
                  "<operator enabled='true' number='99' pin='8150' ad-hoc-media='a'/>"
                  "<mcu-device hw='mcu' media='a' number-of-channels='4' numbers='70,71'/>"
                  "<static-room room-number='12' media='a' number-of-channels='2' pin='4711'/>"
                  "<static-room room-number='13' media='av'/>"
                  "<static-room room-number='15' media='a' number-of-channels='2' pin='4711'/>"
                  "<reservation room-number='21' start-date='1.1.2040' end-date='2.1.2040'/>"
                  "</pseudo>"});
    }

    void set_announcer(const char* number) {
        put_user("conf", "5",
                 {"<device hw='mcu'/>",
                  lib_string("<pseudo type='conference' room-number-length='2' "
                             "announcement-url='http://a.example/$type'><ext-announce e164='%s'/>"
                             "<mcu-device hw='mcu' media='a' number-of-channels='4' numbers='70'/>"
                             "<static-room room-number='12' media='a' number-of-channels='2' "
                             "pin='4711'/></pseudo>",
                             number)});
    }

    // A caller in a conference, and the source of the announcements that the caller hears.
    struct guest {
        fake_call_ptr call, voice;

        void report(const std::string& what, uint8_t discriminator = 3) const {
            voice->send(sig_event_user_info{ie_from_text(what.c_str(), discriminator, 256)});
        }
        void type(std::string_view keys) const {
            for (const char key : keys)
                report(std::string("DTMF ") + key, 0);
        }
        std::string prompt() const {
            const octets& url = voice->last<sig_event_user_info>().user_user;
            const std::string all(url.data(), url.data() + url.size());
            return all.substr(all.rfind('/') + 1, all.find('?') - all.rfind('/') - 1);
        }
    };

    guest call(const pbx_phone& from, const char* number) {
        const guest made{from.dial(number), tones().take_call()};
        if (made.voice)
            made.voice->answer();
        return made;
    }

    // Sends a new offer for a caller whose media have been reconnected.
    void send_new_offer(const guest& who, const char* cn) {
        event done = channel_event_unpause_done{};
        leg_of(cn).media().pass_on(done);
        serial_queue_run();
        EXPECT_EQ(who.call->last<sig_event_channels>().media.command, channels_command::request);
        channels offer = channels::decode(app_media(channels_command::proposal).channels);
        offer.add_coder({.coder = coder::h264, .port = 4002});
        who.call->send(sig_event_channels{.media = {offer.encode(), channels_command::proposal}});
    }
};

TEST(pbx_conference, connects_two_callers_at_the_mcu) {
    conference_office rig;
    const pbx_phone mcu = rig.register_phone("mcu");
    const auto anna = rig.call(rig.anna, "512"), bob = rig.call(rig.bob, "512");
    ASSERT_TRUE(anna.voice && bob.voice) << anna.call->cause();
    EXPECT_EQ(anna.prompt(), "welcome_room_12");
    EXPECT_TRUE(anna.call->reconnected_with(*anna.voice));
    EXPECT_EQ(rig.call(rig.carol, "512").call->cause(), 17);
    anna.report("NEX");
    EXPECT_EQ(anna.prompt(), "welcome_room");
    anna.report("EOF");
    EXPECT_EQ(anna.prompt(), "input_pin");
    anna.type("4711"), bob.type("4711");
    rig.send_new_offer(anna, "anna"), rig.send_new_offer(bob, "bob");

    const fake_call_ptr first = mcu.call();
    ASSERT_TRUE(first);
    EXPECT_FALSE(mcu.call());
    EXPECT_EQ(first->setup().cdpn.digits(), "70");
    EXPECT_EQ(channels::decode(first->setup().media.channels).coders.size(), 1u);
    first->send(sig_event_conn{.cn = party_number::from_text("R7001"),
                               .media = app_media(channels_command::select, 6000)});
    EXPECT_EQ(first_port_of(anna.call->last<sig_event_channels>().media), 6000);
    const fake_call_ptr second = mcu.call();
    ASSERT_TRUE(second);
    EXPECT_EQ(second->setup().cdpn, party_number::from_text("7001"));
    second->answer();
    bob.call->press('3');
    EXPECT_EQ(second->digits(), "3");

    anna.call->hang_up();
    EXPECT_TRUE(first->is_over());
    // Bob is still in room 12. Room 15 gets another number of the MCU, and a new caller to room 12
    // reaches Bob.
    for (const auto& [room, number] : {std::pair("515", "71"), {"512", "7001"}}) {
        const auto carol = rig.call(rig.carol, room);
        carol.report("EOF"), carol.type("4711");
        rig.send_new_offer(carol, "carol");
        EXPECT_EQ(mcu.call()->setup().cdpn.digits(), number) << room;
        carol.call->hang_up();
    }
    second->hang_up(34);
    EXPECT_EQ(bob.call->cause(), 34);
    EXPECT_EQ(rig.pbx().legs().count(), 0u);
    EXPECT_LACKS(rig.kernel.debug, "DTMF 7");
}

TEST(pbx_conference, tells_a_caller_of_another_node_the_number_of_the_room) {
    conference_office rig;
    rig.put_user("north", "7", {"<pseudo type='loc' esc='0'/>"});
    rig.put_entry("carol", {{"node", "north"}});
    rig.register_phone("mcu");
    const auto carol = rig.call(rig.carol, "05");
    carol.type("12");
    carol.type("4711");
    EXPECT_EQ(carol.call->last<fty_event_ct_complete>().redirection.number.digits(), "0512");
    carol.call->hang_up();

    const auto [anna, transferred] = rig.connect(rig.anna, "730", rig.carol);
    anna->transfer_to("512");
    EXPECT_EQ(rig.leg_of("carol").parties().remote.number.digits(), "0512");
}

TEST(pbx_conference, does_not_name_a_caller_with_a_withheld_number) {
    for (const bool withheld : {false, true}) {
        conference_office rig;
        const pbx_phone mcu = rig.register_phone("mcu");
        const conference_office::guest anna{rig.anna.dial("512", withheld ? "R" : ""),
                                            rig.tones().take_call()};
        anna.voice->answer();
        anna.report("NEX"), anna.report("EOF"), anna.type("4711");
        rig.send_new_offer(anna, "anna");
        const fake_call_ptr at_mcu = mcu.call();
        EXPECT_EQ(at_mcu->setup().source_email.empty(), withheld);
        EXPECT_EQ(!find_facility<fty_event_name_identification>(
                      fty_packets_to_events(at_mcu->setup().facilities)),
                  withheld);
    }
}

// Its room 13 has a device for audio and another one for video.
struct video_conference : conference_office {
    video_conference() {
        put_user("conf", "5",
                 {"<device hw='mcu'/>", "<device hw='video'/>",
                  "<pseudo type='conference' room-number-length='2' "
                  "announcement-url='http://a.example/$type'>"
                  "<mcu-device hw='mcu' media='a' number-of-channels='4' numbers='70'/>"
                  "<mcu-device hw='video' media='v' number-of-channels='4' numbers='80'/>"
                  "<static-room room-number='13' media='av'/></pseudo>"});
        mcu = register_phone("mcu"), video = register_phone("video");
        anna_in = call(anna, "513"), bob_in = call(bob, "513");
        anna_in.report("EOF"), bob_in.report("EOF");
        send_new_offer(anna_in, "anna");
        annas_audio = mcu.call(), annas_video = video.call();
    }
    channels_command last_of_bob() const {
        return bob_in.call->last<sig_event_channels>().media.command;
    }

    pbx_phone mcu, video;
    guest anna_in, bob_in;
    fake_call_ptr annas_audio, annas_video;
};

// The device for video may never answer the caller who is first.
TEST(pbx_conference, the_second_caller_is_heard_while_the_first_still_calls_for_video) {
    video_conference rig;
    ASSERT_TRUE(rig.annas_audio && rig.annas_video);
    rig.annas_audio->answer();

    rig.send_new_offer(rig.bob_in, "bob");
    const fake_call_ptr bobs_audio = rig.mcu.call();
    bobs_audio->answer();
    EXPECT_EQ(rig.last_of_bob(), channels_command::select);
    EXPECT_FALSE(rig.video.call());

    bobs_audio->send(sig_event_channels{.media = app_media(channels_command::proposal)});
    rig.bob_in.call->send(sig_event_channels{.media = app_media(channels_command::select)});
    rig.annas_video->answer();
    EXPECT_EQ(rig.last_of_bob(), channels_command::request);
    rig.send_new_offer(rig.bob_in, "bob");
    EXPECT_TRUE(rig.video.call());

    bobs_audio->hang_up(cause_temporary_failure);
    EXPECT_EQ(rig.bob_in.call->cause(), cause_temporary_failure);
}

TEST(pbx_conference, the_second_caller_is_not_answered_without_audio) {
    for (const bool first_stays : {true, false}) {
        video_conference rig;
        ASSERT_TRUE(rig.annas_audio && rig.annas_video);
        rig.annas_video->answer();

        rig.send_new_offer(rig.bob_in, "bob");
        rig.video.call()->answer();
        EXPECT_EQ(rig.last_of_bob(), channels_command::request);
        first_stays ? rig.annas_audio->answer() : rig.anna_in.call->hang_up();
        const fake_call_ptr bobs_audio = rig.mcu.call();
        ASSERT_TRUE(bobs_audio) << first_stays;
        bobs_audio->answer();
        EXPECT_EQ(rig.last_of_bob(), channels_command::select);
    }
}

// After a transfer at another PBX, another phone has taken the caller's place.
TEST(pbx_conference, exchanges_new_addresses_between_a_reconnected_caller_and_the_mcu) {
    conference_office rig;
    const pbx_phone mcu = rig.register_phone("mcu");
    const auto anna = rig.call(rig.anna, "512");
    anna.report("EOF");
    anna.type("4711");
    rig.send_new_offer(anna, "anna");
    const fake_call_ptr there = mcu.call();
    there->answer();
    anna.call->send(sig_event_channels{.media = {.command = channels_command::request}});
    EXPECT_EQ(there->last<sig_event_channels>().media.command, channels_command::request);
    there->send(sig_event_channels{.media = app_media(channels_command::proposal, 6002)});
    const call_media& offer = anna.call->last<sig_event_channels>().media;
    EXPECT_EQ(offer.command, channels_command::proposal);
    EXPECT_EQ(first_port_of(offer), 6002);

    // An H.323 phone without extended fast connect selects its media again, without an offer.
    for (const auto& [port, to_mcu] : {std::pair(4000, channels_command::select),
                                       {4000, channels_command::select},
                                       {4002, channels_command::proposal}}) {
        anna.call->send(sig_event_channels{.media = app_media(channels_command::select, port)});
        const call_media& told = there->last<sig_event_channels>().media;
        EXPECT_EQ(told.command, to_mcu);
        EXPECT_EQ(first_port_of(told), port);
    }
    there->send(sig_event_channels{.media = app_media(channels_command::select, 6002)});
    EXPECT_EQ(anna.call->last<sig_event_channels>().media.command, channels_command::select);
    there->send(sig_event_channels{.media = app_media(channels_command::select, 6004)});
    EXPECT_EQ(anna.call->last<sig_event_channels>().media.command, channels_command::proposal);
    EXPECT_EQ(first_port_of(anna.call->last<sig_event_channels>().media), 6004);
}

TEST(pbx_conference, gets_no_music_on_hold_and_cannot_be_transferred_to_another_conference) {
    conference_office rig;
    rig.phones().coders = rig.tones().coders = {coder::g711a};
    const pbx_phone mcu = rig.register_phone("mcu");
    const auto anna = rig.call(rig.anna, "512");
    anna.report("EOF");
    anna.type("4711");
    anna.call->send(sig_event_channels{.media = app_media(channels_command::proposal)});
    mcu.call()->answer();
    std::ignore = anna.call->received();

    pbx_connector_api& first = rig.leg_of("anna");
    first.hold_request();
    EXPECT_FALSE(rig.tones().take_call());
    EXPECT_EQ(anna.call->received(), ""); // while on hold, the caller gets no request for media
    EXPECT_TRUE(anna.call->paused());
    first.retrieve_request();
    serial_queue_run();
    EXPECT_EQ(anna.call->received(), "SIG_CHANNELS");

    const auto again = rig.call(rig.anna, "512");
    EXPECT_FALSE(transfer(first, rig.leg_of("anna")));
    anna.call->transfer_to("512");
    EXPECT_NE(anna.call->last<fty_event_ct_initiate_result>().error, 0);
    again.call->hang_up(), anna.call->hang_up();
    EXPECT_EQ(rig.pbx().legs().count(), 0u);
}

TEST(pbx_conference, restarts_the_dialogue_for_a_party_transferred_into_it) {
    conference_office rig;
    rig.register_phone("mcu");
    const conversation talk = rig.connect(rig.anna, "20", rig.bob);
    pbx_connector_api& with_anna = rig.leg_of("bob");
    const auto dialogue = rig.call(rig.bob, "512");
    dialogue.report("EOF");
    dialogue.type("47");
    const fake_call& voice = *dialogue.voice;
    const auto is_asked = [&] {
        serial_queue_run();
        return dialogue.voice->received() == "SIG_USER_INFO" && dialogue.prompt() == "input_pin" &&
               talk.caller->reconnected_with(voice);
    };
    std::ignore = dialogue.voice->received();
    EXPECT_TRUE(transfer(with_anna, rig.leg_of("bob")));
    EXPECT_TRUE(is_asked());
    EXPECT_EQ(talk.caller->last<fty_event_ct_complete>().redirection.number.digits(), "512");
    dialogue.report("EOF");
    rig.leg_of("anna").hold_request();
    rig.wait(30); // the conference waits, and plays nothing while Anna is on hold
    EXPECT_TRUE(talk.caller->paused());
    rig.leg_of("anna").retrieve_request();
    EXPECT_TRUE(is_asked());
    dialogue.type("4711");
    EXPECT_FALSE(talk.caller->reconnected_with(voice));
    EXPECT_FALSE(talk.caller->is_over());
}

// Without an unpause, an H.323 phone would never make an offer.
TEST(pbx_conference, unpauses_a_phone_that_a_wakeup_call_brings) {
    office rig;
    rig.put_user("conf", "5",
                 {"<device hw='mcu'/>",
                  "<pseudo type='conference' room-number-length='2'>"
                  "<mcu-device hw='mcu' media='a' number-of-channels='4' numbers='70'/>"
                  "<static-room room-number='12' media='a'/></pseudo>"});
    rig.register_phone("mcu");
    rig.put_user("bob", "20", {"<wakeup h='7' num='512'/>"});
    EXPECT_TRUE(rig.pbx().wakeups().run_wakeup(rig.user("bob"), "7"));
    const fake_call_ptr bob = rig.bob.call();
    bob->answer();
    EXPECT_HAS(bob->media().received(), "CHANNEL_UNPAUSE");
}

TEST(pbx_conference, becomes_the_party_of_a_transferred_caller) {
    conference_office rig;
    rig.register_phone("mcu");
    const conversation talk = rig.connect(rig.anna, "20", rig.bob);
    talk.called->transfer_to("512");
    EXPECT_TRUE(talk.called->closed());
    EXPECT_EQ(rig.leg_of("anna").parties().remote.number.digits(), "512");
    EXPECT_EQ(rig.leg_of("anna").parties().remote.cn, "conf");
}

// If the conference left the caller on hold, they could neither be heard nor enter the PIN.
TEST(pbx_conference, a_held_caller_is_retrieved_when_transferred_there) {
    for (const bool asked : {false, true}) {
        conference_office rig;
        rig.register_phone("mcu");
        const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
        bob->send_facility(asked ? event(fty_event_remote_hold{}) : event(fty_event_hold_notify{}));
        std::ignore = anna->received();
        bob->transfer_to("512");
        EXPECT_HAS(anna->received(), asked ? "SIG_FACILITY(FTY_REMOTE_RETRIEVE)"
                                           : "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");
    }
}

TEST(pbx_conference, a_failed_transfer_to_a_missing_room_leaves_the_call) {
    conference_office rig;
    rig.register_phone("mcu");
    const conversation talk = rig.connect(rig.anna, "20", rig.bob);
    talk.called->transfer_to("514");
    EXPECT_EQ(talk.called->last<fty_event_ct_initiate_result>().cause, 1);
    EXPECT_FALSE(redirect(rig.leg_of("anna"), rig.user("bob"), sig_party::from_text("514")));
    serial_queue_run();
    EXPECT_EQ(rig.leg_of("anna").links().peer(), &rig.leg_of("bob"));
    EXPECT_FALSE(talk.caller->is_over() || talk.called->is_over());
    EXPECT_EQ(rig.pbx().legs().count(), 2u);
}

TEST(pbx_conference, ends_the_parking_of_a_redirected_caller) {
    conference_office rig;
    rig.register_phone("mcu");
    rig.connect(rig.anna, "20", rig.bob);
    park(rig.leg_of("bob"), rig.user("bob"), 3);
    EXPECT_TRUE(redirect(rig.leg_of("anna"), rig.user("bob"), sig_party::from_text("512")));
    serial_queue_run();
    EXPECT_TRUE(rig.user("bob").calls().legs().empty());
}

TEST(pbx_conference, traces_everything_except_digits) {
    conference_office rig;
    rig.register_phone("mcu");
    const auto anna = rig.call(rig.anna, "512");
    anna.call->send_facility(fty_event_name_identification{.name = "Anna"});
    pbx_connector_api& participant = *rig.leg_of("anna").links().peer();
    participant.send(sig_event_facility{});
    participant.recv(sig_event_info{.cdpn = party_number::from_text("4711")});
    for (const char* line :
         {"sig setup\n\tSIG_SETUP faststart=0 channel=-1 cmd=PROPOSAL cgpn=10 cdpn=5",
          "xmit_facilities\n", "facility:\n\tFTY_NAME_IDENTIFICATION", "send:\n\tSIG_FACILITY\n",
          "recv:\n"})
        EXPECT_HAS(rig.kernel.debug, line);
    EXPECT_LACKS(rig.kernel.debug, "4711");
}

TEST(pbx_conference, an_external_announcer_lets_the_caller_in) {
    conference_office rig;
    const pbx_phone mcu = rig.register_phone("mcu");
    rig.set_announcer("30");
    const conference_office::guest anna{rig.anna.dial("512"), rig.carol.call()};
    ASSERT_TRUE(anna.voice);
    const auto facilities = fty_packets_to_events(anna.voice->setup().facilities);
    const auto* caller = find_facility<fty_event_name_identification>(facilities);
    EXPECT_TRUE(caller && caller->name.view() == "anna");

    anna.voice->answer();
    EXPECT_EQ(anna.prompt(), "welcome_room_12");
    EXPECT_TRUE(anna.call->reconnected_with(*anna.voice));
    anna.report("EOF");
    EXPECT_EQ(anna.prompt(), "input_pin");
    anna.type("4711");
    rig.send_new_offer(anna, "anna");
    EXPECT_TRUE(mcu.call());
    anna.call->hang_up();
    EXPECT_TRUE(anna.voice->is_over());
    EXPECT_EQ(rig.pbx().legs().count(), 0u);
}

TEST(pbx_conference, a_caller_can_enter_although_the_announcer_is_the_conference_itself) {
    conference_office rig;
    const pbx_phone mcu = rig.register_phone("mcu");
    rig.set_announcer("5");
    const conference_office::guest anna{rig.anna.dial("512")};
    anna.call->send(sig_event_info{.cdpn = party_number::from_text("4711")});
    rig.send_new_offer(anna, "anna");
    EXPECT_TRUE(mcu.call());
}

TEST(pbx_conference, refuses_calls_with_a_cause) {
    conference_office rig;
    EXPECT_EQ(rig.anna.dial("512")->cause(), 41);
    const pbx_phone mcu = rig.register_phone("mcu");
    for (const auto& [number, cause] : {std::pair{"51", 28}, {"514", 1}, {"513", 44}})
        EXPECT_EQ(rig.anna.dial(number)->cause(), cause) << number;
    EXPECT_EQ(mcu.dial("10")->cause(), 54);

    EXPECT_EQ(rig.anna.request("512", fty_event_dialog_info_subscribe{})->cause(),
              cause_incompatible_destination);
}

// An H.323 line keeps further digits back until the first ones have been acknowledged.
TEST(pbx_conference, acknowledges_the_first_digits_only_to_lines) {
    conference_office rig;
    rig.register_phone("mcu");
    for (const auto& [from, answer] :
         {std::pair(rig.anna, ""), {rig.add_gateway(), "SIG_SETUP_ACK"}}) {
        sig_event_setup setup = pbx_phone::setup_to("5");
        setup.sending_complete = false;
        const fake_call_ptr call = from.dial(std::move(setup));
        EXPECT_EQ(call->received(), answer);
        call->send(sig_event_info{.cdpn = party_number::from_text("12")});
        EXPECT_EQ(call->received(), "SIG_CONN");
    }
}

TEST(pbx_conference, ends_a_call_with_a_wrong_pin) {
    conference_office rig;
    rig.register_phone("mcu");
    for (const auto& [number, refusal] :
         {std::pair("512", "pin_wrong"), {"599", "operator_pin_wrong"}}) {
        const auto anna = rig.call(rig.anna, number);
        ASSERT_TRUE(anna.voice);
        anna.type("4712");
        EXPECT_EQ(anna.prompt(), refusal);
        anna.report("EOF");
        EXPECT_EQ(anna.call->cause(), 21);
    }
}

TEST(pbx_conference, a_caller_who_is_asked_again_enters_the_whole_pin) {
    conference_office rig;
    const pbx_phone mcu = rig.register_phone("mcu");
    const auto anna = rig.call(rig.anna, "512");
    anna.report("EOF"), anna.report("EOF");
    anna.type("47");
    rig.wait(9);
    anna.type("4711");
    rig.send_new_offer(anna, "anna");
    EXPECT_TRUE(mcu.call());
}

TEST(pbx_conference, ends_the_call_of_a_caller_who_enters_nothing) {
    conference_office rig;
    rig.register_phone("mcu");
    for (const auto& [number, prompts] :
         {std::pair("5", "welcome input_room_number "),
          {"512", "welcome_room_12 input_pin input_pin input_pin no_input "},
          {"599", "operator_welcome operator_input_pin operator_input_pin operator_input_pin "}}) {
        const auto anna = rig.call(rig.anna, number);
        ASSERT_TRUE(anna.voice);
        std::string heard;
        for (int i = 0; i < 5 && !anna.call->is_over(); ++i) {
            heard += anna.prompt() + " ";
            anna.report("EOF");
            rig.wait(9);
        }
        EXPECT_EQ(heard, prompts);
        EXPECT_EQ(anna.call->cause(), 16);
    }
}

TEST(pbx_conference, without_room_numbers_all_callers_meet_in_one_room_with_a_pin) {
    conference_office rig;
    rig.put_user("conf", "5",
                 {"<device hw='mcu'/>",
                  "<pseudo type='conference' pin='4711' announcement-url='http://a.example/$type'>"
                  "<mcu-device hw='off' media='a' number-of-channels='4' numbers='60'/>"
                  "<mcu-device hw='mcu' media='a' number-of-channels='4' numbers='70'/></pseudo>"});
    const pbx_phone mcu = rig.register_phone("mcu");
    for (const auto& [phone, name] : {std::pair(rig.anna, "anna"), {rig.bob, "bob"}}) {
        const auto guest = rig.call(phone, "5");
        ASSERT_TRUE(guest.voice) << guest.call->cause();
        guest.report("EOF");
        EXPECT_EQ(guest.prompt(), "input_pin");
        guest.type("4711");
        rig.send_new_offer(guest, name);
        const fake_call_ptr at_mcu = mcu.call();
        ASSERT_TRUE(at_mcu);
        at_mcu->answer();
    }
    EXPECT_TRUE(mem_client_count_is("pbx_conference_room", 1));
}

TEST(pbx_conference, a_running_room_keeps_its_pin_while_reservations_are_disabled) {
    conference_office rig;
    rig.register_phone("mcu");
    const auto anna = rig.call(rig.anna, "512");
    rig.put_user("conf", "5",
                 {"<device hw='mcu'/>",
                  "<pseudo type='conference' room-number-length='2' "
                  "announcement-url='http://a.example/$type'>"
                  "<mcu-device hw='mcu' media='a' number-of-channels='4' numbers='70'/>"
                  "<static-room room-number='12' media='a' number-of-channels='2' pin='4711'/>"
                  "<reservation room-number='12' start-date='1.1.1990' end-date='1.1.2030'/>"
                  "</pseudo>"});
    const auto bob = rig.call(rig.bob, "512");
    ASSERT_TRUE(anna.voice && bob.voice);
    bob.report("EOF");
    EXPECT_EQ(bob.prompt(), "input_pin");
}

TEST(pbx_conference, a_reservation_opens_its_room_for_the_reserved_time) {
    conference_office rig;
    rig.put_user("conf", "5",
                 {"<device hw='mcu'/>",
                  "<pseudo type='conference' room-number-length='2' with-reservations='true' "
                  "announcement-url='http://a.example/$type'>"
                  "<mcu-device hw='mcu' media='a' number-of-channels='4' numbers='70'/>"
                  "<reservation room-number='20' media='a' number-of-channels='2' pin='4711' "
                  "start-date='10.5.2024' start-time='9:30' end-date='10.5.2024' end-time='10:30'/>"
                  "</pseudo>"});
    rig.register_phone("mcu");
    constexpr int64_t start = 1715333400, end = start + 3600;
    for (const int64_t closed : {start - 1, end + 1}) {
        kernel::set_date(closed);
        EXPECT_EQ(rig.call(rig.anna, "520").call->cause(), cause_unallocated_number);
    }
    kernel::set_date(start);
    const auto anna = rig.call(rig.anna, "520");
    ASSERT_TRUE(anna.voice) << anna.call->cause();
    EXPECT_EQ(anna.prompt(), "welcome_room_20");
    anna.report("EOF");
    EXPECT_EQ(anna.prompt(), "input_pin");
    kernel::set_date(end + 1); // the room has closed, but callers already inside may stay
    EXPECT_FALSE(rig.call(rig.bob, "520").call->is_over());
}

TEST(pbx_conference, an_operator_creates_a_room_that_ends_with_the_object) {
    conference_office rig;
    const pbx_phone mcu = rig.register_phone("mcu");
    const auto anna = rig.call(rig.anna, "599");
    ASSERT_TRUE(anna.voice);
    anna.report("EOF");
    for (const auto& [keys, prompt] : {std::pair{"8150", "input_room_number"},
                                       {"12", "room_number_used"},
                                       {"", "input_room_number"},
                                       {"21", "room_number_used"}, // reserved for later
                                       {"20", "input_room_number_of_channels"},
                                       {"3#", "input_room_pin"},
                                       {"1234", "input_room_pin_repeat"},
                                       {"1235", "room_pin_repeat_wrong"},
                                       {"", "input_room_pin"},
                                       {"1234", "input_room_pin_repeat"},
                                       {"1234", "room_created"},
                                       {"1", "room_transfer"}}) {
        *keys ? anna.type(keys) : anna.report("EOF");
        EXPECT_EQ(anna.prompt(), std::string("operator_") + prompt);
    }
    anna.report("EOF");
    rig.send_new_offer(anna, "anna");
    EXPECT_TRUE(mcu.call());
    EXPECT_EQ(rig.call(rig.bob, "512").call->cause(), 44); // the MCU has only one channel left
    const auto carol = rig.call(rig.carol, "520");
    carol.report("EOF");
    EXPECT_EQ(carol.prompt(), "input_pin");

    EXPECT_TRUE(mem_client_count_is("pbx_conference_static_room", 3));
    rig.delete_entry("conf");
    EXPECT_TRUE(mem_client_count_is("pbx_conference_static_room", 0));
    EXPECT_EQ(anna.call->cause(), 16);
    EXPECT_EQ(carol.call->cause(), 16);
    EXPECT_EQ(rig.pbx().legs().count(), 0u);
}

TEST(pbx_conference, relays_a_chat) {
    conference_office rig;
    rig.put_user("north", "7", {"<pseudo type='loc' esc='0'/>"});
    rig.put_entry("bob", {{"node", "north"}});
    const fake_call_ptr anna = rig.anna.request("5", fty_event_im_setup{}),
                        bob = rig.bob.request("05", fty_event_im_setup{});
    for (const auto& [reader, listed] :
         {std::pair(anna, "display=\"bob\" name=\"bob\" number=\"720\""),
          {bob, "display=\"anna\" name=\"anna\" number=\"010\""}})
        EXPECT_HAS(reader->last<fty_event_im_message>().participants.c_str(), listed);
    anna->send_facility(fty_event_im_message{.sender = "anna", .message = "hi"});
    anna->send_facility(fty_event_im_message{.sender = "carol", .message = "forged"});
    EXPECT_EQ(bob->last<fty_event_im_message>().message.view(), "hi");
    anna->send_facility(fty_event_im_message{.sender = "10", .message = "by SIP"});
    EXPECT_EQ(bob->last<fty_event_im_message>().message.view(), "by SIP");
    EXPECT_TRUE(mem_client_count_is("pbx_conference_im_room", 1));
    anna->hang_up();
    EXPECT_EQ(bob->last<fty_event_im_message>().participants.view(),
              "<participants type=\"conference\"/>");
    bob->hang_up();
    EXPECT_TRUE(mem_client_count_is("pbx_conference_im_room", 0));
}

TEST(pbx_conference, builds_its_element_from_options) {
    pbx_rig rig;
    std::string line = "/room-number-length 2 /with-reservations on /pin 7 /mcu-device.hw m "
                       "/mcu-device.video /mcu-device.numbers 1,2 /mcu-device.end "
                       "/static-room.room-number 12 /static-room.number-of-channels 3 "
                       "/static-room.pin 4711 /static-room.end "
                       "/static-room.room-number 13 /static-room.number-of-channels 3 "
                       "/static-room.end";
    for (int i = 0; i < 2; i++)
        line += " /reservation.room-number 1234 /reservation.number-of-channels 3 "
                "/reservation.start-date 29.02.2023 /reservation.start-time 10:30 /reservation.end";
    text error;
    const stored_xml xml(
        conference_xml_of_options(lib_tokenize(line.data(), 99).words, error).str());
    EXPECT_EQ(error.view(), "some reservations overlap");
    const auto config = pbx_conference_config::read_xml(xml.root());
    EXPECT_EQ(config.pin, "0007");
    EXPECT_EQ(config.devices.at(0).dump(), "      mcu-device: m, flags: -, number of channels: 0, "
                                           "media: video | numbers: 1 2\r\n");
    EXPECT_EQ(config.static_rooms.at(0).pin, "4711");
    EXPECT_EQ(config.static_rooms.at(1).pin, "");
    ASSERT_EQ(config.reservations.size(), 1u);
    EXPECT_EQ(config.reservations[0].number, 34u);
    EXPECT_NE(config.reservations[0].reserved->id, guid{});
    EXPECT_EQ(conference_time_text(config.reservations[0].reserved->end), "28.02.2023 11:30");
}

} // namespace
} // namespace tarv_os
