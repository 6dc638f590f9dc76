// The relay's services for calls: diversion, completion, ENUM, and media that pass through it.
// Transfers are in relay_transfer_test.cpp.
#include "common/protocol/inet/dns_record.h"
#include "test/unit/expect_has.h"
#include "test/unit/relay/services_rig.h"
#include "test/unit/rig/disorder.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

// ---- Other facilities

TEST(relay_facilities, the_map_decides_which_are_passed_on_and_the_relay_answers_for_a_port) {
    const struct {
        const char *flags, *to;
        event facility;
        const char *passed, *answer;
    } cases[] = {
        {"", "GW2", fty_event_cp_park{}, "SIG_FACILITY(FTY_CP_PARK)", ""},
        {"i", "GW2", fty_event_cp_park{}, "", ""},
        {"i", "GW2", fty_event_hold_notify{}, "SIG_FACILITY(FTY_HOLD_NOTIFY)", ""},
        {"", "BRI1", fty_event_remote_hold{}, "", "SIG_FACILITY(FTY_REMOTE_HOLD_RESULT)"},
    };
    for (const auto& each : cases) {
        services_rig rig(each.flags);
        const auto [in, out] = rig.connect("GW1", each.to, each.to[0] == 'G' ? "20" : "40");
        in->send_facility(each.facility.clone());
        EXPECT_EQ(out->received(), each.passed);
        EXPECT_EQ(in->received(), each.answer);
    }
}

TEST(relay_facilities, a_diversion_is_passed_on_once_with_its_number_mapped) {
    const struct {
        const char *number, *sent;
    } cases[] = {{"71", "071"}, {"R71", ""}}; // H.450.3 can't send a number as withheld
    for (const auto& [number, sent] : cases) {
        services_rig rig("i");
        rig.dial(
            "GW1", "20",
            fty_event_diverting_leg2{.reason = 2, .diverting = {party_number::from_text(number)}});
        const fake_call_ptr out = rig.line("GW2").take_call();
        EXPECT_EQ(out->received(), "SIG_SETUP(FTY_DIVERTING_LEG2)");
        EXPECT_EQ(out->last<fty_event_diverting_leg2>().diverting.number.digits(), sent);
        EXPECT_EQ(out->last<fty_event_diverting_leg2>().reason, 2);
    }
}

TEST(relay_facilities, the_charges_of_a_call_are_recorded) {
    services_rig rig;
    const auto [in, out] = rig.connect("BRI1", "GW2", "20");
    out->send_facility(fty_event_charge{.units = 12});
    EXPECT_HAS(rig.relay.command("calls"), " Charge:units=12\r\n");
    out->send_facility(
        fty_event_charge{.is_amount = true, .amount = 125, .multiplier = 1, .currency = "E UR"});
    in->hang_up();
    EXPECT_HAS(rig.relay.recorded(), "&charge_amount=1.25&charge_curr=EUR\n");
}

// Some systems play nothing to a caller who isn't connected yet.
TEST(relay_facilities, a_caller_hears_the_announcements_of_the_network) {
    for (const auto& [option, heard] :
         {std::pair("", "SIG_CHANNELS SIG_PROGRESS"), {"/early-connect", "SIG_CONN"}}) {
        services_rig rig("", option);
        const fake_call_ptr in = rig.dial("GW1", "20"), out = rig.line("GW2").take_call();
        std::ignore = in->received();
        out->send(sig_event_progress{.media = app_media(channels_command::select, 5000),
                                     .in_band_info = true});
        EXPECT_EQ(in->received(), heard);
    }
}

// The exchange supports only one of two kinds of diversion. If it refuses the first, the relay
// requests the other, and the phone gets only the final result.
TEST(relay_facilities, a_phone_diverts_a_call_back_to_the_exchange) {
    constexpr int32_t q932 = 0, h450 = 1;
    const auto send_encoded = [](fake_call& call, int32_t encoding, event facility) {
        packet encoded = event_to_packet(std::move(facility));
        encoded.set_sort_key(encoding);
        call.send(sig_event_facility{.facilities = {{encoded}}});
    };
    for (const bool deflects : {false, true}) {
        const relay_surroundings given;
        const auto exchange = start_module<isdn_port>("test_isdn_port", "BRI1"),
                   phones = start_module<isdn_port>("test_isdn_port", "BRI2");
        const started_relay relay(
            {"interface BRI1 - . -", "interface BRI2 - . -",
             lib_string("route RT0 /from BRI1 /to BRI2 2->2,,,,BRI2,%s", deflects ? "id" : "i")},
            {});
        const fake_call_ptr caller = exchange->offer(started_relay::setup_to("20")),
                            phone = phones->take_call();
        phone->alert();
        std::ignore = caller->received();
        send_encoded(*phone, h450,
                     fty_event_diversion_callreroute{.called = {party_number::from_text("7")}});
        if (!deflects) {
            EXPECT_EQ(caller->last<fty_event_diversion_callreroute>().called.number.digits(), "7");
            send_encoded(*caller, q932, fty_event_diversion_callreroute_result{1});
        }
        EXPECT_EQ(caller->last<fty_event_diversion_calldeflection>().deflect_to.number.digits(),
                  "7");
        std::ignore = phone->received();
        send_encoded(*caller, q932, fty_event_diversion_calldeflection_result{0});
        EXPECT_EQ(phone->received(), "SIG_FACILITY(FTY_DIVERSION_CALLREROUTE_RESULT)");
        phone->hang_up();
    }
}

TEST(relay_facilities, a_redirection_ignored_by_the_caller_leads_to_the_next_route) {
    for (const bool refuses : {true, false}) {
        const relay_surroundings given;
        const auto phones = start_module<isdn_port>("test_isdn_port", "BRI1"),
                   provider = start_module<isdn_port>("test_isdn_port", "BRI2"),
                   next = start_module<isdn_port>("test_isdn_port", "BRI3");
        provider->protocol = voip_protocol::sip;
        const started_relay relay({"interface BRI1 - . -", "interface BRI2 - . -",
                                   "interface BRI3 - . -",
                                   "route RT0 /from BRI1 /to BRI2 2->2 /to BRI3 2->2"},
                                  {});
        const fake_call_ptr phone = phones->offer(started_relay::setup_to("20"));
        provider->take_call()->send_facility(
            fty_event_diversion_callreroute{.called = {party_number::from_text("7")}});
        EXPECT_EQ(phone->last<fty_event_diversion_callreroute>().called.number.digits(), "7");
        EXPECT_FALSE(next->take_call());
        if (refuses)
            phone->send_facility(fty_event_diversion_callreroute_result{1});
        else
            run_for(11 * ticks_per_second);
        EXPECT_TRUE(next->take_call());
    }
}

// ---- The clock

TEST(relay_facilities, calls_are_recorded_with_their_length_although_one_sets_the_clock) {
    const relay_surroundings given;
    const auto exchange = start_module<isdn_port>("test_isdn_port", "BRI1"),
               phones = start_module<isdn_port>("test_isdn_port", "BRI2");
    started_relay relay({"interface BRI1 - . - /set-time", "interface BRI2 - . -",
                         "route RT0 /from BRI2 /to BRI1 2->2"},
                        {"/cdr-mode billing"});
    kernel::set_date(100); // in 1970, as after a start
    const fake_call_ptr earlier = phones->offer(started_relay::setup_to("20"));
    exchange->take_call()->answer();
    const fake_call_ptr caller = phones->offer(started_relay::setup_to("20"));
    exchange->take_call()->send(sig_event_conn{.datetime = {26, 7, 15, 12, 0}});
    const int64_t connected = kernel::get_date();
    kernel::set_date(connected + 60);
    for (const fake_call_ptr& ending : {earlier, caller}) {
        ending->hang_up();
        EXPECT_HAS(relay.recorded(),
                   lib_string("&connect_time=%i&disc_time=%i&", connected, connected + 60));
    }
}

TEST(relay_facilities, a_call_is_recorded_with_its_length_although_a_time_server_sets_the_clock) {
    services_rig rig;
    kernel::set_date(kernel::get_uptime()); // in 1970, as after a start
    const fake_call_ptr caller = rig.connect("GW1", "GW2", "20").first;
    run_for(60 * ticks_per_second);
    kernel::set_date(1'784'109'600);
    caller->hang_up();
    EXPECT_HAS(rig.relay.recorded(), "&connect_time=1784109540&disc_time=1784109600&");
}

TEST(relay_facilities, the_clock_follows_isdn_also_in_summer_and_in_the_last_night_of_summer_time) {
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    const relay_surroundings given;
    const auto exchange = start_module<isdn_port>("test_isdn_port", "BRI1"),
               phones = start_module<isdn_port>("test_isdn_port", "BRI2");
    const started_relay relay({"interface BRI1 - . - /set-time", "interface BRI2 - . -",
                               "route RT0 /from BRI2 /to BRI1 2->2"},
                              {});
    // 2:30 occurs twice in this night. This is the first occurrence.
    constexpr int64_t when_summer_ends = 1792888200;
    const struct {
        int64_t own;
        std::array<uint8_t, 5> datetime; // year, month, day, hour, minute
        int64_t then;
    } cases[] = {{0, {26, 1, 15, 12, 0}, 1768474800},
                 {0, {26, 7, 15, 12, 0}, 1784109600},
                 {1784109530, {26, 7, 15, 12, 0}, 1784109530},
                 {when_summer_ends, {26, 10, 25, 2, 30}, when_summer_ends},
                 {when_summer_ends + 3600, {26, 10, 25, 2, 30}, when_summer_ends + 3600},
                 {1784109600, {0, 0, 0, 0, 0}, 1784109600}};
    for (const auto& [own, datetime, then] : cases) {
        kernel::set_date(own);
        const fake_call_ptr caller = phones->offer(started_relay::setup_to("20"));
        exchange->take_call()->send(sig_event_conn{
            .datetime = {datetime[0], datetime[1], datetime[2], datetime[3], datetime[4]}});
        EXPECT_EQ(kernel::get_date(), then);
    }
}

// ---- Call completion

fake_call_ptr ask_for_completion(services_rig& rig) {
    rig.dial("GW1", "40");
    const fake_call_ptr busy = rig.port->take_call();
    busy->send_facility(fty_event_q950_cc_callinforetain{.linkage_id = 3});
    busy->hang_up(cause_user_busy);
    sig_event_setup request = rig.relay.setup_to("40", event_list(fty_event_cc_request{}));
    request.bc = bearer_without_media;
    request.media = {};
    return rig.line("GW1").offer(std::move(request));
}

TEST(relay_completion, a_request_goes_to_the_network_outside_calls_until_it_is_cancelled) {
    services_rig rig("i");
    const fake_call_ptr asker = ask_for_completion(rig);
    EXPECT_FALSE(rig.port->take_call());
    const auto request = *rig.port->received_outside_calls().as<fty_event_q950_cc_request>();
    EXPECT_EQ(request.linkage_id, 3);
    rig.port->send_outside_calls(
        fty_event_q950_cc_request_result{.cc_reference = 9, .context = request.context});
    run_for(60 * ticks_per_second);
    rig.port->send_outside_calls(fty_event_q950_cc_remoteuser_free{.cc_reference = 9});
    EXPECT_EQ(asker->received(),
              "SIG_CONN(FTY_CC_REQUEST_RESULT) SIG_FACILITY(FTY_CC_EXEC_POSSIBLE)");

    rig.dial("GW1", "40", fty_event_cc_ringout{});
    EXPECT_EQ(rig.port->take_call()->last<fty_event_q950_cc_call>().cc_reference, 9);
    asker->hang_up();
    EXPECT_TRUE(rig.port->received_outside_calls().is<fty_event_q950_cc_deactivate>());
    EXPECT_TRUE(mem_client_count_is("relay_cc", 0));
}

TEST(relay_completion, is_offered_to_callers_on_isdn) {
    for (const auto& [caller, offered] : {std::pair{"BRI1", true}, {"GW1", false}}) {
        services_rig rig("i");
        const fake_call_ptr in = rig.dial(caller, "20");
        rig.line("GW2").take_call()->hang_up(cause_user_busy);
        EXPECT_EQ(str::contains(in->received(), "FTY_Q950_CC_T_AVAILABLE"), offered) << caller;
    }
}

TEST(relay_completion, an_isdn_phone_requests_it_and_calls_again_when_the_party_is_free) {
    services_rig rig("i");
    rig.port->listener().send(sig_event_register{event_to_packet(
        event_list(fty_event_q950_cc_t_request{.destination = party_number::from_text("20"),
                                               .calling = party_number::from_text("10")}))});
    const fake_call_ptr request = rig.line("GW2").take_call();
    ASSERT_TRUE(request);
    EXPECT_EQ(request->received(), "SIG_SETUP(FTY_CC_REQUEST)");
    EXPECT_EQ(request->setup().cdpn.digits(), "20");
    const fake_call_ptr asker = rig.port->open_calls().back();
    request->send(sig_event_conn{.facilities = {{event_to_packet(fty_event_cc_request_result{})}}});
    request->send_facility(fty_event_cc_exec_possible{});
    EXPECT_TRUE(asker->received().ends_with("SIG_FACILITY(FTY_Q950_CC_T_REQUEST_RESULT) "
                                            "SIG_FACILITY(FTY_Q950_CC_T_REMOTEUSER_FREE)"));

    rig.dial("BRI1", "20", fty_event_q950_cc_t_call{});
    EXPECT_EQ(rig.line("GW2").take_call()->received(), "SIG_SETUP(FTY_CC_RINGOUT)");
}

TEST(relay_completion, a_request_without_an_answer_is_released) {
    services_rig rig("i");
    const fake_call_ptr asker = ask_for_completion(rig);
    run_for(3 * ticks_per_second);
    EXPECT_FALSE(asker->is_over());
    run_for(2 * ticks_per_second);
    EXPECT_TRUE(asker->closed());
}

// ---- ENUM

packet_list naptr_answer(const std::string& rule, const char* services) {
    return {{dns_rr_make("x", 60, dns_naptr{.flags = "u", .services = services, .regexp = rule})}};
}

TEST(relay_enum, the_setup_waits_for_all_digits_the_record_and_the_address) {
    services_rig rig;
    sig_event_setup setup = rig.relay.setup_to("5");
    setup.sending_complete = false;
    const fake_call_ptr in = rig.line("GW1").offer(std::move(setup));
    auto& dns = *rig.dns;
    dns.partner = modman::find_serial("R0");
    const auto answer = [&](packet_list records) {
        dns.send(dns_event_query_result{.answer_rrs = std::move(records),
                                        .context = dns.last<dns_event_query>().context});
    };
    const packet_list record = naptr_answer(R"(!^\+(.*)$!h323:0\1@gw.example!)", "E2U+h323");
    const ip_addr found = ip_addr::v4(192, 0, 2, 9);
    const auto answer_address = [&] {
        const auto& question = dns.last<dns_event_gethostbyname>();
        EXPECT_EQ(question.name, "gw.example");
        dns.send(dns_event_gethostbyname_result{.addr = found, .context = question.context});
    };

    // Each digit arrives while the query for the previous ones is pending.
    EXPECT_EQ(dns.last<dns_event_query>().name, "5.enum.example");
    in->send(sig_event_info{.cdpn = party_number::from_text("1")});
    answer({});
    EXPECT_EQ(dns.last<dns_event_query>().name, "1.5.enum.example");
    in->send(sig_event_info{.cdpn = party_number::from_text("2")});
    answer(record);
    EXPECT_EQ(dns.last<dns_event_query>().name, "2.1.5.enum.example");
    answer(record);
    in->send(sig_event_info{.cdpn = party_number::from_text("3"), .sending_complete = true});
    answer_address();
    EXPECT_EQ(dns.last<dns_event_query>().name, "3.2.1.5.enum.example");
    answer(record);
    EXPECT_FALSE(rig.line("GW4").take_call());
    answer_address();
    const fake_call_ptr out = rig.line("GW4").take_call();
    ASSERT_TRUE(out);
    EXPECT_EQ(out->setup().cdpn.digits(), "05123");
    EXPECT_EQ(out->setup().addr, found);
    EXPECT_TRUE(out->setup().sending_complete);
}

TEST(relay_enum, an_unknown_number_uses_the_next_route_if_the_caller_is_still_there) {
    for (const bool waits : {true, false}) {
        services_rig rig("", "/media-relay");
        const fake_call_ptr in = rig.dial("GW1", "51");
        if (!waits)
            in->hang_up();
        rig.dns->partner = modman::find_serial("R0");
        rig.dns->send(dns_event_query_result{.context = rig.dns->last<dns_event_query>().context,
                                             .result = dns_result::nxdomain});
        EXPECT_EQ(rig.line("GW3").take_call() != nullptr, waits);
        EXPECT_TRUE(rig.line("GW4").open_calls().empty());
        EXPECT_EQ(rig.driver.open.size(), waits ? 2 : 0);
    }
}

// ---- Media

TEST(relay_media, a_media_relay_needs_both_of_its_channels) {
    services_rig rig("", "/media-relay");
    rig.driver.capacity = 3;
    const auto [in, out] = rig.connect("GW1", "GW2", "20");
    EXPECT_EQ(channels::decode(out->setup().media.channels).type, channels_type::relay);
    EXPECT_EQ(rig.driver.open.at(1)->received(), "CHANNEL_FWD_ATTACH CHANNEL_FWD_ACTIVE");
    EXPECT_EQ(rig.dial("GW1", "21")->last<sig_event_disc>().cause.value(),
              cause_channel_unavailable);
    EXPECT_EQ(rig.driver.open.size(), 2);
}

TEST(relay_media, video_passes_through_two_ports_of_the_relay) {
    services_rig rig("", "/media-relay /video-relay");
    const auto with_video = [](channels_command command, uint16_t port, uint16_t type) {
        call_media media = app_media(command);
        channels record = channels::decode(media.channels);
        record.add_coder(
            {.coder = coder::h264, .addr = ip_addr::v4(10, 0, 0, 2), .port = port, .pt = type});
        media.channels = record.encode();
        return media;
    };
    const auto video_in = [](const call_media& media) {
        const coder_entry entry = *channels::decode(media.channels).find_coder(coder::h264);
        return lib_string("%a:%u %u", entry.addr, entry.port, entry.pt);
    };
    sig_event_setup setup = rig.relay.setup_to("20");
    setup.media = with_video(channels_command::proposal, 7000, 97);
    const fake_call_ptr in = rig.line("GW1").offer(std::move(setup));
    const fake_call_ptr out = rig.line("GW2").take_call();
    ASSERT_TRUE(out);
    EXPECT_EQ(video_in(out->setup().media), ":::6002 97");
    out->send(sig_event_conn{.media = with_video(channels_command::select, 8000, 98)});
    EXPECT_EQ(video_in(in->last<sig_event_conn>().media), ":::6000 98");

    const auto sends_to = [&](size_t port) {
        const media_config& config =
            rig.video->open.at(port)->last<channel_event_media_config>().config;
        return lib_string("%a:%u,%u %u<%u", config.addr, config.rtp_port, config.rtcp_port,
                          config.xmit_type, config.recv_type);
    };
    EXPECT_EQ(sends_to(0), "10.0.0.2:7000,7001 97<98");
    EXPECT_EQ(sends_to(1), "10.0.0.2:8000,8001 98<97");
}

TEST(relay_media, one_call_to_the_music_serves_all_held_calls_until_the_last_ends) {
    services_rig rig("", "/moh");
    const fake_call_ptr first = rig.dial("BRI1", "40"), early = rig.dial("BRI1", "40");
    const fake_call_ptr music = rig.port->take_call();
    EXPECT_EQ(early->received(), "");
    music->send(sig_event_conn{.media = app_media(channels_command::select, 6000)});
    const fake_call_ptr late = rig.dial("BRI1", "0");
    EXPECT_FALSE(rig.port->take_call());
    for (const fake_call_ptr& held : {first, early, late}) {
        EXPECT_EQ(first_port_of(held->last<sig_event_conn>().media), 6000);
        EXPECT_FALSE(music->is_over());
        held->hang_up();
    }
    EXPECT_TRUE(music->closed());
    EXPECT_TRUE(rig.driver.open.empty());

    const fake_call_ptr next = rig.dial("BRI1", "40"), with_it = rig.dial("BRI1", "40");
    rig.port->take_call()->hang_up();
    EXPECT_TRUE(next->closed() && with_it->closed());
}

// ---- All services at random

class services_disorder : public chance {
public:
    using chance::chance;

    void step() {
        const std::vector<fake_call_ptr> open = open_calls();
        if (open.empty() || one_in(5))
            rig_.dial(pick({"GW1", "GW2", "BRI1"}), pick({"1", "2", "4", "5"}),
                      one_in(4) ? any_facility() : event());
        else if (one_in(25))
            make_trouble();
        else if (one_in(6))
            answer_lookups();
        else if (one_in(8))
            one_of(open)->hang_up(pick<uint8_t>({16, 34}));
        else if (one_in(2))
            one_of(open)->send_facility(any_facility());
        else
            one_of(open)->send(any_message());
    }
    void wind_up() {
        end_trouble();
        for (int round = 0; round < 5; ++round) {
            answer_lookups();
            for (const fake_call_ptr& call : open_calls())
                call->give_up_waiting();
        }
        run_for(600 * ticks_per_second);
        EXPECT_EQ(started_relay::calls_with_one_party(), "");
        for (int round = 0; round < 3; ++round) { // a release may lead to the next route
            answer_lookups();
            rig_.hang_up_all();
        }
        run_for(17 * ticks_per_second); // until all offers of call completion have expired
    }

private:
    std::vector<fake_call_ptr> open_calls() {
        std::vector<fake_call_ptr> open;
        for (const char* id : {"GW1", "GW2", "GW3", "GW4", "BRI1"})
            std::ranges::copy(rig_.line(id).open_calls(), std::back_inserter(open));
        std::erase(open, first_listener_);
        return open;
    }

    // From now on, a random line has no channels, refuses calls, or can't encode facilities.
    void make_trouble() {
        fake_signaling& line = rig_.line(pick({"GW1", "GW2", "GW3", "BRI1"}));
        line.refuses_media = one_in(2);
        line.full = one_in(2);
        port_facilities::fails = one_in(2);
    }
    void end_trouble() {
        for (const char* id : {"GW1", "GW2", "GW3", "BRI1"}) {
            rig_.line(id).refuses_media = false;
            rig_.line(id).full = false;
        }
        port_facilities::fails = false;
    }

    event any_facility() {
        const uint32_t identity = 0x30303030 + (below(3) << 24);
        const std::array<event, 9> all{
            fty_event_ct_identify{},
            fty_event_ct_initiate{identity, party_number::from_text(pick({"2", "4", "5"}))},
            fty_event_ct_setup{identity},
            fty_event_ct_identify_result{identity},
            fty_event_q950_ect_execute{},
            fty_event_q950_cc_t_available{},
            fty_event_q950_cc_t_request{},
            fty_event_cc_request{},
            fty_event_remote_hold{}};
        return one_of(all).clone();
    }
    event any_message() {
        const std::array<event, 7> all{
            sig_event_alert{},
            sig_event_conn{},
            sig_event_hold{},
            sig_event_cei{.reference = 7},
            sig_event_info{.cdpn = party_number::from_text("1")},
            sig_event_disc{.cause = cause_ie::of(cause_normal)},
            sig_event_rel{.transfer = true,
                          .facilities = event_to_packet(event_list(any_facility()))}};
        return one_of(all).clone();
    }
    void answer_lookups() {
        rig_.dns->partner = modman::find_serial("R0");
        for (const event& asked : std::exchange(rig_.dns->events, {}))
            rig_.dns->send(dns_event_query_result{
                .answer_rrs = naptr_answer("!.*!h323:1@192.0.2.9!", pick({"E2U+h323", "E2U+sip"})),
                .context = asked.as<dns_event_query>()->context});
    }

    services_rig rig_{pick({"", "i"}),
                      pick({"", "/media-relay", "/media-relay /video-relay", "/moh"})};
    const fake_call_ptr first_listener_ = rig_.port->open_calls().at(0);
};

TEST(relay_services_disorder, no_call_channel_or_request_remains) {
    play_at_random<services_disorder>(400, 80, {"relay_entity", "relay_cc"});
}

} // namespace
} // namespace tarv_os
