// The H.323 channel in the whole module: with real RTP channels, and connected to SIP channels.
#include "common/protocol/h323/h450/h450_entity.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/h323/channel/channel_rig.h"
#include "test/unit/protocol/sip/sip_rig.h"
#include "test/unit/rig/device_certificate.h"
#include "test/unit/rig/h323_rig.h"

using namespace tarv_os;

namespace {

constexpr uint32_t efc_call = call_option::faststart | call_option::h245_tunneling;
constexpr uint32_t kinds_of_call[] = {efc_call, efc_call | call_option::no_efc,
                                      call_option::faststart, call_option::h245_tunneling, 0};

// Ends both calls as the call layer must.
void hang_up(h323_rig& rig, app_call& first, app_call& second) {
    first.send(sig_event_rel{});
    for (app_call* end : {&first, &second}) {
        end->channel.send(channel_event_media_reject{});
        EXPECT_TRUE(end->received_until_release().ends_with("SIG_REL"));
    }
    rig.close_all();
    EXPECT_EQ(rig.alive(), "");
    EXPECT_TRUE(mem_client_count_is("h323_channel", 0));
}

TEST(h323_media, audio_passes_between_real_rtp_channels_also_after_a_pause) {
    for (const auto& [keying, security] :
         {std::pair{srtp_keying::sdes, "SDES"}, {srtp_keying::dtls, "DTLS"}})
        for (const uint32_t options : kinds_of_call) {
            SCOPED_TRACE(lib_string("options %x, %s", options, security));
            h323_rig rig;
            rig.kernel.random_step = 0x01030507;
            const std::unique_ptr<module_entity> modules[] = {
                start_module<module_entity>("tls_provider", "CIPHERS"),
                start_module<module_entity>("test_device_certificate", "CERT"),
                start_module<module_entity>("rsa_crypt", "RSA"),
                start_module<module_entity>("media", "MEDIA", "0 A_TCP - - CERT RSA")};
            app_line& to = rig.a.add_line({.port = 1720});
            app_line& from = rig.a.add_line({.addr = rig.a.addr, .port = 1720});
            from.call_options = to.call_options = options;
            const channel_event_init settings{
                {.coder = coder::g711a, .frame = 20, .srtp = 0x22, .keying = keying}};

            app_call& caller = from.new_call(with_channel::yes);
            caller.channel.send(settings);
            caller.send(sig_event_setup{
                .media = {channel_rig::own_media(), channels_command::proposal, any_channel}});
            app_call& callee = to.accept();
            callee.channel.send(settings);
            callee.send(sig_event_conn{
                .media = {channel_rig::own_media(), channels_command::select, any_channel}});

            const auto talk = [&](char sample, const char* protection) {
                run_for(2 * ticks_per_second);
                EXPECT_STREQ(caller.last<sig_event_media_info>().security, protection);
                const std::string audio(160, sample);
                for (const auto& [speaker, listener] :
                     {std::pair{&caller, &callee}, {&callee, &caller}}) {
                    speaker->channel.send(ph_event_send{packet(audio), 160, 8});
                    EXPECT_EQ(listener->channel.last<ph_event_recv_result>().data.str(), audio);
                }
            };
            // H.245 carries neither SRTP keys nor fingerprints.
            talk('U', options & call_option::faststart ? security : "");
            caller.channel.send(channel_event_media_reject{});
            caller.channel.send(channel_event_pause{});
            caller.channel.send(channel_event_unpause_done{.channels = channel_rig::own_media()});
            talk('V', options == efc_call ? security : "");
            hang_up(rig, caller, callee);
        }
}

TEST(h323_media, a_held_call_does_not_end_without_media) {
    const struct {
        event first, then;
        bool ends;
    } cases[] = {{{}, {}, true},
                 {fty_event_hold_notify{}, {}, false},
                 {fty_event_remote_hold{}, {}, false},
                 {fty_event_hold_notify{}, fty_event_retrieve_notify{}, true},
                 {fty_event_remote_hold{}, fty_event_remote_retrieve{}, true},
                 {fty_event_remote_hold{}, fty_event_ct_complete{}, true}};
    for (const bool caller_holds : {false, true})
        for (const auto& [first, then, ends] : cases) {
            h323_rig rig;
            const remembering_rtp::in_use rtp;
            app_line& to = rig.b.add_line({.port = 1720, .options = voip_option::send_facilities});
            app_line& from = rig.a.add_line({.addr = rig.b.addr, .port = 1720});
            app_call& caller = from.dial(
                {.media = {channel_rig::own_media(), channels_command::proposal, any_channel}});
            app_call& callee = to.accept();
            callee.send(sig_event_conn{
                .media = {channel_rig::own_media(), channels_command::select, any_channel}});
            app_call& holder = caller_holds ? caller : callee;
            h450_entity services(holder, 0, 0, "H450", false);
            for (const event* facility : {&first, &then})
                if (*facility)
                    holder.send(sig_event_facility{.facilities = {{services.encode(*facility)}}});
            std::ignore = caller.received();
            caller.channel.send(channel_event_media_config_failed{});
            EXPECT_EQ(str::contains(caller.received_until_release(), "SIG_REL"), ends)
                << caller_holds << " " << first.number() << " " << then.number();
        }
}

// A caller may learn of the media of a ringing phone only with the answer.
TEST(h323_media, media_that_began_before_the_answer_begin_again_if_they_fail_after_it) {
    for (const bool begins_early : {false, true}) {
        SCOPED_TRACE(begins_early);
        const remembering_rtp::in_use rtp;
        h323_rig rig;
        const auto media_module = start_module<module_entity>("media", "MEDIA");
        app_line& to = rig.b.add_line({.port = 1720});
        app_line& from = rig.a.add_line({.addr = rig.b.addr, .port = 1720});
        const channel_event_init settings{{.coder = coder::g711a, .frame = 20}};
        app_call& caller = from.new_call(with_channel::yes);
        caller.channel.send(settings);
        caller.send(sig_event_setup{
            .media = {channel_rig::own_media(), channels_command::proposal, any_channel}});
        app_call& callee = to.accept();
        callee.channel.send(settings);
        const call_media media{channel_rig::own_media(), channels_command::select, any_channel};
        if (begins_early)
            callee.send(sig_event_alert{.media = media});
        callee.send(sig_event_conn{.media = media});
        const auto ends_the_call = [&] {
            callee.channel.send(channel_event_media_config_failed{.reason = 2});
            return str::contains(rig.wire(), "RELEASE");
        };
        if (begins_early) {
            EXPECT_FALSE(ends_the_call());
        }
        EXPECT_TRUE(ends_the_call());
    }
}

// A SIP phone played by the test, and an H.323 phone, connected by the device `rig.a`.
class sip_meets_h323 {
public:
    explicit sip_meets_h323(uint32_t options) {
        trunk.call_options = phone_line.call_options = options;
    }

    // Connects the SIP phone and the H.323 phone. Either of them may be the caller.
    void connect(bool sip_calls = true) {
        if (sip_calls) {
            sip.request("INVITE", {.body = sdp_of_peer()});
            sip_leg = &sip.accept();
            h323_leg = &trunk.dial({.media = sip.listener.last<sig_event_setup>().media});
            phone_call(phone_line.accept())
                .send(sig_event_conn{
                    .media = {channel_rig::own_media(), channels_command::select, any_channel}});
        } else {
            dial();
        }
        settle(6000);
        if (sip_calls) {
            sip.peer.join(sip.last("200"));
            sip.request("ACK");
        }
    }
    void dial() { // the H.323 phone calls
        phone_call(phone_line.new_call(with_channel::yes))
            .send(sig_event_setup{
                .media = {channel_rig::own_media(), channels_command::proposal, any_channel}});
        h323_leg = &trunk.accept();
        sip_leg = &sip.dial({.cdpn = party_number::from_text("100"), .media = trunk.offer().media});
    }
    // Passes events between the two legs until there are no more. The SIP phone answers each
    // INVITE.
    void settle(unsigned sip_port) {
        while (pass(*sip_leg, *h323_leg) || pass(*h323_leg, *sip_leg) || answer_invite(sip_port)) {
        }
    }
    void expect_media(unsigned sip_port) {
        const channels at_phone = channels::decode(phone_hears());
        ASSERT_FALSE(at_phone.coders.empty());
        EXPECT_EQ(at_phone.coders[0].addr, sip.peer.addr.addr);
        EXPECT_EQ(at_phone.coders[0].port, sip_port);
        const uint16_t port = phone->last<sig_event_media_info>().local_port;
        const auto newest = std::find_if(sip.messages.rbegin(), sip.messages.rend(),
                                         [](const sip_sent& m) { return !m.body().empty(); });
        EXPECT_HAS(newest->body(), "c=IN IP4 192.0.2.2");
        EXPECT_HAS(newest->body(), lib_string("m=audio %u RTP/AVP 8", port));
    }
    app_call& phone_call(app_call& made) {
        made.channel.send(channel_event_init{
            {.coder = coder::g711a, .frame = 20, .keying = srtp_keying::no_srtp}});
        return *(phone = &made);
    }

    sip_gateway_rig sip;
    h323_rig rig;
    const std::unique_ptr<module_entity> media = start_module<module_entity>("media", "MEDIA");
    app_line& trunk = rig.a.add_line({.addr = rig.b.addr, .port = 1720});
    app_line& phone_line = rig.b.add_line({.addr = rig.a.addr, .port = 1720});
    app_call *sip_leg = nullptr, *h323_leg = nullptr, *phone = nullptr;
    std::string sip_direction = "sendrecv"; // direction in the SIP phone's SDP answers

private:
    packet phone_hears() const { return phone->last<sig_event_channels>().media.channels; }

    static bool pass(app_call& from, app_call& to) {
        const bool any = !from.events.empty() || !from.channel.events.empty();
        for (event& e : std::exchange(from.channel.events, {}))
            if (e.is<channel_event_unpause_ack, channel_event_unpause_start,
                     channel_event_unpause_done>())
                to.channel.send(std::move(e));
        for (event& e : std::exchange(from.events, {}))
            if (e.is<sig_event_alert, sig_event_progress, sig_event_conn, sig_event_channels>())
                to.send(std::move(e));
        return any;
    }
    bool answer_invite(unsigned port) {
        if (!str::contains(sip.sent(), "INVITE"))
            return false;
        sip.peer.join(sip.last("INVITE"));
        const std::string direction = "a=" + sip_direction + "\r\n";
        sip.respond("INVITE", 200, {"", sdp_of_peer(++version_, direction, port)});
        return true;
    }

    const remembering_rtp::in_use rtp_;
    unsigned version_ = 1;
};

// The answer sent to the held phone contains the phone's own address, so it would hear itself.
TEST(h323_media, a_phone_held_by_an_h323_phone_sends_nothing) {
    for (const uint32_t options : {efc_call | call_option::no_efc, +call_option::faststart, 0u}) {
        sip_meets_h323 box(options);
        box.connect();
        box.phone->channel.send(channel_event_media_reject{});
        box.phone->channel.send(channel_event_pause{});
        for (int second = 0; second < 7; ++second) { // the ACK is delayed for six seconds
            box.settle(6000);
            run_for(ticks_per_second);
        }
        EXPECT_TRUE(box.sip.last("ACK").body().ends_with("a=inactive\r\n")) << options;
        hang_up(box.rig, *box.h323_leg, *box.phone);
    }
}

TEST(h323_media, a_sip_phone_and_an_h323_phone_connect_also_after_a_pause) {
    for (const uint32_t options : kinds_of_call)
        for (const bool sip_calls : {true, false}) {
            SCOPED_TRACE(lib_string("options %x, %s calls", options, sip_calls ? "SIP" : "H.323"));
            sip_meets_h323 box(options);
            box.connect(sip_calls);
            box.expect_media(6000);

            for (app_call* end : {box.sip_leg, box.h323_leg})
                end->channel.send(channel_event_pause{});
            box.settle(6000);
            if (!sip_calls)
                // The references of some devices are this high.
                box.rig.kernel.unique_id = 0xf0000000;
            for (app_call* end : {box.sip_leg, box.h323_leg}) {
                box.rig.kernel.unique_id += sip_calls ? 1 : -1;
                end->channel.send(channel_event_unpause{});
            }
            box.settle(6002);
            box.expect_media(6002);
            hang_up(box.rig, *box.h323_leg, *box.phone);
        }
}

// Returns all that two phones with the option say in a call, or "" if a running module refuses it.
std::string call_with(const std::string& option, bool while_running) {
    h323_rig rig(while_running ? "" : option);
    const std::unique_ptr<module_entity> media =
        start_module<module_entity>("media", "MEDIA", "0 A_TCP");
    app_line& to = rig.b.add_line({.port = 1720});
    app_line& from = rig.a.add_line({.addr = rig.b.addr, .port = 1720});
    if (while_running)
        for (const char* name : {"A", "B"}) {
            std::string line = lib_string("%s 0 - - - - - - %s", name, option);
            if (!module::find("h323")->update(lib_tokenize(line.data(), 20).words,
                                              *modman::find(name)))
                return {};
        }
    the_kernel().next_guid = 1;
    std::string said;
    rig.net.watch_streams = [&](const memory_datagram& sent) { said += sent.data.str(); };
    const call_media own{channel_rig::own_media(), channels_command::proposal, any_channel};
    app_call& caller = from.new_call(with_channel::yes);
    const channel_event_init settings{
        {.coder = coder::g711a, .frame = 20, .keying = srtp_keying::no_srtp}};
    caller.channel.send(settings);
    caller.send(sig_event_setup{.media = own});
    app_call& callee = to.accept();
    callee.channel.send(settings);
    callee.send(sig_event_conn{.media = {own.channels, channels_command::select, any_channel}});
    hang_up(rig, caller, callee);
    return said;
}

TEST(h323_media, a_changed_option_holds_at_once_or_needs_a_restart) {
    for (const char* option : {"/v2", "/v4", "/ice-disabled", "/dtls-disabled", "/pcap", "/log"})
        EXPECT_EQ(call_with(option, true), call_with(option, false)) << option;
    for (const char* option : {"/fix 0", "/ras-port 1729", "/ras-port-alt 1729",
                               "/sig-port-tcp 1721", "/sig-port-tls 1301", "/ras-rrq-ttl 60"})
        EXPECT_EQ(call_with(option, true), "") << option;
    EXPECT_NE(call_with("/ice-disabled", true), call_with("", true));
}

// A conference answers its caller first, and then asks for an offer to pass on to its device.
TEST(h323_media, a_conference_gets_an_offer_from_any_caller) {
    for (const uint32_t options : kinds_of_call) {
        SCOPED_TRACE(lib_string("options %x", options));
        sip_meets_h323 box(options);
        box.phone_call(box.phone_line.new_call(with_channel::yes))
            .send(sig_event_setup{
                .media = {channel_rig::own_media(), channels_command::proposal, any_channel}});
        app_call& room = box.trunk.accept();
        room.send(sig_event_conn{.media = {packet_from_type(channels_type::remote),
                                           channels_command::select, any_channel}});
        room.send(
            sig_event_channels{{.command = channels_command::request, .channel = any_channel}});
        const call_media offer = room.last<sig_event_channels>().media;
        EXPECT_EQ(offer.command, channels_command::proposal);

        channels device = channels::decode(offer.channels);
        ASSERT_FALSE(device.coders.empty());
        device.set_media_addr(box.sip.peer.addr.addr, 6000, 0);
        room.send(sig_event_channels{{device.encode(), channels_command::select, any_channel}});
        const auto& phone = box.phone->last<sig_event_media_info>();
        EXPECT_EQ(phone.remote_port, 6000);
        EXPECT_EQ(channels::decode(offer.channels).coders[0].port, phone.local_port);
        hang_up(box.rig, room, *box.phone);
    }
}

// A call is placed without an offer if the other leg's SIP phone wants one. A relay then sends a
// proposal without codecs. A leg that is a relay or has described its media needs no offer.
TEST(h323_media, only_a_leg_without_media_gets_an_offer) {
    using enum channels_command;
    const struct {
        call_media media;
        channels_command expected;
    } cases[] = {{{packet_from_type(channels_type::remote), request, -1}, proposal},
                 {{packet_from_type(channels_type::remote), proposal, -1}, proposal},
                 {{packet_from_type(channels_type::relay), request, -1}, select},
                 {app_media(request), select}};
    for (const uint32_t options : {+call_option::h245_tunneling, 0u})
        for (const auto& [media, expected] : cases) {
            sip_meets_h323 box(options);
            app_call& leg = box.phone_call(box.trunk.new_call(with_channel::yes));
            leg.send(sig_event_setup{.media = media});
            box.phone_call(box.phone_line.accept())
                .send(sig_event_conn{.media = {channel_rig::own_media(), select, -1}});
            EXPECT_EQ(leg.last<sig_event_channels>().media.command, expected);
            hang_up(box.rig, leg, *box.phone);
        }
}

// The answer may have another address than the ringing: announcements can come from a server, and
// an unanswered call can be forwarded to another phone.
TEST(h323_media, an_h323_phone_follows_an_answer_from_another_address) {
    for (const uint32_t options : kinds_of_call)
        for (const unsigned ringing : {180, 183}) {
            if (!(options & call_option::faststart))
                continue; // no media are agreed before the answer
            SCOPED_TRACE(lib_string("options %x, %u", options, ringing));
            sip_meets_h323 box(options);
            box.dial();
            box.sip.peer.join(box.sip.last("INVITE"));
            std::ignore = box.sip.sent();
            box.sip.respond("INVITE", ringing, {"", sdp_of_peer()});
            box.settle(6000);
            box.expect_media(6000);
            box.sip.respond("INVITE", 200, {"", sdp_of_peer(2, "", 6100)});
            box.settle(6100);
            box.expect_media(6100);
            hang_up(box.rig, *box.h323_leg, *box.phone);
        }
}

// A SIP trunk sends a re-INVITE with another port when the call at its far end is transferred.
TEST(h323_media, an_h323_phone_follows_the_sip_phone_to_another_port) {
    for (const uint32_t options : kinds_of_call)
        for (const bool sip_calls : {true, false}) {
            SCOPED_TRACE(lib_string("options %x, %s calls", options, sip_calls ? "SIP" : "H.323"));
            sip_meets_h323 box(options);
            box.connect(sip_calls);
            unsigned version = 2;
            const auto offer = [&](unsigned port, const char* coder = "8") {
                const std::string line = lib_string("m=audio %u RTP/AVP %s", port, coder);
                box.sip.request("INVITE", {.body = sdp_at("10.0.0.9", line, version++)});
                box.settle(port);
                const std::string answer = box.sip.messages.back().kind();
                box.sip.request("ACK");
                return answer;
            };
            for (const unsigned port : {6100, 6200}) {
                EXPECT_EQ(offer(port), "200");
                box.expect_media(port);
            }

            // An offerless re-INVITE, with a new port in the ACK.
            box.sip.request("INVITE");
            box.settle(6200);
            EXPECT_EQ(box.sip.messages.back().kind(), "200");
            box.sip.request("ACK", {.body = sdp_of_peer(version++, "", 6300)});
            box.settle(6300);
            box.expect_media(6300);

            // With extended fast connect, phones end calls without a common codec.
            if (options != efc_call) {
                offer(6500, "9");
                run_for(3 * ticks_per_second);
                box.settle(6300);
                EXPECT_LACKS(box.phone->received(), "SIG_REL");
            }
            hang_up(box.rig, *box.h323_leg, *box.phone);
        }
}

// While the H.323 phone holds the call, it answers no offers. If `sip_holds` is set, the SIP phone
// also holds the call, and retrieves it later.
void expect_to_meet_after_a_hold(uint32_t options, bool sip_holds) {
    SCOPED_TRACE(lib_string("options %x, %s", options, sip_holds ? "both hold" : ""));
    sip_meets_h323 box(options);
    box.connect();
    const auto pass_time = [&](unsigned port) {
        for (int second = 0; second < 7; ++second) { // the ACK is delayed for six seconds
            box.settle(port);
            run_for(ticks_per_second);
        }
    };
    box.phone->channel.send(channel_event_media_reject{});
    box.phone->channel.send(channel_event_pause{});
    pass_time(6000);

    for (const char* offer : {"", "m=audio 6100 RTP/AVP 8"}) {
        const std::string sdp = *offer ? sdp_at("10.0.0.9", offer, 5) : "";
        box.sip.request("INVITE", {.body = sdp});
        std::ignore = box.sip.sent();
        EXPECT_EQ(box.sip.messages.back().kind(), "200");
        EXPECT_TRUE(box.sip.messages.back().body().ends_with("a=inactive\r\n"));
        box.sip.request("ACK", {.body = *offer ? "" : sdp_of_peer(4, "a=inactive\r\n")});
    }

    const auto offer = [&](const std::string& direction, unsigned version) {
        const std::string lines = lib_string("m=audio 6100 RTP/AVP 8;a=%s", direction);
        box.sip.request("INVITE", {.body = sdp_at("10.0.0.9", lines, version)});
        box.settle(6100);
        EXPECT_EQ(box.sip.messages.back().kind(), "200");
        box.sip.request("ACK");
    };
    if (sip_holds)
        offer(box.sip_direction = "sendonly", 6);
    box.phone->channel.send(channel_event_unpause_done{.channels = channel_rig::own_media()});
    pass_time(6100);
    if (sip_holds)
        offer("sendrecv", 9);
    box.expect_media(6100);
    hang_up(box.rig, *box.h323_leg, *box.phone);
}

TEST(h323_media, a_sip_phone_changes_its_port_while_an_h323_phone_holds) {
    for (const uint32_t options : kinds_of_call)
        if (options != efc_call) // with extended fast connect, phones hold in another way
            for (const bool sip_holds : {false, true})
                expect_to_meet_after_a_hold(options, sip_holds);
}

TEST(h323_media, a_sip_phone_changes_its_port_while_an_h323_phone_plays_music_to_it) {
    sip_meets_h323 box(+call_option::faststart);
    box.connect();
    box.phone->channel.send(channel_event_media_reject{});
    box.phone->channel.send(channel_event_pause{coder::g711a});
    for (int second = 0; second < 25; ++second) {
        box.settle(6000);
        run_for(ticks_per_second);
    }
    box.sip.request("INVITE", {.body = sdp_at("10.0.0.9", "m=audio 6100 RTP/AVP 8", 5)});
    box.settle(6100);
    EXPECT_EQ(box.sip.messages.back().kind(), "200");
    box.sip.request("ACK");
    hang_up(box.rig, *box.h323_leg, *box.phone);
}

// While the H.323 phone holds the call, an offer of the SIP phone gets an answer without audio.
// After the H.323 phone has retrieved the call, it must still get the SIP phone's last offer.
TEST(h323_media, after_both_held_an_h323_phone_gets_the_new_port_of_a_sip_phone) {
    sip_meets_h323 box(+call_option::faststart);
    box.connect();
    unsigned version = 2;
    const auto offer = [&](unsigned port, const std::string& direction) {
        const std::string lines = lib_string("m=audio %u RTP/AVP 8;a=%s", port, direction);
        box.sip.request("INVITE", {.body = sdp_at("10.0.0.9", lines, version += 10)});
        for (int second = 0; second < 40; ++second) {
            box.settle(port);
            run_for(ticks_per_second);
        }
        box.sip.request("ACK");
    };
    offer(6000, box.sip_direction = "inactive");
    box.phone->channel.send(channel_event_media_reject{});
    box.phone->channel.send(channel_event_pause{});
    offer(6100, "sendrecv");
    EXPECT_HAS(box.sip.last("200").body(), "m=audio 9 RTP/AVP 8");
    offer(6100, "inactive");
    box.phone->channel.send(channel_event_unpause_done{.channels = channel_rig::own_media()});
    box.settle(6100);
    offer(6100, box.sip_direction = "sendrecv");
    box.expect_media(6100);
    hang_up(box.rig, *box.h323_leg, *box.phone);
}

// Both phones hold the call, so the SIP phone's offer is answered immediately.
TEST(h323_media, an_h323_phone_retrieves_to_the_new_port_of_the_sip_phone) {
    sip_meets_h323 box(0);
    box.connect();
    const auto offer = [&](unsigned port, const std::string& direction, unsigned version) {
        const std::string lines = lib_string("m=audio %u RTP/AVP 8;a=%s", port, direction);
        box.sip.request("INVITE", {.body = sdp_at("10.0.0.9", lines, version)});
        box.settle(port);
    };
    offer(6000, "sendonly", 2);
    box.sip.request("ACK");
    box.phone->channel.send(channel_event_media_reject{});
    box.phone->channel.send(channel_event_pause{});
    offer(6100, "sendonly", 3);
    EXPECT_EQ(box.sip.messages.back().kind(), "200");
    box.phone->channel.send(channel_event_unpause_done{.channels = channel_rig::own_media()});
    box.settle(6100);
    box.sip.request("ACK");
    offer(6100, "sendrecv", 4);
    box.sip.request("ACK");
    box.expect_media(6100);
    hang_up(box.rig, *box.h323_leg, *box.phone);
}

// Without H.245, the H.323 phone can't be notified of the SIP phone's new port.
TEST(h323_media, a_phone_without_h245_keeps_its_media) {
    sip_meets_h323 box(call_option::faststart | call_option::h245_after_conn);
    box.connect();
    box.sip.request("INVITE", {.body = sdp_of_peer(2, "", 6100)});
    box.settle(6100);
    EXPECT_EQ(box.sip.messages.back().kind(), "200");
    box.sip.request("ACK");
    box.expect_media(6000);
    hang_up(box.rig, *box.h323_leg, *box.phone);
}

} // namespace
