// Registrations and calls with the real protocol stacks between the PBX and its peers.
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/client/calls/client_makecall.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/sip_peer.h"
#include "test/unit/protocol/soap_client.h"
#include "test/unit/rig/browser.h"
#include "test/unit/rig/client_rig.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/pbx_admin_client.h"

#include <deque>
#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

// The PBX is in the device `b`, and the phones are in the device `a`. Both devices have an H.323
// and a SIP stack.
class pbx_stacks : public testing::Test, public h323_rig {
protected:
    pbx_stacks() {
        box.pbx().interfaces().add(provider_in(*sip_of_pbx));
        admin.command("<add><admin pwd='master'/></add>");
        played_peer.bind_datagrams(5060);
        run_for(2 * ticks_per_second);
    }

    void put_anna(const char* command, const char* attributes) {
        ASSERT_TRUE(str::contains(
            admin.command(lib_string("<%s><user cn='Anna' h323='anna' e164='10' %s/></%s>", command,
                                     attributes, command)),
            "ok"));
    }
    void register_played_peer(const char* name, const char* contact) {
        played_peer.send_to(
            {b.addr, 5060},
            lib_string("REGISTER sip:pbx.example SIP/2.0\r\n"
                       "Via: SIP/2.0/UDP 192.0.2.66;branch=z9hG4bK%u\r\n"
                       "From: <sip:%s@pbx.example>;tag=1\r\n"
                       "To: <sip:%s@pbx.example>\r\nCall-ID: %s\r\nCSeq: 1 REGISTER\r\n"
                       "Contact: <sip:%s@%s>\r\nContent-Length: 0\r\n\r\n",
                       ++requests, name, name, contact, name, contact));
    }
    app_line& add_phone(const char* name, const char* number) {
        box.put_user(name, number);
        return a.add_line(account(a.provider(), name, ""));
    }
    static app_call& answer_at(app_line& phone) {
        app_call& in = phone.accept();
        in.send(sig_event_conn{.media = app_media(channels_command::select)});
        return in;
    }
    size_t phones_of_anna() const { return box.user("Anna").registrations().count(); }

    memory_vars vars;
    const std::unique_ptr<module_entity> sip_of_pbx =
        start_module<module_entity>("sip", "SIP0", "0 B_TCP");
    const std::unique_ptr<module_entity> sip_of_phones =
        start_module<module_entity>("sip", "SIP1", "0 A_TCP");
    started_pbx box{"PBX0", "/mode master /gk-id pbx.example /client-enabled", "", "B"};
    pbx_admin_client admin{box};
    // A SIP peer that the test plays.
    memory_peer played_peer{net.add_host("PLAYED-PEER", ip_addr::v4(192, 0, 2, 66))};
    unsigned requests = 0;
};

TEST_F(pbx_stacks, a_new_password_unregisters_phones_with_the_old_one) {
    put_anna("add", "pwd='old'");
    a.add_line(account(a.provider(), "anna", "old"));
    app_line sip_phone(provider_in(*sip_of_phones),
                       account(provider_in(*sip_of_phones), "anna", "old"));
    sip_phone.listen();
    run_for(3 * ticks_per_second);
    put_anna("modify", "pwd='********' dn='Anna B.'");
    EXPECT_EQ(phones_of_anna(), 2u);

    put_anna("modify", "pwd='new'");
    EXPECT_EQ(phones_of_anna(), 0u);
    run_for(600 * ticks_per_second);
    EXPECT_EQ(phones_of_anna(), 0u);
    a.add_line(account(a.provider(), "anna", "new"));
    EXPECT_EQ(phones_of_anna(), 1u);
}

TEST_F(pbx_stacks, new_access_networks_unregister_only_the_phones_outside) {
    put_anna("add", "");
    a.add_line(account(a.provider(), "anna", ""));
    app_line sip_phone(provider_in(*sip_of_phones),
                       account(provider_in(*sip_of_phones), "anna", ""));
    sip_phone.listen();
    for (const auto& [network, phones] : {std::pair("192.0.2.0", 2u), {"198.51.100.0", 0u}}) {
        admin.command("<del><access/></del>");
        run_for(3 * ticks_per_second);
        admin.command(lib_string(
            "<add><access><net addr='%s' mask='255.255.255.0'/></access></add>", network));
        run_for(ticks_per_second);
        EXPECT_EQ(phones_of_anna(), phones) << network;
    }
}

// The phone then subscribes again, perhaps at another PBX.
TEST_F(pbx_stacks, an_unregistered_phone_is_notified_that_its_lamps_have_gone_dark) {
    add_phone("bob", "20");
    put_anna("add", "pwd='old'");
    for (voip_provider* stack : {&a.provider(), &provider_in(*sip_of_phones)}) {
        put_anna("modify", "pwd='old'");
        app_line phone(*stack, account(*stack, "anna", "old"));
        phone.listen();
        run_for(3 * ticks_per_second);
        const auto entity = phone.sig().create_facility_entity(phone, 0, 0, "FTY", false);
        app_call& lamp =
            phone.dial({.cdpn = party_number::from_text("20"),
                        .sending_complete = true,
                        .facilities = {{entity->encode(fty_event_dialog_info_subscribe{})}}},
                       with_channel::no);
        run_for(ticks_per_second);
        EXPECT_HAS(lamp.received(), "SIG_CONN");
        put_anna("modify", "pwd='new'");
        run_for(ticks_per_second);
        EXPECT_EQ(lamp.received_until_release(), "SIG_REL");
        phone.close();
    }
}

TEST_F(pbx_stacks, a_first_password_unregisters_a_sip_phone_with_any_contact) {
    put_anna("add", "");
    for (const char* contact : {"192.0.2.66", "198.51.100.1", "[::1]"}) {
        register_played_peer("anna", contact);
        put_anna("modify", "dn='asks it again'");
        EXPECT_EQ(phones_of_anna(), 1u) << contact;
        put_anna("modify", "pwd='hers'");
        EXPECT_EQ(phones_of_anna(), 0u) << contact;
        put_anna("modify", "pwd=''");
    }
}

// The phone or gateway registers again when its call has ended.
TEST_F(pbx_stacks, a_new_number_ends_no_call) {
    app_line& bob = add_phone("bob", "20");
    for (const auto& [name, kind] :
         {std::pair("phone", "<user/>"), {"gateway", "<pseudo type='trunk'/>"}}) {
        box.put_user(name, "10", {kind});
        app_line& caller = a.add_line(account(a.provider(), name, ""));
        app_call& out = caller.dial(pbx_phone::setup_to("20"));
        app_call& in = answer_at(bob);
        const auto number = [&] {
            run_for(60 * ticks_per_second);
            return alias_list_entries(caller.last<ras_event_registration_up>().alias).back().value;
        };
        box.put_entry(name, {{"e164", "11"}});
        EXPECT_EQ(number(), "10") << name;
        EXPECT_EQ(out.received_until_release(), "SIG_CONN") << name;
        in.send(sig_event_rel{});
        EXPECT_EQ(number(), "11") << name;
        box.delete_entry(name);
    }
}

TEST_F(pbx_stacks, a_phone_with_an_old_password_or_name_only_finishes_its_call) {
    app_line& bob = add_phone("bob", "20");
    const auto is_over = [](app_call& call) {
        return str::contains(call.received_until_release(), "SIG_REL");
    };
    for (voip_provider* stack : {&a.provider(), &provider_in(*sip_of_phones)})
        for (const char* change : {"h323='annabel' pwd='old'", "h323='anna' pwd='new'"}) {
            SCOPED_TRACE(std::string(stack->name()) + " " + change);
            put_anna("add", "pwd='old'");
            app_line anna(*stack, account(*stack, "anna", "old"));
            anna.listen();
            run_for(2 * ticks_per_second);
            app_call& out = anna.dial(pbx_phone::setup_to("20"));
            app_call& in = answer_at(bob);
            admin.command(lib_string("<modify><user cn='Anna' e164='10' %s/></modify>", change));
            run_for(60 * ticks_per_second);
            EXPECT_FALSE(is_over(out));
            EXPECT_EQ(phones_of_anna(), 1u);
            EXPECT_TRUE(is_over(anna.dial(pbx_phone::setup_to("20"))));
            EXPECT_TRUE(is_over(bob.dial(pbx_phone::setup_to("10"))));

            in.send(sig_event_rel{});
            run_for(ticks_per_second);
            EXPECT_EQ(phones_of_anna(), 0u);
            anna.close();
            admin.command("<del><user cn='Anna'/></del>");
            run_for(60 * ticks_per_second); // SIP blocks a refused sender for a while
        }
}

// H.323 sends the request only after the first answer to the SETUP.
TEST_F(pbx_stacks, an_outside_line_is_asked_to_divert_a_call) {
    box.put_user("line", "0", {"<pseudo type='trunk' reroute='1'/>"});
    box.put_user("bob", "20", {"<cd type='cfu'><ep e164='0123'/></cd>"});
    app_line& line = a.add_line(account(a.provider(), "line", ""));
    wire();
    line.dial(pbx_phone::setup_to("20"));
    run_for(ticks_per_second);
    EXPECT_EQ(wire(), "ARQ ACF SETUP CALL-PROC FACILITY");

    register_played_peer("line", "192.0.2.66");
    played_peer.take_datagrams();
    sip_peer caller{.addr = {ip_addr::v4(192, 0, 2, 66), 5060},
                    .own = "<sip:line@pbx.example>;tag=p",
                    .other = "<sip:20@pbx.example>",
                    .target = "sip:20@pbx.example",
                    .contact = "<sip:line@192.0.2.66>"};
    played_peer.send_to({b.addr, 5060}, caller.request("INVITE", {.body = sdp_of_peer()}));
    const std::vector<memory_datagram> answers = played_peer.take_datagrams();
    ASSERT_EQ(answers.size(), 1u);
    EXPECT_TRUE(answers[0].data.str().starts_with("SIP/2.0 302")) << answers[0].data.str();
}

TEST_F(pbx_stacks, a_standby_takes_over_while_the_active_pbx_is_unplugged) {
    h323_device spare(net, "SPARE", ip_addr::v4(192, 0, 2, 3));
    started_pbx standby("PBX1", "/mode standby /gk-id pbx.example /standby 192.0.2.2", "", "SPARE");
    pbx_admin_client(standby).command("<add><admin pwd='master'/></add>");
    standby.put_user("anna", "10");
    standby.put_user("bob", "20");
    put_anna("add", "");
    box.put_user("bob", "20");
    run_for(60 * ticks_per_second);
    ASSERT_TRUE(standby.pbx().peers().master_registered());

    const auto add_to_both = [&](const char* name) -> app_line& {
        signaling_config both = account(a.provider(), name, "");
        both.alt_gk = spare.addr;
        return a.add_line(both);
    };
    app_line &anna = add_to_both("anna"), &bob = add_to_both("bob");
    pbx_user& anna_at_standby = standby.user("anna");
    const auto annas_pbx = [&] {
        return std::string(phones_of_anna() ? "active" : "") +
               (anna_at_standby.registrations().empty() ? "" : "standby");
    };
    EXPECT_EQ(annas_pbx(), "active");
    net.unplug(b.addr);
    run_for(600 * ticks_per_second);
    EXPECT_EQ(annas_pbx(), "standby");

    // Anna's phone returns only after her call, and after she has retrieved a party that she parks.
    app_call& out = anna.dial(pbx_phone::setup_to("20"));
    app_call& in = answer_at(bob);
    net.plug_in(b.addr);
    run_for(600 * ticks_per_second);
    EXPECT_EQ(out.received_until_release(), "SIG_CONN");
    EXPECT_EQ(annas_pbx(), "standby");
    ASSERT_TRUE(park(*anna_at_standby.calls().legs().front(), anna_at_standby));
    out.send(sig_event_rel{});
    run_for(60 * ticks_per_second);
    ASSERT_TRUE(pick_up(anna_at_standby, {}));
    serial_queue_run();
    answer_at(anna);
    in.send(sig_event_rel{});
    run_for(60 * ticks_per_second);
    EXPECT_EQ(annas_pbx(), "active");
}

// It has got the address of an active PBX that has failed, or searches for one.
TEST_F(pbx_stacks, a_standby_does_not_take_itself_for_the_active_pbx) {
    h323_device spare(net, "SPARE", ip_addr::v4(192, 0, 2, 3));
    signaling_config there = account(a.provider(), "anna", "");
    there.addr = spare.addr;
    net.unplug(b.addr);
    for (const char* active : {"/standby 192.0.2.3", ""}) {
        started_pbx standby("PBX1", lib_string("/mode standby /gk-id pbx.example %s", active), "",
                            "SPARE");
        pbx_admin_client(standby).command("<add><admin pwd='master'/></add>");
        standby.put_user("anna", "10");
        app_line& anna = a.add_line(there);
        for (int second = 1; second <= 30; ++second) {
            run_for(ticks_per_second);
            ASSERT_EQ(standby.user("anna").registrations().count(), 1u) << active << second;
        }
        anna.close();
    }
}

// Many SIP providers write the dialled number into the Request-URI, not the account.
TEST_F(pbx_stacks, a_line_that_registers_at_a_provider_gets_the_calls_for_all_its_numbers) {
    const app_line& anna = add_phone("anna", "10");
    box.put_user("line", "0",
                 {"<pseudo type='trunk' country='49' area='30' subscriber='555'/>",
                  "<device hw='555'><reg voip='SIP0' prim='192.0.2.66'/></device>"});
    run_for(2 * ticks_per_second);
    const memory_datagram registration = played_peer.take_datagrams().at(0);
    const sip_sent request{registration.data.str()};
    sip_peer provider{.addr = {ip_addr::v4(192, 0, 2, 66), 5060},
                      .other = "<sip:+493055510@provider.example>",
                      .target = lib_string("sip:+493055510@%a:%u", b.addr, registration.from.port),
                      .contact = request.header("Contact")};
    played_peer.send_to(registration.from, provider.response(request, 200));
    provider.contact = "<sip:192.0.2.66>";
    played_peer.send_to(registration.from, provider.request("INVITE", {.body = sdp_of_peer()}));
    EXPECT_EQ(anna.listener.last<sig_event_setup>().cdpn.digits(), "10");
}

TEST_F(pbx_stacks, a_browser_calls_a_sip_phone) {
    const auto lines = start_module<module_entity>("dummyvoip", "LINES", "0");
    box.pbx().interfaces().add(provider_in(*lines));
    const std::string password = hex_of_bytes(*box.pbx().secrets().encipher("hers"));
    box.put_user(
        "anna", "10",
        {"<user pwd='" + password + "'/>", "<device hw='web'><reg voip='LINES'/></device>"});
    box.put_user("carl", "30");
    register_played_peer("carl", "192.0.2.66");
    played_peer.take_datagrams();

    browser anna(box);
    anna.log_in("anna", "hers");
    anna.say(R"({"messageType":"CreateSig"})");
    soap_client app(box.pbx().own_serial(), {.admin = true});
    app.call("Initialize", "<user>anna</user><vx1100/>");
    app.call("UserInitialize", "<session>1</session><user>anna</user>");
    app.call("UserCall", "<user>2</user><e164>30</e164>");
    anna.send_media("Answer", 1, 4000);
    anna.send_media("Offer", 2, 4002);
    const sip_sent invite{played_peer.take_datagrams().back().data.str()};
    EXPECT_TRUE(invite.header("From").starts_with(R"("anna" <sip:10@pbx.example;)")) << invite.data;
    EXPECT_HAS(invite.body(), "m=audio 4002") << invite.data;

    const sip_peer carl{.contact = "<sip:carl@192.0.2.66>"};
    std::ignore = anna.received();
    played_peer.send_to(
        {b.addr, 5060},
        carl.response(invite, 200, {.body = sdp_at("192.0.2.66", "m=audio 7000 RTP/AVP 8")}));
    const std::string received = anna.received();
    EXPECT_TRUE(str::contains(received, R"("Answer","sdp":)") &&
                str::contains(received, "audio 7000"))
        << received;
    anna.log_out();
    run_for(1);
    EXPECT_EQ(sip_sent{played_peer.take_datagrams().back().data.str()}.kind(), "BYE");
    EXPECT_EQ(box.user("anna").registrations().count(), 0u);
}

TEST_F(pbx_stacks, a_client_chats_with_a_sip_phone) {
    kernel.random_step = 1;
    modman::cmd_cmdline("PBX0 pbx_client CLIENT PBX0-DIR PBX0-DIR");
    put_anna("add", "pwd='secret-anna'");
    box.put_user("carl", "30");
    register_played_peer("carl", "192.0.2.66:5060");
    played_peer.take_datagrams();
    pbx_client_app anna(box, "anna");
    std::ignore = anna.updates();

    const sip_peer phone{.addr = {ip_addr::v4(192, 0, 2, 66), 5060},
                         .own = "<sip:carl@pbx.example>;tag=p",
                         .other = "<sip:10@pbx.example>",
                         .target = "sip:10@pbx.example",
                         .contact = "<sip:carl@192.0.2.66:5060>"};
    sip_peer carl = phone;
    const sip_extra session{.body = sdp_at("192.0.2.66", "m=message 5060 sip null")};
    const auto send = [&](const std::string& text) { played_peer.send_to({b.addr, 5060}, text); };
    const auto sent = [&] { return sip_sent{played_peer.take_datagrams().back().data.str()}; };
    const auto chat = [&](const std::string& id) {
        EXPECT_HAS(anna.updates(), "<update-im id='" + id + "' state='up'/>");
        anna.ask("im-send", {{"id", id}, {"text", "<\xc3\xa4>"}});
        const sip_sent message = sent();
        EXPECT_EQ(message.kind() + message.body(), "MESSAGE<\xc3\xa4>");
        send(carl.response(message, 200));
        send(carl.request("MESSAGE", typed("text/plain", "hi")));
        EXPECT_EQ(sent().kind(), "200");
        EXPECT_HAS(anna.updates(), "text='hi' direction='incoming'/>");
    };

    anna.ask("im-add", {{"pseudo", ""}});
    anna.ask("im-call-initiate", {{"im", "0"}, {"number", "30"}, {"name", ""}});
    const sip_sent invite = sent();
    EXPECT_HAS(invite.body(), "m=message") << invite.data;
    carl.join(invite);
    send(carl.response(invite, 200, session));
    chat("0");
    send(carl.request("BYE"));
    EXPECT_TRUE(anna.updates().ends_with("<remove-im id='0'/>"));

    carl = phone;
    send(carl.request("INVITE", session));
    anna.ask("im-call-connect", {{"im", "1"}, {"id", "0"}});
    carl.join(sent());
    send(carl.request("ACK"));
    chat("1");
    anna.ask("im-remove", {{"id", "1"}});
    const sip_sent bye = sent();
    EXPECT_EQ(bye.kind(), "BYE");
    send(carl.response(bye, 200));
    EXPECT_EQ(box.pbx().legs().count(), 0u);
}

TEST_F(pbx_stacks, an_application_makes_an_h323_phone_place_a_call) {
    box.put_user("anna", "10");
    app_line& phone = a.add_line(account(a.provider(), "anna", ""));
    soap_client app(box.pbx().own_serial(), {.admin = true});
    app.call("Initialize", "<user>anna</user><vx1100/>");
    app.call("UserInitialize", "<session>1</session><user>anna</user>");
    app.call("UserCall", "<user>2</user><e164>20</e164>");
    app_call& order = phone.accept();
    order.send(sig_event_conn{.media = app_media(channels_command::select, 5000)});
    const auto facilities = phone.sig()
                                .create_facility_entity(order, 0, 0, "FTY", false)
                                ->decode_list(order.last<sig_event_facility>().facilities);
    const auto* asked = find_facility<fty_event_ct_initiate>(facilities);
    ASSERT_TRUE(asked);
    EXPECT_EQ(asked->id, 0x39393939u); // the ASCII codes of "9999"
    EXPECT_EQ(asked->rerouting.digits(), "20");
}

// The phone's request is a call, which ends before the busy user is free.
TEST_F(pbx_stacks, an_h323_phone_asks_for_notice_when_a_busy_user_is_free) {
    app_line &anna = add_phone("anna", "10"), &bob = add_phone("bob", "20"),
             &carl = add_phone("carl", "30");
    app_call& bobs_call = bob.dial(
        {.cdpn = party_number::from_text("30"), .media = app_media(channels_command::proposal)});
    answer_at(carl);

    const auto coder = anna.sig().create_facility_entity(anna, 0, 0, "FTY", false);
    app_call& request = anna.dial(
        {.cdpn = party_number::from_text("20"),
         .sending_complete = true,
         .facilities = {{coder->encode(fty_event_cc_request{
             .party_a = sig_party::from_text("10"), .party_b = sig_party::from_text("20")})}}},
        with_channel::no);
    EXPECT_TRUE(find_facility<fty_event_cc_request_result>(
        coder->decode_list(request.last<sig_event_conn>().facilities)));
    request.send(sig_event_rel{});
    bobs_call.send(sig_event_rel{});
    run_for(2 * ticks_per_second);
    const auto news = coder->decode_list(anna.offer().facilities);
    const auto* possible = find_facility<fty_event_cc_exec_possible>(news);
    ASSERT_TRUE(possible);
    EXPECT_EQ(possible->party_b.number.digits(), "20");
}

// Two SIP endpoints at the same address outside: Carl's phone, and the line to Bob's mobile.
class pbx_stacks_mobile : public pbx_stacks {
protected:
    struct party {
        sip_peer dialog;
        unsigned port;
        sip_sent invite;       // the INVITE that has called this party
        unsigned sends_to = 0; // port in the last SDP that the party has received
        bool ended = false;
        std::string refers_to;

        sip_extra sdp(std::string headers = {}) const {
            return {std::move(headers),
                    sdp_at("192.0.2.66", lib_string("m=audio %u RTP/AVP 8", port))};
        }
    };

    pbx_stacks_mobile() {
        // The side with the higher number decides if both have sent an offer.
        kernel.unique_id_step = 1;
        box.put_user("mob", "8", {"<pseudo type='mobility'/>"});
        box.put_user("bob", "20", {"<fork e164='0171' mobility='mob'/>"});
        box.put_user("line", "0", {"<user type='gw'/>"});
        box.put_user("carl", "30");
        register_played_peer("line", "192.0.2.66");
        register_played_peer("carl", "192.0.2.66:5060");
        played_peer.take_datagrams();
    }

    party& add_party(const char* name) {
        const auto count = static_cast<unsigned>(parties.size());
        return parties.emplace_back(
            sip_peer{.addr = {ip_addr::v4(192, 0, 2, 66), 5060},
                     .own = lib_string("<sip:%s@pbx.example>;tag=p", name),
                     .other = "<sip:20@pbx.example>",
                     .target = "sip:20@pbx.example",
                     .contact = lib_string("<sip:%s@192.0.2.66:5060>", name),
                     .cseq = 100 * count}, // gives each request another branch
            6000 + 1000 * count);
    }
    void send(const std::string& message) {
        played_peer.send_to({b.addr, 5060}, message);
        follow(10);
    }
    void answer(party& who) { send(who.dialog.response(who.invite, 200, who.sdp())); }
    void press(party& who, std::string_view keys) {
        for (const char key : keys)
            send(who.dialog.request(
                "INFO",
                typed("application/dtmf-relay", lib_string("Signal=%c\r\nDuration=100\r\n", key))));
    }
    static bool talk(const party& one, const party& other) {
        return one.sends_to == other.port && other.sends_to == one.port;
    }

    // Lets time pass. Each new call adds a party, which keeps ringing. All other requests are
    // accepted.
    void follow(uint32_t ticks) {
        for (; ticks--; run_for(1))
            for (const auto& datagram : played_peer.take_datagrams())
                take({datagram.data.str()});
    }
    void take(const sip_sent& got) {
        const auto reply = [&](const std::string& text) {
            played_peer.send_to({b.addr, 5060}, text);
        };
        const auto known = std::ranges::find(parties, got.header("Call-ID"),
                                             [](const party& each) { return each.dialog.call_id; });
        if (known == parties.end()) {
            party& called = add_party("line");
            called.dialog.join(called.invite = got);
            return reply(called.dialog.response(got, 100));
        }
        sscanf(got.body().substr(got.body().rfind("m=") + 1).c_str(), "=audio %u",
               &known->sends_to);
        known->ended |= got.kind() == "BYE";
        known->refers_to += got.header("Refer-To");
        if (got.kind() == "200" && got.header("CSeq").ends_with("INVITE")) {
            known->dialog.join(got);
            reply(known->dialog.request("ACK"));
        } else if (!got.data.starts_with("SIP/") && got.kind() != "ACK") {
            reply(known->dialog.response(got, 200,
                                         got.kind() == "INVITE" ? known->sdp() : sip_extra()));
        }
    }

    std::deque<party> parties;
};

TEST_F(pbx_stacks_mobile, media_follow_the_mobile_through_all_its_services) {
    party& carl = add_party("carl");
    send(carl.dialog.request("INVITE", carl.sdp()));
    ASSERT_EQ(parties.size(), 2u);
    party& mobile = parties.back();
    answer(mobile);
    EXPECT_TRUE(talk(carl, mobile));
    EXPECT_EQ(box.user("bob").calls().busy(), 1u);

    press(mobile, "**0555");
    follow(75);
    ASSERT_EQ(parties.size(), 3u);
    party& outside = parties.back();
    send(outside.dialog.response(outside.invite, 183,
                                 outside.sdp("Require: 100rel\r\nRSeq: 1\r\n")));
    EXPECT_EQ(mobile.sends_to, outside.port);
    answer(outside);
    EXPECT_TRUE(talk(outside, mobile));

    carl.sends_to = outside.sends_to = 0;
    press(mobile, "**2");
    EXPECT_TRUE(talk(carl, mobile));
    send(carl.dialog.request("BYE"));
    send(mobile.dialog.request("BYE"));
    follow(150);
    ASSERT_EQ(parties.size(), 4u);
    party& again = parties.back();
    answer(again);
    EXPECT_TRUE(talk(outside, again));
    send(outside.dialog.request("BYE"));
    EXPECT_TRUE(again.ended);
    EXPECT_EQ(box.user("bob").calls().busy(), 0u);
}

TEST_F(pbx_stacks_mobile, it_does_not_ring_for_a_request_for_call_completion) {
    box.put_user("anna", "10");
    app_line& anna = a.add_line(account(a.provider(), "anna", ""));
    const auto coder = anna.sig().create_facility_entity(anna, 0, 0, "FTY", false);
    app_call& request = anna.dial({.cdpn = party_number::from_text("20"),
                                   .sending_complete = true,
                                   .facilities = {{coder->encode(fty_event_cc_request{})}}},
                                  with_channel::no);
    follow(10);
    EXPECT_TRUE(find_facility<fty_event_cc_request_result>(
        coder->decode_list(request.last<sig_event_conn>().facilities)));
    EXPECT_TRUE(parties.empty());
}

// To order a call, the PBX calls Carl's phone and, when it answers, sends it a REFER. The phone
// then places a call of its own, which rings at Bob's mobile.
TEST_F(pbx_stacks_mobile, a_phone_places_the_call_ordered_by_a_client) {
    pbx_client_makecall::place(*box.user("carl").registrations().first(),
                               sig_party::from_text("20"));
    follow(10);
    ASSERT_EQ(parties.size(), 1u);
    party& order = parties.back();
    answer(order);
    EXPECT_TRUE(order.refers_to.starts_with("<sip:20@"));
    party& call = add_party("carl");
    send(call.dialog.request("INVITE", call.sdp()));
    EXPECT_EQ(parties.size(), 3u);
    send(order.dialog.request("NOTIFY",
                              typed("message/sipfrag;version=2.0", "SIP/2.0 200 OK\r\n",
                                    "Event: refer\r\nSubscription-State: terminated\r\n")));
    EXPECT_TRUE(order.ended);
}

TEST_F(pbx_stacks_mobile, a_call_ordered_by_an_application_keeps_its_handle) {
    soap_client app(box.pbx().own_serial(), {.admin = true});
    app.call("Initialize", "<user>carl</user><vx1100/>");
    app.call("UserInitialize", "<session>1</session><user>carl</user>");
    app.call("Poll", "<session>1</session>");
    EXPECT_HAS(app.call("UserCall", "<user>2</user><e164>20</e164>"), "<return>3</return>");
    follow(10);
    ASSERT_EQ(parties.size(), 1u);
    party& order = parties.back();
    answer(order);
    EXPECT_TRUE(order.refers_to.starts_with("<sip:20@")) << order.refers_to;

    party& call = add_party("carl");
    send(call.dialog.request("INVITE", call.sdp()));
    ASSERT_EQ(parties.size(), 3u);
    party& mobile = parties.back();
    send(order.dialog.request("NOTIFY",
                              typed("message/sipfrag;version=2.0", "SIP/2.0 200 OK\r\n",
                                    "Event: refer\r\nSubscription-State: terminated\r\n")));
    EXPECT_TRUE(order.ended);
    answer(mobile);
    EXPECT_TRUE(talk(call, mobile));
    const std::string items = app.call("Poll", "<session>1</session>");
    EXPECT_TRUE(str::contains(items, "<call>3</call>") && str::contains(items, "r-conn")) << items;
    EXPECT_LACKS(items, "<call>4</call>");
    app.call("UserClear", "<call>3</call>");
    follow(10);
    EXPECT_TRUE(call.ended && mobile.ended);
}

TEST_F(pbx_stacks_mobile, it_gets_early_media_from_an_h323_party) {
    app_line& annas_phone = add_phone("anna", "10");
    party& carl = add_party("carl");
    send(carl.dialog.request("INVITE", carl.sdp()));
    party& mobile = parties.back();
    answer(mobile);
    press(mobile, "**10");
    follow(75);

    agreeing_party anna{annas_phone.accept(), 5000};
    const auto agreed_after = [&](event e) {
        anna.sends_to = mobile.sends_to = 0;
        anna.call.send(std::move(e));
        for (int turn = 0; turn < 4; ++turn, follow(5))
            anna.follow();
        return anna.sends_to == mobile.port && mobile.sends_to == anna.port;
    };
    EXPECT_TRUE(agreed_after(sig_event_alert{
        .media = app_media(channels_command::proposal, anna.port), .in_band_info = true}));
    EXPECT_TRUE(agreed_after(sig_event_conn{}));
}

// Anna has called Bob, who transfers her. Both have H.323 phones.
class pbx_stacks_transfer : public pbx_stacks {
protected:
    app_call& bob_answers() {
        app_call& bob = bobs_phone.accept();
        bob.send(sig_event_conn{.media = app_media(channels_command::select, 5000)});
        anna.follow();
        EXPECT_EQ(anna.sends_to, 5000);
        return bob;
    }
    void transfer_to(const char* number) {
        app_call& bob = bob_answers();
        sig_event_facility request;
        request.facilities.add(
            bobs_phone.sig()
                .create_facility_entity(bob, 0, 0, "FTY", false)
                ->encode(fty_event_ct_initiate{.rerouting = party_number::from_text(number)}));
        bob.send(std::move(request));
    }
    void answer_anna(app_line& phone) { // afterwards media pass directly between the two phones
        agreeing_party party{phone.accept(), 7000};
        party.call.send(sig_event_conn{.media = app_media(channels_command::select, party.port)});
        for (int turn = 0; turn < 3; ++turn) {
            anna.follow();
            party.follow();
        }
        EXPECT_EQ(std::tuple(anna.sends_to, party.sends_to), std::tuple(7000, 4000)) << wire();
    }

    app_line& bobs_phone = add_phone("bob", "20");
    agreeing_party anna{add_phone("anna", "10")
                            .dial({.cdpn = party_number::from_text("20"),
                                   .media = app_media(channels_command::proposal, 4000)}),
                        4000};
};

TEST_F(pbx_stacks_transfer, to_a_sip_phone_connects_the_media) {
    box.put_user("carl", "30");
    register_played_peer("carl", "192.0.2.66");
    transfer_to("30");
    const sip_sent invite{played_peer.take_datagrams().back().data.str()};
    played_peer.send_to({b.addr, 5060},
                        sip_peer{.contact = "<sip:carl@192.0.2.66>"}.response(
                            invite, 200, {.body = sdp_at("192.0.2.66", "m=audio 7000 RTP/AVP 8")}));
    anna.follow();
    EXPECT_EQ(anna.sends_to, 7000);
    const sip_sent ack{played_peer.take_datagrams().back().data.str()};
    EXPECT_HAS(ack.body(), "m=audio 4000") << ack.data;
    EXPECT_TRUE(box.user("bob").calls().legs().empty());
}

TEST_F(pbx_stacks_transfer, to_an_h323_phone_connects_the_media) {
    app_line& carls_phone = add_phone("carl", "30");
    transfer_to("30");
    answer_anna(carls_phone);
    EXPECT_TRUE(box.user("bob").calls().legs().empty());
}

TEST_F(pbx_stacks_transfer, by_park_and_pickup_leaves_no_music_playing) {
    const auto music = start_module<modular>("dummysig", "MUSIC", "0 music");
    box.pbx().links().tones = modman::find_interface<signaling>("MUSIC");
    app_line& carls_phone = add_phone("carl", "30");
    bob_answers();
    pbx_connector_api* parked = park(*box.user("bob").calls().legs().front(), box.user("carl"));
    serial_queue_run();
    anna.follow();
    EXPECT_TRUE(parked->links().peer()->state().has(call_flag::hears_music));

    ASSERT_TRUE(move_to_phones(*parked->links().peer(), box.user("carl"), {}));
    serial_queue_run();
    answer_anna(carls_phone);
    EXPECT_EQ(box.pbx().legs().count(), 2u);
}

} // namespace
