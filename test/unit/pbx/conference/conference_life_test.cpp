// Conferences under random events, during changes of their directory entry, and with real SIP.
#include "common/pbx/conference/conference_config.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/routing/transfer.h"
#include "common/voip/channel_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/pbx/calls/office.h"
#include "test/unit/protocol/sip/sip_peer.h"
#include "test/unit/rig/disorder.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/pbx_admin_client.h"

namespace tarv_os {
namespace {

void announcer_reports(fake_call& voice, const std::string& what) {
    voice.send(sig_event_user_info{ie_from_text(what.c_str(), 3, 256)});
}

void announcer_reports_keys(fake_call& voice, std::string_view keys) {
    for (const char key : keys)
        announcer_reports(voice, std::string("DTMF ") + key);
}

class conference_disorder_players : chance {
public:
    explicit conference_disorder_players(unsigned seed) : chance(seed) { configure(); }

    static inline size_t mcu_calls = 0;

    void step() {
        const size_t what = below(20);
        if (what < 4)
            dial();
        else if (what < 8)
            announcer_acts();
        else if (what < 11)
            caller_offers();
        else if (what < 15)
            mcu_acts();
        else if (what < 17)
            anybody_acts();
        else if (what < 18)
            rig_.wait(pick({1, 9}));
        else
            administer();
        serial_queue_run();
    }

    // Deletes the conference object, which must end all its calls.
    void wind_up() {
        rig_.phones().full = false;
        rig_.delete_entry("conf");
        rig_.wait(1);
        for (pbx_connector_api* leg : rig_.pbx().legs().all())
            EXPECT_TRUE(leg->released() || leg->links().far_leg() || leg->media().partner())
                << leg->id();
        for (int round = 0; round < 5; ++round) // the end of one call may begin another
            for (fake_signaling* on : {&rig_.phones(), &rig_.tones()})
                for (const fake_call_ptr& each : on->open_calls())
                    each->hang_up();
    }

private:
    static constexpr const char* callers[] = {"anna", "bob", "carol"};

    void configure() {
        const std::string pseudo = lib_string(
            "<pseudo type='conference' trace='true' room-number-length='%u' %s>"
            "<operator enabled='true' number='99' ad-hoc-media='av'/>"
            "<mcu-device hw='mcu' media='%s' number-of-channels='%u' numbers='70,71'/>%s"
            "<static-room room-number='12' media='a' number-of-channels='3' pin='4711'/>"
            "<static-room room-number='13' media='av' number-of-channels='4'/></pseudo>",
            pick({2, 2, 2, 0}), pick({"", "announcement-url='http://a.example/$type'"}),
            pick({"a", "av"}), pick({2, 9, 9}),
            pick({"", "<mcu-device hw='screen' media='vf' number-of-channels='9' numbers='80'/>"}));
        rig_.put_user("conf", "5", {"<device hw='mcu'/>", "<device hw='screen'/>", pseudo});
        if (mcus_.empty() || !one_in(3))
            for (const char* hw : {"mcu", "screen"})
                mcus_.push_back(rig_.register_phone(hw));
    }

    void administer() {
        switch (below(8)) {
        case 0:
            rig_.delete_entry("conf");
            return configure();
        case 1:
            rig_.put_user("conf", "5"); // the conference becomes a plain user
            return configure();
        case 2:
            return rig_.stack().unregister(one_of(mcus_).reference);
        case 3: {
            const size_t who = below(std::size(callers));
            rig_.delete_entry(callers[who]);
            phones_[who] = rig_.add_phone(callers[who], lib_string("%u0", who + 1));
            return;
        }
        default:
            configure();
        }
    }

    void dial() {
        sig_event_setup setup =
            pbx_phone::setup_to(pick({"512", "513", "513", "599", "5", "51", "20"}));
        setup.sending_complete = !one_in(4);
        one_of(phones_).dial(std::move(setup));
        if (const fake_call_ptr voice = rig_.tones().take_call(); voice && !one_in(8))
            voice->answer();
    }

    void announcer_acts() {
        for (const fake_call_ptr& voice : rig_.tones().open_calls())
            if (one_in(2))
                announcer_reports(*voice, pick({"EOF", "EOF", "NEX"}));
            else
                announcer_reports_keys(*voice, pick({"4711", "4711", "13", "20", "3#", "1", "#"}));
    }

    // Sends a new offer for a caller whose media have been reconnected.
    void caller_offers() {
        for (const char* name : callers)
            if (const auto& legs = rig_.user(name).calls().legs(); !legs.empty()) {
                event done = channel_event_unpause_done{};
                one_of(legs)->media().pass_on(done);
                serial_queue_run();
            }
        channels offer = channels::decode(app_media(channels_command::proposal).channels);
        if (one_in(2))
            offer.add_coder({.coder = coder::h264, .port = 4002});
        for (const fake_call_ptr& each : rig_.phones().open_calls())
            if (str::contains(each->received(), "SIG_CHANNELS"))
                each->send(
                    sig_event_channels{.media = {offer.encode(), channels_command::proposal}});
    }

    void mcu_acts() {
        for (const pbx_phone& mcu : mcus_)
            if (const fake_call_ptr call = mcu.reference ? mcu.call() : nullptr) {
                ++mcu_calls;
                one_in(6) ? call->hang_up(cause_no_circuit) : call->answer();
            }
    }

    void anybody_acts() {
        const bool is_phone = !one_in(5);
        std::vector<fake_call_ptr> calls = (is_phone ? rig_.phones() : rig_.tones()).open_calls();
        if (calls.empty())
            return;
        fake_call& call = *one_of(calls);
        call.slow = one_in(4);
        call.unreachable = one_in(20);
        rig_.phones().full = one_in(20);
        if (!is_phone && one_in(2))
            return call.hang_up();
        std::vector<pbx_connector_api*> legs; // legs that applications can access
        for (const char* name : callers)
            std::ranges::copy(rig_.user(name).calls().legs(), std::back_inserter(legs));
        if (legs.empty())
            return;
        pbx_connector_api &leg = *one_of(legs), &other = *one_of(legs);
        switch (below(is_phone ? 13 : 7)) {
        case 0:
            return call.press('1');
        case 1:
            return call.send(sig_event_info{.cdpn = party_number::from_text("3")});
        case 2:
            return call.send(sig_event_channels{
                .media = app_media(pick({channels_command::proposal, channels_command::select,
                                         channels_command::request}))});
        case 3:
            return leg.hold_request();
        case 4:
            return leg.retrieve_request();
        case 5:
            return void(transfer(leg, other));
        case 6:
            if (pbx_connector_api* far = leg.links().peer_or_caller(); far && leg.user())
                redirect(*far, *leg.user(), sig_party::from_text(pick({"512", "513", "20"})));
            return;
        case 7:
            return call.transfer_to(pick({"512", "513", "20"}));
        case 8:
            return void(park(leg, rig_.user("anna")));
        case 9:
        case 10:
            if (!call.events.empty() && call.events[0].is<sig_event_setup>())
                call.answer();
            return;
        default:
            call.hang_up();
        }
    }

    office rig_;
    std::vector<pbx_phone> phones_{rig_.anna, rig_.bob, rig_.carol}, mcus_;
};

TEST(pbx_conference_disorder, leaves_no_call_and_no_room) {
    play_at_random<conference_disorder_players>(
        150, 120,
        {"pbx_connector", "pbx_conference", "pbx_conference_room", "pbx_conference_room_mcu_device",
         "pbx_conference_user_call", "pbx_conference_webmedia_call", "pbx_conference_mcu_call",
         "pbx_conference_dial_in", "pbx_conference_operator"});
    EXPECT_GT(conference_disorder_players::mcu_calls, 150u);
}

TEST(pbx_conference_entry, keeps_all_options_through_rewrites) {
    std::string line =
        "/trace on /with-reservations on /room-number-length 3 /pin 1111 "
        "/announcement-url http://a.example/$type?a=1%26b=2 /ext-announce.e164 77 "
        "/operator.enabled on /operator.number 999 /operator.pin 2222 /operator.ad-hoc.video "
        "/mcu-device.hw m1 /mcu-device.audio /mcu-device.tarvelonics /mcu-device.numbers 70,71 "
        "/mcu-device.number-of-channels 30 /mcu-device.end "
        "/mcu-device.hw m2 /mcu-device.video /mcu-device.fake-audio /mcu-device.end "
        "/static-room.room-number 012 /static-room.audio /static-room.number-of-channels 4 "
        "/static-room.pin 0333 /static-room.end "
        "/reservation.room-number 20 /reservation.collab /reservation.number-of-channels 5 "
        "/reservation.pin 4444 /reservation.start-date 10.05.2024 /reservation.start-time 09:30 "
        "/reservation.end-date 11.05.2024 /reservation.end-time 17:00 /reservation.end";
    pbx_rig rig;
    text error;
    const std::string element = pbx_pseudo_handler::find("conference")
                                    ->type_xml(lib_tokenize(line.data(), 99).words, error)
                                    .str();
    EXPECT_TRUE(error.empty());
    for (const char* part : {"a=1&amp;b=2", "\"77\"", "\"1111\"", "\"2222\"", "\"70,71\"", "\"m2\"",
                             "\"0333\"", "\"4444\"", "<static-room ", "<reservation "})
        EXPECT_HAS(element, part);

    rig.put_user("conf", "5", {element});
    pbx_admin_client admin(rig);
    for (const char* command :
         {"<add-attrib><user cn='conf'><grp name='g'/></user></add-attrib>",
          "<del-attrib><user cn='conf'><grp name='g'/></user></del-attrib>"}) {
        const std::string reply = admin.command(command);
        ASSERT_TRUE(str::contains(reply, "ok")) << reply;
        EXPECT_EQ(rig.user("conf").record().groups.size(), size_t{command[1] == 'a'});
        EXPECT_EQ(std::string(rig.user("conf").record().pseudo), element);
    }
}

// The caller and the MCU are SIP endpoints at the same address.
class pbx_conference_sip : public testing::Test, public h323_rig {
protected:
    struct party {
        sip_peer dialog;
        unsigned port;
        unsigned sends_to = 0; // port in the last SDP that the party has received
        bool ended = false;

        sip_extra sdp() const {
            return {.body = sdp_at("192.0.2.66", lib_string("m=audio %u RTP/AVP 8", port))};
        }
    };

    pbx_conference_sip() {
        // The side with the higher number sends the offer, so this must be above the numbers of the
        // played channels.
        kernel.unique_id = 1 << 30;
        box.pbx().interfaces().add(provider_in(*sip));
        pbx_admin_client(box).command("<add><admin pwd='master'/></add>");
        far.bind_datagrams(5060);
        run_for(2 * ticks_per_second);
        box.put_user("carl", "30");
        box.put_user("conf", "5",
                     {"<device hw='mcu'/>",
                      "<pseudo type='conference' room-number-length='2' "
                      "announcement-url='http://a.example/$type'>"
                      "<mcu-device hw='mcu' media='a' number-of-channels='4' numbers='70'/>"
                      "<static-room room-number='12' media='a' number-of-channels='2' pin='4711'/>"
                      "</pseudo>"});
        for (const char* name : {"carl", "mcu"})
            post(lib_string("REGISTER sip:pbx.example SIP/2.0\r\n"
                            "Via: SIP/2.0/UDP 192.0.2.66;branch=z9hG4bK%s\r\n"
                            "From: <sip:%s@pbx.example>;tag=1\r\nTo: <sip:%s@pbx.example>\r\n"
                            "Call-ID: %s\r\nCSeq: 1 REGISTER\r\nContact: <sip:%s@192.0.2.66>\r\n"
                            "Content-Length: 0\r\n\r\n",
                            name, name, name, name, name));
        far.take_datagrams();
    }

    static party party_of(const char* name, unsigned port) {
        return {{.addr = {ip_addr::v4(192, 0, 2, 66), 5060},
                 .own = lib_string("<sip:%s@pbx.example>;tag=p", name),
                 .other = "<sip:512@pbx.example>",
                 .target = "sip:512@pbx.example",
                 .contact = lib_string("<sip:%s@192.0.2.66>", name),
                 .cseq = port},
                port};
    }
    void post(const std::string& message) {
        messages += "> " + message;
        far.send_to({b.addr, 5060}, message);
    }
    // Lets time pass. The caller and the MCU accept every request.
    void follow() {
        for (int tick = 0; tick < 10; ++tick, run_for(1))
            for (const auto& datagram : far.take_datagrams())
                take({datagram.data.str()});
    }
    void take(const sip_sent& got) {
        messages += "< " + got.data;
        party& who = got.header("Call-ID") == carl.dialog.call_id ? carl : mcu;
        if (&who == &mcu && mcu_invite.data.empty())
            mcu.dialog.join(mcu_invite = got);
        sscanf(got.body().substr(got.body().rfind("m=") + 1).c_str(), "=audio %u", &who.sends_to);
        who.ended |= got.kind() == "BYE";
        if (got.kind() == "200" && got.header("CSeq").ends_with("INVITE")) {
            who.dialog.join(got);
            post(who.dialog.request("ACK"));
        } else if (!got.data.starts_with("SIP/") && got.kind() != "ACK") {
            post(who.dialog.response(got, 200, got.kind() == "INVITE" ? who.sdp() : sip_extra()));
        }
    }

    memory_vars vars;
    const std::unique_ptr<module_entity> sip =
        start_module<module_entity>("sip", "SIP0", "0 B_TCP");
    started_pbx box{"PBX0", "/mode master /gk-id pbx.example", "", "B"};
    memory_peer far{net.add_host("FAR", ip_addr::v4(192, 0, 2, 66))};
    party carl = party_of("carl", 6000), mcu = party_of("mcu", 7000);
    sip_sent mcu_invite;
    std::string messages;
};

TEST_F(pbx_conference_sip, a_caller_enters_the_pin_and_is_connected_to_the_mcu) {
    post(carl.dialog.request("INVITE", carl.sdp()));
    follow();
    const fake_call_ptr voice = box.tones().take_call();
    ASSERT_TRUE(voice) << messages;
    voice->answer();
    follow();
    // The fake source of tones doesn't complete the media switch (unpause), so the test does that.
    // All unique ids are the same in this test.
    const uint32_t ref = std::max<uint32_t>(kernel::box_unique_id(), 1);
    auto& channel = box.user("carl").calls().legs().back()->media().end();
    channel.channel_xmit(channel_event_unpause_start{ref});
    channel.channel_xmit(channel_event_unpause_done{
        .ref = ref, .channels = app_media(channels_command::proposal, 5000).channels});
    follow();
    EXPECT_EQ(carl.sends_to, 5000u) << messages;
    announcer_reports(*voice, "EOF");
    for (const char key : std::string_view("4711")) {
        EXPECT_TRUE(mcu_invite.data.empty());
        post(carl.dialog.request("INFO", typed("application/dtmf-relay",
                                               lib_string("Signal=%c\r\nDuration=100\r\n", key))));
        follow();
    }
    ASSERT_EQ(voice->digits(), "4711") << messages;
    announcer_reports_keys(*voice, voice->digits());
    follow();
    EXPECT_TRUE(mcu_invite.header("To").starts_with("<sip:70@")) << mcu_invite.data;
    EXPECT_EQ(std::pair(carl.sends_to, mcu.sends_to), std::pair(mcu.port, carl.port)) << messages;

    post(carl.dialog.request("BYE"));
    follow();
    EXPECT_TRUE(mcu.ended);
    EXPECT_TRUE(voice->is_over());
    EXPECT_EQ(box.pbx().legs().count(), 0u);
}

} // namespace
} // namespace tarv_os
