// A master between real stacks: H.323 towards the radios, H.323 or SIP towards the PBX.
#include "common/dect/protocol/dect_message.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/dect/dect_master_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

constexpr char annas_ipei[] = "000010000011";
constexpr ip_addr master_addr = ip_addr::v4(192, 0, 2, 1);
constexpr ip_addr pbx_addr = ip_addr::v4(192, 0, 2, 10);

struct played_radio {
    played_radio(dect_master_rig& rig, const std::string& name, uint8_t host)
        : box(rig.net, name, ip_addr::v4(192, 0, 2, host)),
          line(box.create_line(dect_registration(
              "RADIO", box.provider(), {.addr = master_addr, .gk_id = rig.users().system_name()},
              dect_alias(dect_role::radio, "ZB11-" + name)))) {
        line.listen();
        line.send(ras_event_start{});
        line.send(ras_event_tarvelonics_data{
            .data = write_dect_message(
                handset_location{.step = location_step::registration, .ipei = annas_ipei})});
    }
    h323_device box;
    app_line& line;
};

struct played_pbx {
    played_pbx(voip_provider& stack, const char* domain)
        : line(stack, {.voip_type = voip_type::registrar, .options = voip_option::send_facilities}),
          gatekeeper(stack, domain) {
        line.listen();
        gatekeeper.line = &line;
    }
    app_line line;
    h323_registrar gatekeeper;
};

app_call& place_call(app_line& from, const char* own_number, const char* number,
                     context_t reference = 0) {
    return from.dial({.cgpn = party_number::from_text(own_number),
                      .cdpn = party_number::from_text(number),
                      .sending_complete = true,
                      .reference = reference,
                      .media = app_media(channels_command::proposal, 5000)});
}

void release(app_call& first, app_call& second) {
    first.send(sig_event_rel{.cause = cause_ie::of(cause_normal)});
    first.received_until_release();
    if (str::contains(second.received(), "SIG_DISC"))
        second.send(sig_event_rel{});
    second.received_until_release();
    for (app_call* side : {&first, &second}) {
        EXPECT_TRUE(side->events.back().is<sig_event_rel>());
        side->close();
    }
    EXPECT_TRUE(mem_client_count_is("dectmaster_call", 0));
    EXPECT_TRUE(mem_client_count_is("dectmaster_radio_call", 0));
}

std::string facilities_received(app_call& side, app_line& line) {
    const auto entity = line.sig().create_facility_entity(line, 0, 0, "FTY", false);
    std::string all;
    for (const event& e : side.events)
        if (const auto* facility = e.as<sig_event_facility>())
            for (const event& each : entity->decode_list(facility->facilities))
                all += lib_string("%s ", each.type()->name);
    side.forget();
    return all;
}

// The caller and the called party connect. Then each of them moves its media.
void talk(app_call& caller, app_line& called, app_call& callee) {
    EXPECT_EQ(first_port_of(called.offer().media), 5000);
    callee.send(sig_event_alert{});
    callee.send(sig_event_conn{.media = app_media(channels_command::select, 6000)});
    EXPECT_HAS(caller.received(), "SIG_ALERT SIG_CONN");
    EXPECT_EQ(peer_port(caller), 6000);

    callee.send_media(app_media(channels_command::proposal, 6002));
    EXPECT_EQ(peer_port(caller), 6002);
    caller.send_media(app_media(channels_command::select, 5002));
    EXPECT_EQ(peer_port(callee), 5002);
}

void hold(app_call& holder, app_call& held, app_line& of_held) {
    held.forget();
    holder.send_facility(fty_event_remote_hold{});
    EXPECT_EQ(facilities_received(held, of_held), "FTY_REMOTE_HOLD ");
    holder.send_facility(fty_event_remote_retrieve{});
    holder.send_media(app_media(channels_command::proposal, 5004));
    EXPECT_EQ(peer_port(held), 5004);
    EXPECT_EQ(facilities_received(held, of_held), "FTY_REMOTE_RETRIEVE ");
}

void play_calls(played_pbx& pbx, played_radio& radio) {
    run_for(2 * ticks_per_second);
    ASSERT_TRUE(pbx.gatekeeper.last_reference);
    // The master's first call, which only identifies it to the PBX.
    if (str::contains(pbx.line.listener.received(), "SIG_SETUP"))
        pbx.line.listener.send(sig_event_accept{});

    app_call& caller = place_call(pbx.line, "20", "10", pbx.gatekeeper.last_reference);
    app_call& handset = radio.line.accept();
    talk(caller, radio.line, handset);
    if (pbx.line.sig().get_prot() == voip_protocol::sip)
        hold(caller, handset, radio.line);
    release(caller, handset);

    app_call& dialling = place_call(radio.line, annas_ipei, "20");
    EXPECT_EQ(pbx.line.offer().cdpn.digits(), "20");
    app_call& called = pbx.line.accept();
    talk(dialling, pbx.line, called);
    release(dialling, called);
}

} // namespace

TEST(master_story, a_handset_talks_over_h323) {
    dect_master_rig rig("/mode ACTIVE /nopwd /pari-active /gk 192.0.2.10 /gk-id PBX",
                        dect_master_rig::stacks::h323, "1 TEST IP4 AIRSYNC");
    h323_device box(rig.net, "PBX", pbx_addr);
    played_pbx pbx(box.provider(), "PBX");
    rig.add_handset("anna", "10", annas_ipei);
    played_radio radio(rig, "R1", 20);
    play_calls(pbx, radio);
}

TEST(master_story, a_handset_talks_over_sip) {
    dect_master_rig rig("/mode ACTIVE /nopwd /pari-active /gk 192.0.2.10 /gk-id pbx.example "
                        "/prot SIP",
                        dect_master_rig::stacks::sip, "1 TEST IP4 AIRSYNC");
    rig.net.add_host("PBX", pbx_addr);
    const auto stack = start_module<module_entity>("sip", "SIP_PBX", "0 PBX");
    played_pbx pbx(provider_in(*stack), "pbx.example");
    rig.add_handset("anna", "10", annas_ipei);
    played_radio radio(rig, "R1", 20);
    play_calls(pbx, radio);
}

// Returns the handsets whose locations the PBX has received over a trunk.
static std::string locations_received(app_line& trunk) {
    std::string all;
    for (const event& e : trunk.events)
        if (const auto* facility = e.as<sig_event_facility>())
            all += std::string(facility->cgpn.digits()) + " ";
    trunk.forget();
    return all;
}

TEST(master_story, handsets_talk_over_a_trunk) {
    dect_master_rig rig("/mode ACTIVE /nopwd /pari-active /prot PLENVAR /pbx WEX "
                        "/em-reg-number 112 "
                        "/status-inq-enabled /status-inq-period 10 /trunks 192.0.2.10,0,1720,1",
                        dect_master_rig::stacks::h323, "1 TEST IP4 AIRSYNC");
    h323_device box(rig.net, "PBX", pbx_addr);
    app_line& trunk = box.add_line({.addr = master_addr});
    rig.add_handset("anna", "10", annas_ipei);
    for (const char* other : {"11", "12", "13", "14"})
        rig.add_handset(lib_string("user%s", other), other, lib_string("0000200000%s", other));
    played_radio radio(rig, "R1", 20);
    for (const char* other : {"11", "12", "13", "14"})
        radio.line.send(ras_event_tarvelonics_data{
            .data = write_dect_message(handset_location{
                .step = location_step::registration, .ipei = lib_string("0000200000%s", other)})});
    run_for(20 * ticks_per_second);
    EXPECT_EQ(locations_received(trunk), "10 11 12 13 14 ");

    rig.net.unplug(pbx_addr); // afterwards the PBX gets all locations again
    run_for(60 * ticks_per_second);
    EXPECT_HAS(rig.command("xml-info"), "state=\"Down\"");
    rig.net.plug_in(pbx_addr);
    run_for(60 * ticks_per_second);
    EXPECT_EQ(locations_received(trunk), "10 11 12 13 14 ");
    EXPECT_HAS(rig.command("xml-info"), "state=\"Active\"");

    app_call& caller = place_call(trunk, "20", "10");
    app_call& handset = radio.line.accept();
    talk(caller, radio.line, handset);
    release(caller, handset);

    app_call& dialling = place_call(radio.line, annas_ipei, "20");
    app_call& called = trunk.accept();
    talk(dialling, trunk, called);
    // Over this trunk, the number follows after the answer.
    EXPECT_EQ(called.last<sig_event_info>().keypad, octets("20", 2));
    release(dialling, called);

    // A handset without a user calls for help.
    constexpr char nobodys_ipei[] = "000030000011";
    rig.users().subscriptions().update_subscription(
        {.ipei = nobodys_ipei, .subscription = octets("\1", 1)}, 0);
    app_call& in_need = place_call(radio.line, nobodys_ipei, "112");
    EXPECT_EQ(trunk.offer().cdpn.digits(), "112");
    app_call& help = trunk.accept();
    help.send(sig_event_conn{.media = app_media(channels_command::select, 6000)});
    EXPECT_HAS(in_need.received(), "SIG_CONN");
    release(help, in_need);
}

// The first PBX has no free channel, and reports this before or after it has accepted the call.
TEST(master_story, a_call_moves_to_a_trunk_with_a_free_channel) {
    dect_master_rig rig("/mode ACTIVE /nopwd /pari-active /prot PLENVAR /pbx ZUK "
                        "/trunks 192.0.2.10,0,1720,1,a:192.0.2.11,0,1720,1,b",
                        dect_master_rig::stacks::h323, "1 TEST IP4 AIRSYNC");
    h323_device first(rig.net, "PBX", pbx_addr),
        second(rig.net, "PBX2", ip_addr::v4(192, 0, 2, 11));
    app_line* trunks[] = {&first.add_line({.addr = master_addr}),
                          &second.add_line({.addr = master_addr})};
    rig.add_handset("anna", "10", annas_ipei);
    played_radio radio(rig, "R1", 20);
    run_for(2 * ticks_per_second);
    for (const bool taken : {false, true}) {
        SCOPED_TRACE(taken);
        app_call& handset = place_call(radio.line, annas_ipei, "20");
        if (!str::contains(trunks[0]->listener.received(), "SIG_SETUP"))
            std::swap(trunks[0], trunks[1]);
        const cause_ie full = cause_ie::of(cause_channel_unavailable);
        app_call* refused = nullptr;
        if (taken) {
            refused = &trunks[0]->accept();
            refused->send(sig_event_disc{.cause = full});
        } else {
            trunks[0]->listener.send(sig_event_accept{.cause = full});
        }
        run_for(50);
        ASSERT_TRUE(str::contains(trunks[1]->listener.received(), "SIG_SETUP"));
        app_call& called = trunks[1]->accept();
        talk(handset, *trunks[1], called);
        EXPECT_EQ(called.last<sig_event_info>().keypad, octets("0", 1));
        if (refused) {
            refused->received_until_release();
            refused->close();
        }
        release(handset, called);
    }
}

// Over a trunk, codes that need the PBX are passed on to it. The master handles all others as
// usual.
TEST(master_story, a_code_enables_do_not_disturb_on_a_trunk) {
    dect_master_rig rig("/mode ACTIVE /nopwd /pari-active /prot PLENVAR /pbx ZUK "
                        "/trunks 192.0.2.10,0,1720,1",
                        dect_master_rig::stacks::h323, "1 TEST IP4 AIRSYNC");
    modman::cmd_cmdline("DECT dectfty FTY 0 * DS MASTER - /enable");
    h323_device box(rig.net, "PBX", pbx_addr);
    app_line& trunk = box.add_line({.addr = master_addr});
    rig.add_handset("anna", "10", annas_ipei);
    played_radio radio(rig, "R1", 20);
    run_for(2 * ticks_per_second);

    // Refuses the calls caused by feature codes and by queries about forwarding.
    const auto refuse_offers = [&] {
        for (auto left = std::ranges::count_if(trunk.listener.events, &event::is<sig_event_setup>);
             left; --left)
            trunk.listener.send(sig_event_accept{.cause = cause_ie::of(cause_facility_rejected)});
        trunk.listener.forget();
    };
    const auto dial_code = [&](const char* code) {
        app_call& handset = place_call(radio.line, annas_ipei, code);
        EXPECT_EQ(handset.last<sig_event_disc>().signal, element<1>{5});
        handset.send(sig_event_rel{});
        handset.received_until_release();
        handset.close();
        refuse_offers();
    };
    refuse_offers();
    dial_code("*42#");
    app_call& refused = place_call(trunk, "20", "10");
    EXPECT_HAS(refused.received_until_release(), "SIG_REL");
    EXPECT_EQ(refused.last<sig_event_rel>().cause.value(),
              cause_call_rejected); // cause that this PBX uses for "do not disturb"
    refused.close();

    dial_code("#42#");
    app_call& caller = place_call(trunk, "20", "10");
    app_call& ringing = radio.line.accept();
    talk(caller, radio.line, ringing);
    release(caller, ringing);

    app_call& dialling = place_call(radio.line, annas_ipei, "20");
    app_call& called = trunk.accept();
    talk(dialling, trunk, called);
    // The number is sent digit by digit.
    EXPECT_EQ(called.last<sig_event_info>().keypad, octets("0", 1));
    release(dialling, called);
}

} // namespace tarv_os
