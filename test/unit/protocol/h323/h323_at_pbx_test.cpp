// An H.323 phone and a SIP phone at the PBX, with real stacks on all sides.
#include "common/pbx/registrar/voip_interfaces.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/h323/h323_stories.h"
#include "test/unit/rig/pbx_admin_client.h"

using namespace tarv_os;

namespace {

// The PBX is the device `b`. Anna's phone is `a`, and Bob's is a SIP module at 192.0.2.3.
class h323_at_pbx : public testing::Test, public h323_rig {
protected:
    h323_at_pbx() {
        box->pbx().interfaces().add(provider_in(*sip_at_pbx));
        pbx_admin_client admin(*box);
        admin.command("<add><admin pwd='master'/></add>");
        admin.command("<add><user cn='Anna' h323='anna' e164='10' pwd='hers'/></add>");
        admin.command("<add><user cn='Bob' h323='bob' e164='20' pwd='his'/></add>");
    }

    void call(app_line& from, const char* own_number, app_line& to, const char* digits) {
        app_call& caller = from.dial({.cdpn = number(digits),
                                      .sending_complete = true,
                                      .media = app_media(channels_command::proposal, 4000)});
        EXPECT_EQ(to.offer().cgpn.digits(), own_number);
        EXPECT_EQ(first_port_of(to.offer().media), 4000);
        app_call& callee = to.accept();
        callee.send(sig_event_alert{});
        EXPECT_HAS(caller.received(), "SIG_ALERT");
        callee.send(sig_event_conn{.media = app_media(channels_command::select, 5000)});
        EXPECT_HAS(caller.received(), "SIG_CONN");
        EXPECT_EQ(peer_port(caller), 5000);

        caller.send(sig_event_rel{.cause = cause_ie::of(cause_normal)});
        if (str::contains(callee.received(), "SIG_DISC"))
            callee.send(sig_event_rel{});
        for (app_call* side : {&caller, &callee}) {
            side->received_until_release();
            EXPECT_TRUE(side->events.back().is<sig_event_rel>());
            side->close();
        }
    }

    memory_vars vars;
    memory_host& bobs_host = net.add_host("C", ip_addr::v4(192, 0, 2, 3));
    std::unique_ptr<module_entity> sip_at_pbx =
        start_module<module_entity>("sip", "SIP0", "0 B_TCP");
    std::unique_ptr<module_entity> sip_phone = start_module<module_entity>("sip", "SIP1", "0 C");
    std::optional<started_pbx> box{std::in_place, "PBX0", "/mode master /gk-id pbx.example", "",
                                   "B"};
};

TEST_F(h323_at_pbx, an_h323_phone_and_a_sip_phone_call_each_other) {
    app_line& anna = a.add_line(account(a.provider(), "anna", "hers"));
    app_line bob(provider_in(*sip_phone), account(provider_in(*sip_phone), "bob", "his"));
    bob.listen();
    run_for(3 * ticks_per_second);
    EXPECT_EQ(wire(), "GRQ GCF RRQ RCF");
    EXPECT_EQ(hex(anna.last<ras_event_registration_up>().alias), hex(h323_aliases("anna", "10")));
    EXPECT_EQ(bob.received(), "RAS_REGISTRATION_UP");

    call(anna, "10", bob, "20");
    call(bob, "20", anna, "10");
    for (const char* kind : {"h323_call", "h323_channel", "h323_socket", "sip_channel"})
        EXPECT_TRUE(mem_client_count_is(kind, 0)) << kind;

    close_all();
    box.reset();
    serial_queue_run();
    EXPECT_EQ(alive(), "");
}

// Both phones name their codecs before they ring.
TEST_F(h323_at_pbx, a_caller_gets_the_codecs_of_the_phone_that_answers) {
    h323_device desk(net, "D", ip_addr::v4(192, 0, 2, 4));
    h323_device home(net, "E", ip_addr::v4(192, 0, 2, 5));
    app_line& anna = a.add_line(account(a.provider(), "anna", "hers"));
    app_line& at_desk = desk.add_line(account(desk.provider(), "bob", "his"));
    app_line& at_home = home.add_line(account(home.provider(), "bob", "his"));
    for (app_line* line : {&anna, &at_desk, &at_home})
        line->call_options = call_option::h245_tunneling;
    run_for(3 * ticks_per_second);
    anna.dial({.cdpn = number("20"),
               .sending_complete = true,
               .media = app_media(channels_command::proposal)});

    const auto codecs_in = [this](q931_type type) {
        const packet_list h245 = last_element(type).media.h245;
        return h245.empty() ? "none" : hex(h245[0]);
    };
    const call_media answer = app_media(channels_command::select, 5000);
    app_call& answers = at_desk.accept();
    answers.send(sig_event_call_proc{.media = answer});
    const std::string codecs = codecs_in(q931_type::call_proceeding);

    channels others = channels::decode(answer.channels);
    others.coders[0].coder = coder::g711u;
    at_home.accept().send(sig_event_call_proc{
        .media = {.channels = others.encode(), .command = channels_command::select}});
    EXPECT_NE(codecs_in(q931_type::call_proceeding), codecs);

    answers.send(sig_event_conn{.media = answer});
    EXPECT_EQ(codecs_in(q931_type::connect), codecs);
    close_all();
}

TEST_F(h323_at_pbx, a_phone_without_the_password_is_refused) {
    for (const char* password : {"guessed", ""})
        EXPECT_LACKS(a.add_line(account(a.provider(), "anna", password)).received(),
                     "RAS_REGISTRATION_UP");
    EXPECT_EQ(wire(), "GRQ GCF RRQ RRJ RRQ RRJ");
}

// Devices present their certificate instead of a password.
TEST_F(h323_at_pbx, a_certificate_admits_only_the_user_it_names) {
    constexpr const char* device = "0200000a0b0c";
    packet own = h323_aliases("anna"), behind_it = h323_aliases(device), by_number;
    alias_list_put_h323(behind_it, "anna");
    alias_list_put_e164(by_number, "10");
    alias_list_put_h323(by_number, device);
    const struct {
        const char* certificate;
        const packet& names;
        bool admitted;
    } cases[] = {{"anna", own, true},
                 {"IP200-0a-0b-0c", behind_it, false},
                 {"IP200-0a-0b-0c", by_number, false}};
    for (const auto& [certificate, names, admitted] : cases) {
        a.tls.certificate_name = certificate;
        signaling_config config = account(a.provider(), "", "");
        config.alias = names;
        config.options |= voip_option::ras_over_h225 | voip_option::h225_tls;
        EXPECT_EQ(str::contains(a.add_line(config).received(), "RAS_REGISTRATION_UP"), admitted)
            << hex(names);
    }
}

} // namespace
