// Tests two H.323 channels connected to each other, and one channel with messages like those of
// other vendors.
#include "test/unit/hex.h"
#include "test/unit/protocol/h323/channel/channel_rig.h"

using namespace tarv_os;

namespace {

constexpr h323_media_settings with_efc{.tunneling = true, .fast_start = true},
    fast_and_tunneled{.tunneling = true, .fast_start = true, .no_efc = true},
    fast_and_tcp{.fast_start = true}, slow_and_tunneled{.tunneling = true}, slow_and_tcp{};

void expect_media(const leg& a, const leg& b, uint8_t type) {
    EXPECT_EQ(a.sends_to(), b.receives_at());
    EXPECT_EQ(b.sends_to(), a.receives_at());
    EXPECT_EQ(a.rtp()->remote.media_type, type);
    EXPECT_EQ(b.rtp()->remote.media_type, type);
    EXPECT_EQ(a.alarms + b.alarms, "");
}

template <class Message>
std::vector<Message> sent_by(const leg& end) {
    std::vector<Message> found;
    for (const h245_message& message : end.tunneled)
        if (const auto* wanted = std::get_if<Message>(&message))
            found.push_back(*wanted);
    return found;
}

const struct way {
    h323_media_settings settings;
    const char* protocol;
} ways[] = {{with_efc, "H323EFC"},
            {fast_and_tunneled, "H323FC"},
            {fast_and_tcp, "H323FC"},
            {slow_and_tunneled, "H323/H245T"},
            {slow_and_tcp, "H323/H245"}};

TEST(h323_channel, connects_media_in_every_mode_and_sends_digits) {
    for (const way& how : ways) {
        SCOPED_TRACE(how.protocol);
        channel_rig rig;
        leg &a = rig.add(), &b = rig.add();
        a.settings = b.settings = how.settings;
        rig.connect(a, b);
        expect_media(a, b, media_type::g711a);
        EXPECT_STREQ(a.heard.last<sig_event_media_info>().protocol, how.protocol);
        EXPECT_EQ(b.heard.last<channel_event_init>().config.frame, 20);

        b.heard.forget();
        a.tell(ph_event_dtmf{.digit = '7'});
        serial_queue_run();
        EXPECT_EQ(a.rtp()->digits, how.settings.fast_start ? "7" : "");
        EXPECT_EQ(b.heard.received(), how.settings.fast_start ? "" : "PH-DTMF-START PH-DTMF");

        b.tell(channel_event_pause{});
        serial_queue_run();
        EXPECT_EQ(a.sends_to().port, 0); // a held phone sends nothing
    }
}

TEST(h323_channel, connects_media_with_the_modes_common_to_both_sides) {
    const struct {
        h323_media_settings caller, called;
        const char* protocol;
    } cases[] = {{slow_and_tcp, slow_and_tunneled, "H323/H245"},
                 {slow_and_tunneled, slow_and_tcp, "H323/H245"},
                 {with_efc, slow_and_tunneled, "H323EFC"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        channel_rig rig;
        leg &a = rig.add(), &b = rig.add();
        a.settings = c.caller;
        b.settings = c.called;
        rig.connect(a, b);
        expect_media(a, b, media_type::g711a);
        EXPECT_STREQ(a.heard.last<sig_event_media_info>().protocol, c.protocol);
    }
}

// The PCM switch of a device connects two of its channels without RTP.
TEST(h323_channel, selects_the_pcm_switch_only_within_one_device) {
    const auto media = [](uint32_t id, uint8_t device) {
        channels made = channels::decode(
            channel_rig::own_media(std::array<uint16_t, 2>{coder::switch_pcm, coder::g711a}));
        made.id = id;
        made.device = {device};
        return made.encode();
    };
    const auto switched_to = [](const leg& end) { // 0: the media use RTP
        const coder_config& config = end.heard.last<channel_event_init>().config;
        return config.coder == coder::switch_pcm ? config.peer_id : 0;
    };
    for (const way& how : ways)
        for (const bool one_device : {true, false}) {
            SCOPED_TRACE(lib_string("%s %u", how.protocol, one_device));
            channel_rig rig;
            leg &a = rig.add(), &b = rig.add();
            a.settings = b.settings = how.settings;
            rig.connect(a, b, media(7, 1), media(9, one_device ? 1 : 2));
            EXPECT_EQ(switched_to(a), one_device ? 9 : 0);
            EXPECT_EQ(switched_to(b), one_device ? 7 : 0);
        }
}

TEST(h323_channel, encrypts_media_as_both_sides_allow) {
    using namespace srtp_keying;
    const des_block h235{1, 2, 3};
    const struct {
        uint8_t caller, called;
        std::optional<des_block> key;
        const char* security;
        h323_media_settings settings = with_efc;
    } rows[] = {{sdes_dtls, sdes_dtls, {}, "SDES"},
                {dtls_sdes, dtls_sdes, {}, "DTLS"},
                {sdes, dtls_sdes, {}, "SDES"},
                {dtls, sdes_dtls, {}, "DTLS"},
                {sdes, dtls, {}, ""},
                {no_srtp, sdes_dtls, {}, ""},
                {sdes, sdes, h235, "SDES"},
                {sdes, sdes, h235, "SDES", slow_and_tunneled}};
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        channel_rig rig;
        const auto add = [&](uint8_t keying) -> leg& {
            return rig.add({.coder = coder::g711a, .frame = 20, .srtp = 0x22, .keying = keying},
                           row.key);
        };
        leg &a = add(row.caller), &b = add(row.called);
        a.settings = b.settings = row.settings;
        rig.connect(a, b);
        for (const bool resumed : {false, true}) {
            if (resumed) { // encryption must survive a pause
                a.tell(channel_event_pause{});
                serial_queue_run();
                a.tell(channel_event_unpause_done{.channels = rig.own_media()});
                serial_queue_run();
            }
            expect_media(a, b, media_type::g711a);
            const media_config &at_a = a.rtp()->remote, &at_b = b.rtp()->remote;
            EXPECT_STREQ(a.heard.last<sig_event_media_info>().security, row.security);
            EXPECT_STREQ(b.heard.last<sig_event_media_info>().security, row.security);
            EXPECT_EQ(at_a.own_key.suite != 0, row.security == std::string("SDES"));
            EXPECT_EQ(at_a.own_key, at_b.peer_key);
            EXPECT_EQ(at_b.own_key, at_a.peer_key);
            EXPECT_EQ(at_a.peer_ice && !at_a.peer_ice->fingerprint.empty(),
                      row.security == std::string("DTLS"));
        }
    }
}

// The PBX has no media settings of its own for a call that it passes on.
TEST(h323_channel, the_keys_of_a_sip_phone_reach_the_h323_phone) {
    channel_rig rig;
    leg &pbx = rig.add({}), &phone = rig.add({.coder = coder::g711a,
                                              .frame = 20,
                                              .srtp = srtp_suite::aes128_80,
                                              .keying = srtp_keying::sdes});
    const auto offer = [](uint8_t key) {
        channels made = channels::decode(
            descriptor_of(channels_type::remote, {coder::g711a}, {ip_addr::v4(10, 0, 0, 9), 6000}));
        made.key.suite = srtp_suite::aes128_80;
        made.key.material.fill(key);
        return made.encode();
    };
    rig.connect(pbx, phone, offer(1));
    EXPECT_EQ(phone.rtp()->remote.peer_key.material[0], 1);
    pbx.order(leg::channels_facility, {offer(2), channels_command::proposal});
    serial_queue_run();
    EXPECT_EQ(phone.rtp()->remote.peer_key.material[0], 2);
}

TEST(h323_channel, of_audio_offered_with_and_without_srtp_it_passes_on_the_plain_one) {
    channel_rig rig;
    leg &pbx = rig.add({}), &phone = rig.add();
    channels offer{.type = channels_type::remote};
    offer.key.suite = srtp_suite::aes128_80;
    for (const uint16_t flags : {coder_entry::srtp, uint16_t{0}, coder_entry::srtp})
        offer.add_coder({.coder = coder::g711a,
                         .xmit = 20,
                         .recv = 20,
                         .addr = ip_addr::v4(10, 0, 0, 9),
                         .port = static_cast<uint16_t>(flags ? 6000 : 6002),
                         .flags = flags,
                         .pt = 8});
    rig.connect(pbx, phone, offer.encode());
    EXPECT_EQ(phone.sends_to().port, 6002);
    EXPECT_FALSE(phone.rtp()->remote.peer_key.suite);
}

TEST(h323_channel, raises_an_alarm_if_the_settings_are_incompatible) {
    const uint16_t alaw[] = {coder::g711a}, g729[] = {coder::g729};
    for (const h323_media_settings& settings : {with_efc, slow_and_tunneled}) {
        channel_rig rig;
        leg &a = rig.add(), &b = rig.add();
        a.settings = b.settings = settings;
        rig.connect(a, b, rig.own_media(alaw), rig.own_media(g729));
        EXPECT_EQ(b.alarms, "Media incompatible");
        EXPECT_TRUE(sent_by<h245_open_channel>(b).empty());
    }
    channel_rig rig;
    leg& a = rig.add({.coder = coder::g711a, .srtp = srtp_suite::aes128_32}, des_block{});
    leg& b = rig.add({.coder = coder::g711a, .srtp = srtp_suite::aes128_80}, des_block{});
    rig.connect(a, b);
    EXPECT_EQ(b.alarms, "SRTP Key Mismatch");
}

TEST(h323_channel, keeps_its_media_if_proposals_have_no_elements_or_unknown_codecs) {
    const uint16_t alaw[] = {coder::g711a}, g729[] = {coder::g729};
    channel_rig rig;
    leg &a = rig.add(), &b = rig.add();
    rig.connect(a, b, rig.own_media(), rig.own_media(alaw));
    b.channel->message_received({.efc_command = efc::proposal, .efc_features = efc::feature});
    a.order(leg::channels_facility, {rig.own_media(g729), channels_command::proposal});
    serial_queue_run();
    expect_media(a, b, media_type::g711a);
    b.tell(channel_event_pause{});
    serial_queue_run();
    b.tell(channel_event_unpause_done{.channels = rig.own_media(alaw)});
    serial_queue_run();
    expect_media(a, b, media_type::g711a);
}

TEST(h323_channel, fast_start_follows_the_caller_and_h245_the_master) {
    for (const auto& [settings, type] :
         {std::pair{with_efc, media_type::g729}, std::pair{slow_and_tunneled, media_type::g711u}}) {
        channel_rig rig;
        leg& a = rig.add({.coder = coder::g729a, .frame = 100});
        leg& b = rig.add({.coder = coder::g711u, .frame = 30});
        a.settings = b.settings = settings;
        a.settings.terminal_type = 50;
        rig.connect(a, b);
        expect_media(a, b, type);
        EXPECT_EQ(b.heard.last<channel_event_init>().config.frame, settings.fast_start ? 80 : 30);
    }
}

TEST(h323_channel, keeps_its_packet_time_if_the_elements_name_none) {
    const uint16_t g726[] = {coder::g726_32};
    channel_rig rig;
    leg& a = rig.add({.coder = coder::g726_32, .frame = 30});
    leg& b = rig.add({.coder = coder::g726_32, .frame = 30});
    rig.connect(a, b, rig.own_media(g726), rig.own_media(g726));
    EXPECT_EQ(a.heard.last<channel_event_init>().config.frame, 30);
    EXPECT_EQ(b.heard.last<channel_event_init>().config.frame, 30);
}

TEST(h323_channel, switches_from_audio_to_fax_and_back) {
    for (const way& how : ways) {
        SCOPED_TRACE(how.protocol);
        channel_rig rig;
        leg &a = rig.add(), &b = rig.add();
        a.settings = b.settings = how.settings;
        rig.connect(a, b);
        b.tell(channel_event_init{{.coder = coder::t38udp}});
        serial_queue_run();
        EXPECT_EQ(a.heard.last<channel_event_init>().config.coder, coder::t38udp);
        EXPECT_EQ(a.rtp()->remote.media_type, media_type::t38udp);
        EXPECT_EQ(a.sends_to().port, b.rtp()->own.t38_port);
        EXPECT_EQ(b.sends_to().port, a.rtp()->own.t38_port);

        b.tell(channel_event_init{{.coder = coder::g711a}});
        serial_queue_run();
        expect_media(a, b, media_type::g711a);
    }
}

// A fax machine at one gateway proposes T.38, which the SIP provider at the other gateway refuses.
TEST(h323_channel, the_call_goes_on_if_a_switch_to_fax_is_refused) {
    const auto media = [](uint16_t coder) {
        return descriptor_of(channels_type::remote, {coder}, {ip_addr::v4(10, 0, 0, 9), 6000});
    };
    channel_rig rig;
    leg &machine = rig.add({}), &provider = rig.add({});
    rig.connect(machine, provider, media(coder::g711a), media(coder::g711a));
    for (int proposals = 0; proposals < 2; ++proposals) {
        machine.order(leg::channels_facility, {media(coder::t38udp), channels_command::proposal});
        serial_queue_run();
    }
    provider.order(leg::channels_facility, {media(coder::g711a), channels_command::select});
    serial_queue_run();
    EXPECT_EQ(machine.alarms + provider.alarms, "");
    EXPECT_EQ(machine.heard.last<sig_event_channels>().media.refusal, media_refusal::refused);
}

// The audio would go to the port of the fax.
TEST(h323_channel, an_offer_that_is_requested_during_a_fax_has_no_audio) {
    const uint16_t own[] = {coder::g711a, coder::g711u, coder::t38udp};
    const auto media = [](std::initializer_list<uint16_t> coders) {
        return descriptor_of(channels_type::remote, coders, {ip_addr::v4(10, 0, 0, 9), 6000});
    };
    channel_rig rig;
    leg &machine = rig.add(), &line = rig.add();
    machine.settings = line.settings = {.tunneling = true};
    rig.connect(machine, line, rig.own_media(own), media({coder::g711a, coder::t38udp}));
    line.order(leg::channels_facility, {media({coder::t38udp}), channels_command::proposal});
    run_for(ticks_per_second);
    line.order(leg::channels_facility, {.command = channels_command::request});
    serial_queue_run();
    const call_media& offer = line.heard.last<sig_event_channels>().media;
    EXPECT_EQ(offer.command, channels_command::proposal);
    const channels offered = channels::decode(offer.channels);
    ASSERT_EQ(offered.coders.size(), 1u);
    EXPECT_EQ(offered.coders.front().coder, coder::t38udp);
}

// A transferred party is retrieved at once, but gets new media only when somebody answers.
TEST(h323_channel, only_media_that_began_during_a_hold_may_fail_after_it) {
    channel_rig rig;
    leg &phone = rig.add(), &pbx = rig.add();
    rig.connect(phone, pbx);
    for (const bool held : {true, false}) {
        h323_peer_media& peer = *static_cast<channel_owner&>(phone).peer_media();
        peer.holds = held;
        phone.tell(channel_event_init{{.coder = held ? coder::t38udp : coder::g711a}});
        serial_queue_run();
        peer.holds = false;
        phone.tell(channel_event_media_config_failed{});
        serial_queue_run();
        EXPECT_EQ(phone.alarms, held ? "" : "config failed");
    }
}

// Proposals cross if both sides send one at the same time. A SIP phone on the relay's other leg may
// then take the H.323 phone's proposal for the answer to its own proposal.
TEST(h323_channel, where_proposals_cross_the_answer_keeps_the_ice_credentials) {
    channel_rig rig;
    leg &phone = rig.add(), &relay = rig.add();
    const auto media_of_sip_phone = [](uint16_t port) {
        return descriptor_of(channels_type::remote, {coder::g711a},
                             {ip_addr::v4(198, 51, 100, 1), port});
    };
    rig.connect(phone, relay, rig.own_media(), media_of_sip_phone(4000));
    const int before = phone.rtp()->credentials_drawn;
    phone.tell(channel_event_init{{.coder = coder::t38udp}});
    relay.order(leg::channels_facility, {media_of_sip_phone(4002), channels_command::proposal});
    serial_queue_run();
    EXPECT_EQ(phone.sends_to().port, 4002);
    EXPECT_EQ(phone.rtp()->credentials_drawn, before + 1);
}

TEST(h323_channel, where_proposals_cross_both_sides_select_the_same_codec) {
    const uint16_t one[] = {coder::g722, coder::g711u, coder::g711a},
                   other[] = {coder::g729a, coder::g711a, coder::g711u};
    channel_rig rig;
    leg &a = rig.add({.coder = coder::g722, .frame = 20}),
        &b = rig.add({.coder = coder::g729a, .frame = 20});
    rig.connect(a, b, rig.own_media(one), rig.own_media(other));
    a.order(leg::channels_facility, {rig.own_media(one), channels_command::proposal});
    b.order(leg::channels_facility, {rig.own_media(other), channels_command::proposal});
    serial_queue_run();
    expect_media(a, b, media_type::g711a);
}

// A SIP phone on the other leg answers an earlier offer first. Then it answers the proposal of the
// H.323 phone, which no longer has the earlier codec.
TEST(h323_channel, ignores_an_outdated_answer_of_the_other_leg) {
    const uint16_t both[] = {coder::g722, coder::g711a}, alaw[] = {coder::g711a};
    const auto answer = [](uint16_t codec) {
        return call_media{
            descriptor_of(channels_type::remote, {codec}, {ip_addr::v4(198, 51, 100, 1), 4000}),
            channels_command::select};
    };
    channel_rig rig;
    leg &phone = rig.add(), &line = rig.add();
    rig.connect(phone, line, rig.own_media(both), answer(coder::g722).channels);
    line.logic = [&](event& e) {
        const auto* asked = e.as<sig_event_channels>();
        if (asked && asked->media.command == channels_command::proposal)
            for (const uint16_t codec : both)
                line.order(leg::channels_facility, answer(codec));
    };
    phone.tell(channel_event_pause{});
    serial_queue_run();
    phone.tell(channel_event_unpause_done{.channels = rig.own_media(alaw)});
    serial_queue_run();
    EXPECT_EQ(phone.alarms + line.alarms, "");
    EXPECT_EQ(phone.sends_to().port, 4000);
}

// The relay answers the phone's proposal although the phone hasn't answered the relay's proposal.
TEST(h323_channel, where_proposals_cross_a_relay_answers_with_its_own_port) {
    channel_rig rig;
    leg &phone = rig.add(), &relay = rig.add();
    const uint16_t usual[] = {coder::g711a, coder::t38udp};
    const packet relayed = descriptor_of(channels_type::relay, {usual[0], usual[1]});
    rig.connect(phone, relay, rig.own_media(), relayed);
    relay.logic = [&](event& e) {
        const auto* proposal = e.as<sig_event_channels>();
        if (proposal && proposal->media.command == channels_command::proposal)
            relay.order(leg::channels_facility, {relayed, channels_command::select});
    };
    relay.peer = nullptr; // the relay's proposal doesn't reach the phone yet
    relay.order(leg::channels_facility, {relayed, channels_command::proposal});
    serial_queue_run();
    relay.peer = &phone;
    phone.tell(channel_event_init{{.coder = coder::t38udp}});
    serial_queue_run();
    EXPECT_EQ(phone.sends_to().ip, relay.host().addr());
    EXPECT_EQ(phone.sends_to().port, relay.rtp()->own.t38_port);
}

TEST(h323_channel, an_answer_selects_video_and_collaboration_beside_the_audio) {
    channel_rig rig;
    leg &a = rig.add(), &b = rig.add();
    const auto media_at = [](uint16_t port, std::vector<uint16_t> coders) {
        channels made = channels::decode(
            descriptor_of(channels_type::remote, coders, {ip_addr::v4(198, 51, 100, 1)}));
        for (coder_entry& entry : made.coders)
            entry.port = std::exchange(port, port + 2);
        return made.encode();
    };
    const auto selected = [](const call_media& media) {
        std::vector<std::pair<uint16_t, uint16_t>> streams;
        for (const coder_entry& entry : channels::decode(media.channels).coders)
            streams.emplace_back(entry.coder, entry.port);
        return streams;
    };
    rig.connect(a, b, media_at(4000, {coder::h264, coder::g729, coder::g711a, coder::jrfb}),
                media_at(5000, {coder::jrfb, coder::g711a, coder::h264}));
    EXPECT_EQ(
        selected(a.heard.last<leg::heard_event>().media),
        (decltype(selected({})){{coder::g711a, 5002}, {coder::h264, 5004}, {coder::jrfb, 5000}}));
    EXPECT_EQ(b.heard.last<sig_event_media_info>().remote_port, 4004);
}

TEST(h323_channel, reports_the_loss_and_the_average_and_highest_jitter) {
    channel_rig rig;
    leg &a = rig.add(), &b = rig.add();
    rig.connect(a, b);
    for (const std::array<uint32_t, 3> counters : {std::array{1u, 30u, 8u}, {4u, 10u, 0xffffffffu}})
        a.tell(channel_event_media_statistics{.counters = counters});
    serial_queue_run();
    const auto& told = a.heard.last<sig_event_media_info>();
    EXPECT_EQ((std::array{told.recv.packet_loss, told.recv.jitter, told.recv.max_jitter,
                          told.recv.round_trip, told.xmit.packet_loss}),
              (std::array{4u, 20u, 30u, 8u, 0u}));
}

TEST(h323_channel, measures_the_round_trip_delay_every_six_seconds) {
    channel_rig rig;
    leg &a = rig.add(), &b = rig.add();
    a.settings = b.settings = slow_and_tunneled;
    a.settings.round_trip_delay = true;
    rig.connect(a, b);
    run_for(18 * ticks_per_second - 1);
    EXPECT_EQ(sent_by<h245_delay_response>(b).size(), 2);
    EXPECT_TRUE(sent_by<h245_delay_request>(b).empty());
}

// ---- Against the test's own messages

TEST(h323_channel, accepts_one_connection_and_closes_it_at_a_frame_without_a_body) {
    for (const bool reads : {true, false}) { // false: the peer never reads the answers
        channel_rig rig;
        leg &end = rig.add(), &other = rig.add();
        end.settings = slow_and_tcp;
        end.order(leg::connect, {rig.own_media(), channels_command::select});
        serial_queue_run();
        const h323_media_message announced = end.channel->local_channels({});

        memory_peer peer(other.host()), second(other.host());
        ASSERT_TRUE(peer.connect({announced.h245_addr, announced.h245_port}));
        EXPECT_FALSE(second.connect({announced.h245_addr, announced.h245_port}));
        EXPECT_FALSE(peer.read().empty()); // the capabilities of `end`
        const std::string delay_request = bytes("03 00 00 07 09 00 05");
        peer.write(delay_request);
        EXPECT_EQ(peer.read(), bytes("03 00 00 07 28 00 05"));
        rig.net().is_jammed = !reads;
        for (int i = 0; i < 1100 && !reads; ++i)
            peer.write(delay_request);
        if (reads)
            peer.write(bytes("03 00 00 04"));
        EXPECT_FALSE(peer.connected());
        peer.close();
    }
}

// If the channel accepted the connection of a port scan, its peer could no longer connect.
TEST(h323_channel, accepts_no_connection_before_it_has_sent_its_port) {
    channel_rig rig;
    leg &end = rig.add(), &phone = rig.add();
    end.settings = phone.settings = slow_and_tcp;
    rig.wire(end, phone);
    end.order(leg::setup, {rig.own_media(), channels_command::proposal});
    serial_queue_run();
    memory_peer unknown_host(rig.add().host());
    for (uint16_t port = 32768; port < 32800 && !unknown_host.connected(); ++port)
        unknown_host.connect({end.host().addr(), port});
    phone.order(leg::connect, {rig.own_media(), channels_command::select});
    serial_queue_run();
    EXPECT_FALSE(unknown_host.connected());
    EXPECT_EQ(end.sends_to(), phone.receives_at());
}

// Phones announce only in their answer that they tunnel H.245. By then a port scan may have found
// our port, or our side may have started to connect to the phone's port.
TEST(h323_channel, closes_its_connection_when_the_peer_tunnels) {
    enum class found : uint8_t { no, by_who_stays, by_who_leaves, by_who_talks };
    for (const found port_is :
         {found::no, found::by_who_stays, found::by_who_leaves, found::by_who_talks}) {
        SCOPED_TRACE(static_cast<int>(port_is));
        channel_rig rig;
        leg &end = rig.add(), &phone = rig.add();
        end.settings = phone.settings = slow_and_tunneled;
        rig.wire(end, phone);
        end.order(leg::setup, {rig.own_media(), channels_command::proposal});
        serial_queue_run();
        memory_peer unknown_host(rig.add().host()), listener(phone.host());
        if (port_is != found::no) {
            end.channel->local_channels({}); // our side sends its port in an INFORMATION message
            for (uint16_t port = 32768; !unknown_host.connected(); ++port)
                unknown_host.connect({end.host().addr(), port});
            if (port_is == found::by_who_leaves)
                unknown_host.close();
            if (port_is == found::by_who_talks)
                unknown_host.write("GET / HTTP/1.0");
        } else {
            listener.listen(5000);
            end.send(end, leg::wire_event{leg::alerting,
                                          {.fast_connect_refused = true,
                                           .h245_addr = phone.host().addr(),
                                           .h245_port = 5000}});
        }
        phone.order(leg::connect, {rig.own_media(), channels_command::select});
        serial_queue_run();
        EXPECT_FALSE(unknown_host.connected() || listener.connected());
        EXPECT_EQ(end.sends_to(), phone.receives_at());
    }
}

// Two queues have a limit: messages from the peer that arrive before the H.245 session is up, and
// messages from the other leg to a peer whose session never comes up.
TEST(h323_channel, limits_the_messages_that_wait_for_a_session) {
    constexpr int sent = 10000;
    channel_rig rig;
    leg &end = rig.add(), &phone = rig.add();
    end.settings = phone.settings = slow_and_tunneled;
    rig.wire(end, phone);
    end.order(leg::setup, {packet_from_type(channels_type::h323), channels_command::proposal});
    serial_queue_run();
    const packet request = h245_encode(h245_delay_request{});
    for (int i = 0; i < sent; ++i) {
        end.tell(channel_event_msg{request});
        phone.receive_h245(request);
    }
    phone.order(leg::connect, {rig.own_media(), channels_command::select});
    serial_queue_run();
    EXPECT_LT(sent_by<h245_delay_request>(end).size(), 1000);
    EXPECT_LT(sent_by<h245_delay_response>(phone).size(), 2000);
    EXPECT_GT(sent_by<h245_delay_response>(phone).size(), 100);
}

// The other leg's peer may answer before this leg's call has been admitted.
TEST(h323_channel, passes_on_messages_that_arrive_before_the_first_media) {
    channel_rig rig;
    leg &phone = rig.add(), &end = rig.add();
    end.settings = phone.settings = slow_and_tunneled;
    rig.wire(phone, end);
    phone.order(leg::setup, {rig.own_media(), channels_command::proposal});
    serial_queue_run();
    end.tell(channel_event_msg{h245_encode(h245_delay_request{})});
    serial_queue_run();
    end.order(leg::connect, {packet_from_type(channels_type::h323), channels_command::select});
    serial_queue_run();
    EXPECT_EQ(sent_by<h245_delay_request>(end).size(), 1);
}

// The channels of fast start close when the phone has sent its capabilities.
TEST(h323_channel, a_hold_before_h245_waits_for_the_phones_capabilities) {
    channel_rig rig;
    leg& end = rig.add();
    end.settings = fast_and_tunneled;
    end.order(leg::setup, {rig.own_media(), channels_command::proposal});
    serial_queue_run();
    const channels phone = channels::decode(
        descriptor_of(channels_type::local, {coder::g711a}, {ip_addr::v4(192, 0, 2, 9), 4000}));
    end.send(end, leg::wire_event{leg::alerting, {.fast_start = make_proposal(phone, {}, {})}});
    serial_queue_run();
    end.tell(channel_event_pause{});
    end.receive_h245(h245_encode(h245_delay_request{}));
    EXPECT_TRUE(sent_by<h245_capability_set>(end).empty());
    end.receive_h245(h245_encode(h245_capability_set{
        1, {{0, h245_capability::kind::media, h245_media{coder::g711a, 20}}}, {{0}}}));
    ASSERT_EQ(sent_by<h245_capability_set>(end).size(), 1);
    EXPECT_TRUE(sent_by<h245_capability_set>(end)[0].table.empty());
    EXPECT_EQ(sent_by<h245_close_channel>(end).size(), 1);
    end.receive_h245(h245_encode(h245_end_command{}));
}

// A peer ignores a capability set with the same number as the previous one.
TEST(h323_channel, renumbers_the_capability_sets_of_the_other_legs_peers) {
    channel_rig rig;
    leg &end = rig.add(), &phone = rig.add();
    end.settings = phone.settings = slow_and_tunneled;
    rig.wire(end, phone);
    rig.answers_with(phone, rig.own_media());
    end.order(leg::setup, {packet_from_type(channels_type::h323), channels_command::proposal});
    serial_queue_run();
    std::vector<int> numbers;
    for (const uint8_t number : {7, 7, 7, 9}) {
        const h245_message set = h245_capability_set{number, {}, {}};
        packet encoded = h245_encode(set);
        h245_tag::of(set).put_on(encoded);
        end.tell(channel_event_msg{encoded});
        serial_queue_run();
        numbers.push_back(sent_by<h245_capability_set>(end).back().sequence);
    }
    EXPECT_EQ(numbers, (std::vector{7, 8, 7, 9}));
}

class h245_session : public testing::Test {
protected:
    // The channel has placed a call, was refused fast start, and has sent its capabilities and
    // determination.
    h245_session() {
        end.settings = slow_and_tunneled;
        end.order(leg::setup, {descriptor_of(channels_type::remote, {coder::g711a, coder::g729},
                                             {ip_addr::v4(192, 0, 2, 9), 4000})});
        serial_queue_run();
        peer_sends(h245_delay_request{});
        number = sent_by<h245_determination>(end).at(0).number;
    }
    std::vector<h245_message> peer_sends(const h245_message& message) {
        const size_t before = end.tunneled.size();
        end.receive_h245(h245_encode(message));
        return {end.tunneled.begin() + before, end.tunneled.end()};
    }
    template <class Message>
    Message answer_to(const h245_message& message) {
        const auto answers = peer_sends(message);
        EXPECT_TRUE(!answers.empty() && std::holds_alternative<Message>(answers[0]));
        return std::get<Message>(answers.at(0));
    }
    enum role : uint8_t { master, slave };
    void open_as(role ours) {
        using kind = h245_capability::kind;
        peer_sends(h245_capability_set{
            0,
            {{0, kind::media, {coder::g711a, 30}}, {1, kind::media, {coder::g729, 20}}},
            {{0, 1}}});
        peer_sends(h245_determination_ack{ours == master});
        ASSERT_EQ(sent_by<h245_open_channel>(end).size(), 1);
    }
    static h245_open_channel opens(h245_data_type data, std::optional<transport_address> at = {}) {
        return {.number = 4, .data = std::move(data), .rtp = {{.media = at}}};
    }

    channel_rig rig;
    leg& end = rig.add();
    uint32_t number = 0;

    void TearDown() override { peer_sends(h245_end_command{}); }
};

TEST_F(h245_session, determines_master_and_slave) {
    const auto peer_is_master = [&](uint8_t type, uint32_t difference) {
        return answer_to<h245_determination_ack>(
                   h245_determination{type, (number + difference) & 0xffffff})
            .receiver_is_master;
    };
    EXPECT_FALSE(peer_is_master(50, 0));
    EXPECT_TRUE(peer_is_master(70, 1));
    EXPECT_FALSE(peer_is_master(60, 0x7fffff));
    EXPECT_TRUE(peer_is_master(60, 0x800000));
    EXPECT_NE(answer_to<h245_determination>(h245_determination{60, number}).number, number);
}

TEST_F(h245_session, the_master_rejects_other_codecs_and_both_sides_unknown_ones) {
    open_as(master);
    EXPECT_EQ(answer_to<h245_open_reject>(opens(h245_media{coder::g729, 20})).cause,
              h245_open_reject::master_slave_conflict);
    EXPECT_EQ(answer_to<h245_open_reject>(opens(h245_media{coder::t38tcp})).cause,
              h245_open_reject::data_type_not_supported);
    EXPECT_EQ(answer_to<h245_open_ack>(opens(h245_media{coder::g711a, 20})).media->port, 4000);

    peer_sends(h245_open_ack{0, 1, {{ip_addr::v4(192, 0, 2, 7), 5000}}});
    const coder_entry selected =
        channels::decode(end.heard.last<sig_event_channels>().media.channels).coders.at(0);
    EXPECT_EQ(std::tuple(selected.coder, selected.xmit, selected.port),
              std::tuple(coder::g711a, 20, 5000));
}

TEST_F(h245_session, the_slave_reopens_a_rejected_channel_with_the_masters_codec) {
    open_as(slave);
    answer_to<h245_open_ack>(opens(h245_media{coder::g729, 20}));
    EXPECT_EQ(answer_to<h245_open_channel>(h245_open_reject{0}).media()->coder, coder::g729);
}

TEST_F(h245_session, the_slave_also_reopens_it_if_the_masters_channel_comes_after_the_reject) {
    open_as(slave);
    EXPECT_TRUE(peer_sends(h245_open_reject{0}).empty());
    answer_to<h245_open_ack>(opens(h245_media{coder::g729, 20}));
    EXPECT_EQ(sent_by<h245_open_channel>(end).at(1).media()->coder, coder::g729);
}

TEST_F(h245_session, the_slave_closes_an_accepted_channel_and_reopens_it) {
    open_as(slave);
    answer_to<h245_open_ack>(opens(h245_media{coder::g729, 20}));
    answer_to<h245_close_channel>(h245_open_ack{0});
    EXPECT_EQ(answer_to<h245_open_channel>(h245_close_ack{0}).media()->coder, coder::g729);
}

TEST_F(h245_session, sends_to_the_multicast_group_named_by_the_peer) {
    const transport_address group{ip_addr::v4(233, 252, 0, 1), 5004};
    peer_sends(opens(h245_media{coder::g711a, 20}, group));
    open_as(slave);
    EXPECT_EQ(sent_by<h245_open_channel>(end).at(0).rtp->media, group);
}

TEST_F(h245_session, a_pause_with_music_opens_a_channel_after_all_others_have_closed) {
    open_as(master);
    peer_sends(h245_open_ack{0});
    peer_sends(opens(h245_media{coder::g711a, 20}));
    end.tunneled.clear();
    end.tell(channel_event_pause{coder::g729});
    serial_queue_run();
    EXPECT_TRUE(sent_by<h245_capability_set>(end).at(0).table.empty());
    EXPECT_EQ(sent_by<h245_close_channel>(end).size(), 1);
    EXPECT_TRUE(peer_sends(h245_close_ack{0}).empty());
    peer_sends(h245_close_channel{4});
    EXPECT_EQ(*sent_by<h245_open_channel>(end).at(0).media(), (h245_media{coder::g729, 100}));

    end.tell(channel_event_unpause{});
    serial_queue_run();
    end.tell(channel_event_unpause_start{end.heard.last<channel_event_unpause_ack>().ref});
    serial_queue_run();
    EXPECT_EQ(sent_by<h245_close_channel>(end).size(), 2); // the music ends
}

TEST_F(h245_session, a_short_pause_ends_before_its_music_begins) {
    open_as(master);
    peer_sends(h245_open_ack{0});
    end.tell(channel_event_pause{coder::g729});
    end.tell(channel_event_unpause{});
    serial_queue_run();
    EXPECT_TRUE(peer_sends(h245_close_ack{0}).empty());
}

TEST_F(h245_session, reopens_a_channel_that_closes_only_after_the_peers_pause) {
    open_as(master);
    peer_sends(h245_open_ack{0});
    peer_sends(h245_capability_set{});
    EXPECT_TRUE(peer_sends(h245_close_request{0}).empty()); // it is closing already
    open_as(master);
    answer_to<h245_open_ack>(opens(h245_media{coder::g711a, 20}));
    EXPECT_EQ(answer_to<h245_open_channel>(h245_close_ack{0}).media()->coder, coder::g711a);
}

TEST_F(h245_session, answers_a_master_slave_determination_during_a_pause) {
    open_as(master);
    end.tell(channel_event_pause{});
    serial_queue_run();
    EXPECT_FALSE(answer_to<h245_determination_ack>(h245_determination{60, 1}).receiver_is_master);
}

TEST_F(h245_session, confirms_a_determination_that_ends_during_a_pause) {
    end.tell(channel_event_pause{});
    serial_queue_run();
    EXPECT_FALSE(
        answer_to<h245_determination_ack>(h245_determination_ack{true}).receiver_is_master);
}

TEST_F(h245_session, survives_unreadable_messages) {
    end.receive_h245(packet(bytes("02 30")));
    EXPECT_EQ(rig.debug(), "H245 decode error");
    EXPECT_EQ(answer_to<h245_delay_response>(h245_delay_request{5}).sequence, 5);
}

} // namespace
