// The addresses of both sides in an outgoing call, and the destination of requests in a dialog.
#include "common/os/log_events.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/voip/port_identification.h"
#include "common/voip/ras_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/sip_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

sig_event_setup setup_between(const char* calling, const char* called) {
    const sig_party from = sig_party::from_text(calling), to = sig_party::from_text(called);
    return {.cgpn = from.number,
            .cdpn = to.number,
            .sending_complete = true,
            .source_email = from.name,
            .dest_email = to.name,
            .media = app_media(channels_command::proposal)};
}

sig_event_setup with_facility(sig_event_setup setup, event facility) {
    setup.facilities.add(event_to_packet(std::move(facility)));
    return setup;
}

sig_event_setup restricted_call(uint8_t octet3a) {
    sig_event_setup setup = setup_between("200", "100");
    setup.cgpn = party_number(std::array<uint8_t, 3>{0x00, octet3a, '2'});
    return setup;
}

std::string without_tag(const std::string& party) {
    return party.substr(0, party.find(";tag="));
}

TEST(sip_call_address, of_a_call_without_registration) {
    const sig_event_setup numbers = setup_between("200", "100");
    const sig_event_setup named =
        with_facility(numbers, fty_event_name_identification{.name = "Al \"B\""});
    const sig_event_setup placed_by_application = with_facility(
        named, fty_event_ct_complete{.redirection = {numbers.cgpn, {}},
                                     .redirection_info = ucs2_text::from_utf8("cti")});
    const sig_event_setup diverted = with_facility(
        numbers, fty_event_diverting_leg2{.diverting = {party_number::from_text("7")}});
    const sig_event_setup diverted_secretly = with_facility(
        numbers, fty_event_diverting_leg2{.reason = 2,
                                          .diverting = {party_number::from_text("R7")},
                                          .original_called = {party_number::from_text("R8")},
                                          .redirecting_info = "Al",
                                          .original_called_info = "Bo"});
    const struct {
        const char* options;
        sip_option option;
        sig_event_setup setup;
        const char *header, *value;
    } cases[] = {
        {"", {}, named, "", "sip:100@10.0.0.9;user=phone"},
        {"", {}, named, "To", "<sip:100@10.0.0.9;user=phone>"},
        {"", {}, named, "From", R"("Al \"B\"" <sip:200@10.0.0.1;user=phone>)"},
        {"", {}, placed_by_application, "From", R"("Al \"B\"" <sip:200@10.0.0.1;user=phone>)"},
        {"", {}, named, "Contact", "<sip:200@10.0.0.1:5060;user=phone;transport=UDP>"},
        {"", {}, named, "P-Preferred-Identity", R"("Al \"B\"" <sip:200@10.0.0.1;user=phone>)"},
        {"/no-user-param-in-to", {}, numbers, "", "sip:100@10.0.0.9"},
        {"/no-user-param-in-from", {}, numbers, "From", "<sip:200@10.0.0.1>"},
        {"/remote-domain-in-from", {}, numbers, "From", "<sip:200@10.0.0.9;user=phone>"},
        {"/phone-context x", {}, numbers, "To", "<sip:100;phone-context=x@10.0.0.9;user=phone>"},
        {"/prefer-tel-uri", {}, numbers, "", "tel:100"},
        {"/prefer-tel-uri", {}, numbers, "From", "<tel:200>"},
        {"", {}, setup_between("al b", "bo"), "From", "<sip:al%20b@10.0.0.1>"},
        {"", {}, setup_between("al", "bo"), "To", "<sip:bo@10.0.0.9>"},
        {"", {}, setup_between("al", "bo@b.example"), "", "sip:bo@b.example"},
        {"", {}, setup_between("al", "sips:bo@b.example"), "To", "<sips:bo@b.example>"},
        {"", {}, setup_between("al@a.example", "bo"), "P-Preferred-Identity", "<sip:al@a.example>"},
        {"", {}, setup_between("al", ""), "", "sip:10.0.0.9"},
        {"", {}, restricted_call(0xa0), "From", "<sip:anonymous@10.0.0.1>"},
        {"", {}, restricted_call(0xa0), "Contact", "<sip:anonymous@10.0.0.1:5060;transport=UDP>"},
        {"", {}, restricted_call(0xa3), "From", "<sip:gateway@10.0.0.1>"},
        {"/anonymize-host",
         {},
         restricted_call(0xa0),
         "From",
         R"("Anonymous" <sip:anonymous@anonymous.invalid>)"},
        {"", sip_option::first_called_in_to, diverted, "To", "<sip:7@10.0.0.9;user=phone>"},
        {"", sip_option::first_called_in_to, diverted, "", "sip:100@10.0.0.9;user=phone"},
        {"", sip_option::first_called_in_to, diverted_secretly, "To",
         "<sip:100@10.0.0.9;user=phone>"},
        {"", {}, diverted_secretly, "Diversion", "<sip:anonymous@10.0.0.9>;reason=user-busy"},
        {"", {}, diverted_secretly, "History-Info", "<sip:anonymous@10.0.0.9>;index=1"},
    };
    for (const auto& c : cases) {
        sip_gateway_rig rig(c.options, c.option);
        rig.dial(c.setup);
        const sip_sent invite = rig.last("INVITE");
        if (*c.header)
            EXPECT_EQ(without_tag(invite.header(c.header)), c.value) << c.header << c.options;
        else
            EXPECT_EQ(invite.line(), lib_string("INVITE %s SIP/2.0", c.value)) << c.options;
    }
}

TEST(sip_call_address, of_a_call_through_the_registrar) {
    const struct {
        sip_option option;
        const char *from, *identity;
    } cases[] = {
        {{}, R"("Al" <sip:trunk@b.example>)", R"("Al" <sip:200@b.example;user=phone>)"},
        {sip_option::from_number_as_name, R"("200" <sip:trunk@b.example>)", nullptr},
        {sip_option::from_number_as_user, R"("Al" <sip:200@b.example;user=phone>)", nullptr},
        {sip_option::registered_identity, R"("Al" <sip:trunk@b.example>)",
         R"("Al" <sip:trunk@b.example>)"},
    };
    for (const auto& c : cases) {
        sip_rig rig;
        signaling_config config{
            .voip_type = as_reg_gateway, .gk_id = "b.example", .options = option_bits(c.option)};
        alias_list_put_h323(config.alias, "trunk");
        const std::string contact = rig.add_registered(config);

        rig.dial(with_facility(setup_between("200", "100"),
                               fty_event_name_identification{.name = "Al"}));
        const sip_sent invite = rig.last("INVITE");
        EXPECT_EQ(invite.line(), "INVITE sip:100@b.example;user=phone SIP/2.0");
        EXPECT_EQ(without_tag(invite.header("From")), c.from);
        EXPECT_EQ(invite.header("Contact"), contact.substr(0, contact.find('>') + 1));
        EXPECT_EQ(invite.header("P-Preferred-Identity"),
                  c.identity ? c.identity : cases[0].identity);
    }
}

TEST(sip_call_address, a_federation_keeps_the_domains_of_both_sides) {
    sip_rig rig("", sip_protocol::tls);
    rig.net.server = {"10.0.0.9"};
    signaling& federation = rig.add_gateway(sip_option::open_federation);
    rig.provider().set_local_domain(federation, "a.example");
    rig.dial(with_facility(setup_between("al@a.example", "bo@b.example"),
                           fty_event_name_identification{.name = "Al"}));
    const sip_sent invite = rig.last("INVITE");
    EXPECT_EQ(invite.line(), "INVITE sip:bo@b.example SIP/2.0");
    EXPECT_EQ(without_tag(invite.header("From")), R"("Al" <sip:al@a.example>)");

    app_call& circle = rig.dial(setup_between("al@a.example", "bo@A.example"));
    circle.close();
    EXPECT_EQ(circle.received(), "SIG_REL");
}

std::string way_of(const sip_sent& request) {
    std::string way = lib_string("%a:%u %s", request.to.addr, request.to.port, request.line());
    way.erase(way.rfind(' '));
    for (size_t at = 0; (at = request.data.find("\r\nRoute: ", at + 1)) != std::string::npos;)
        way += request.data.substr(at + 8, request.data.find('\r', at + 1) - at - 8);
    return way;
}

TEST(sip_call_address, requests_follow_the_route_set) {
    const struct {
        bool outgoing;
        const char *contact, *record_route, *way;
    } cases[] = {
        {false, "<sip:p@10.0.0.5:5070>", nullptr, "10.0.0.5:5070 BYE sip:p@10.0.0.5:5070"},
        {false, "<sip:p@10.0.0.5>", "<sip:10.0.0.6;lr>, <sip:10.0.0.7;lr>",
         "10.0.0.6:5060 BYE sip:p@10.0.0.5 <sip:10.0.0.6;lr> <sip:10.0.0.7;lr>"},
        {true, "<sip:p@10.0.0.5>", "<sip:10.0.0.6;lr>, <sip:10.0.0.7:5080;lr>",
         "10.0.0.7:5080 BYE sip:p@10.0.0.5 <sip:10.0.0.7:5080;lr> <sip:10.0.0.6;lr>"},
        {false, "<sip:p@10.0.0.5>", "<sip:10.0.0.6>, <sip:10.0.0.7;lr>",
         "10.0.0.6:5060 BYE sip:10.0.0.6 <sip:10.0.0.7;lr> <sip:p@10.0.0.5>"},
        {true, "", nullptr, "10.0.0.9:5060 BYE sip:100@10.0.0.9;user=phone"},
    };
    for (const auto& c : cases) {
        sip_gateway_rig rig;
        rig.peer.contact = c.contact;
        const std::string headers =
            c.record_route ? lib_string("Record-Route: %s\r\n", c.record_route) : "";
        (c.outgoing ? rig.connect_outgoing(headers) : rig.connect_incoming(headers))
            .send(sig_event_rel{});
        EXPECT_EQ(way_of(rig.last("BYE")), c.way);
    }
}

TEST(sip_call_address, a_transferred_call_may_go_to_the_address_in_the_refer) {
    sip_gateway_rig rig("", sip_option::take_refer_to_as_remote_target);
    app_call& first = rig.connect_incoming();
    rig.request("REFER", {"Refer-To: <sip:300@b.example:5070;maddr=10.0.0.7?Subject=x>\r\n"});
    rig.dial(with_facility(setup_between("200", "300"),
                           fty_event_ct_setup{.id = first.last<fty_event_ct_initiate>().id}));
    EXPECT_EQ(way_of(rig.last("INVITE")),
              "10.0.0.7:5070 INVITE sip:300@b.example:5070;maddr=10.0.0.7");
}

// ---- Host names. The cache belongs to the process, so each test uses its own names

TEST(sip_call_address, a_dialled_uri_is_looked_up_and_later_events_wait) {
    sip_rig rig;
    rig.add_started({}); // the interface has no proxy
    app_call& app = rig.dial(setup_between("200", "sip:bo@srv.example"));
    app.send_media(app_media(channels_command::proposal, 4002));
    EXPECT_EQ(rig.dns.asked(), "SRV _sip._udp.srv.example");
    rig.dns.answer(dns_srv{.port = 5090, .target = "host.srv.example"});
    EXPECT_EQ(rig.dns.asked(), "A host.srv.example");
    EXPECT_EQ(app.received(), "");
    rig.dns.answer(dns_a{ip_addr::v4(10, 0, 0, 8)});
    EXPECT_EQ(app.received(), "SIG_SETUP_ACK");
    EXPECT_EQ(way_of(rig.last("INVITE")), "10.0.0.8:5090 INVITE sip:bo@srv.example");
    rig.respond("INVITE", 200, {"", sdp_of_peer()});
    EXPECT_HAS(rig.last("INVITE").body(), "m=audio 4002 ");
}

TEST(sip_call_address, a_lookup_tries_all_names_before_the_call_fails) {
    sip_rig rig("", sip_protocol::tls);
    rig.add_started({}); // the interface has no proxy
    app_call& app = rig.dial(setup_between("200", "sip:bo@none.example"));
    for (const char* query :
         {"SRV _sips._tcp.none.example", "SRV _sipinternaltls._tcp.none.example"}) {
        EXPECT_EQ(rig.dns.asked(), query);
        rig.dns.answer(dns_result::nxdomain);
    }
    EXPECT_EQ(rig.dns.asked(), "A none.example");
    rig.dns.answer(dns_result::local_error);
    app.close();
    EXPECT_EQ(app.last<sig_event_rel>().cause.value(), cause_temporary_failure);
    EXPECT_EQ(rig.log.last<log_event_alarm>().message, "DNS not working");

    rig.dial(setup_between("200", "sip:bo@none.example"));
    rig.dns.answer(dns_result::format_error);
    EXPECT_EQ(rig.log.last<log_event_clear_alarm>().code, 0x7000bu);
}

TEST(sip_call_address, a_release_waits_for_the_lookup_and_nothing_is_sent) {
    sip_rig rig;
    rig.add_started({}); // the interface has no proxy
    sig_event_setup setup = setup_between("200", "sip:bo@late.example");
    app_call& app = rig.dial(setup);
    app.send(sig_event_rel{});
    EXPECT_EQ(app.channel.received(), "");
    rig.dns.answer(dns_srv{.port = 5060, .target = "10.0.0.8"});
    app.close();
    EXPECT_EQ(app.received(), "SIG_REL");
    EXPECT_EQ(rig.sent(), "");

    app_call& no_route = rig.dial(setup_between("200", "100"));
    no_route.close();
    EXPECT_EQ(no_route.last<sig_event_rel>().cause.value(), cause_invalid_number);
}

TEST(sip_call_address, a_call_that_only_identifies_a_port_sends_no_invite) {
    sip_gateway_rig rig;
    app_call& app = rig.dial(port_identification());
    app.close();
    EXPECT_EQ(app.received(), "SIG_REL");
    EXPECT_EQ(rig.sent(), "");
}

TEST(sip_call_address, a_contact_names_a_server_that_has_moved) {
    sip_gateway_rig rig;
    rig.peer.contact = "<sip:p@moving.example>";
    rig.provider().set_proxy(rig.gateway, "moving.example:5060", nullptr, nullptr, nullptr);
    for (const uint8_t host : {9, 8}) {
        EXPECT_EQ(rig.dns.asked(), "A moving.example");
        rig.peer.addr.addr = ip_addr::v4(10, 0, 0, host);
        rig.dns.answer(dns_a{rig.peer.addr.addr});
        rig.connect_outgoing();
        EXPECT_EQ(rig.last("ACK").to.addr, rig.peer.addr.addr);
        rig.pass(70 * ticks_per_second);
    }
}

TEST(sip_call_address, the_host_of_a_contact_is_looked_up_once_per_record_lifetime) {
    sip_gateway_rig rig;
    rig.peer.contact = "<sip:p@contact.example:5070>";
    app_call& first = rig.connect_outgoing();
    rig.dns.answer(dns_result::nxdomain);
    rig.dns.answer(dns_a{ip_addr::v4(10, 0, 0, 8)});
    first.send(sig_event_rel{});
    EXPECT_EQ(way_of(rig.last("BYE")), "10.0.0.8:5070 BYE sip:p@contact.example:5070");

    rig.dns.forget();
    rig.connect_outgoing();
    EXPECT_EQ(rig.dns.received(), "");
    EXPECT_EQ(rig.last("ACK").to.addr, ip_addr::v4(10, 0, 0, 8));

    rig.pass(61 * ticks_per_second);
    rig.connect_outgoing();
    EXPECT_EQ(rig.dns.asked(), "SRV _sip._udp.contact.example");
}

TEST(sip_call_address, calls_go_to_proxies_that_have_not_failed) {
    sip_rig rig;
    auto& gateway = static_cast<sip_signaling&>(rig.add_gateway());
    rig.provider().set_proxy(gateway, "10.0.0.5", "10.0.0.6:5070", nullptr, nullptr);
    rig.pass(ticks_per_second);
    gateway.hosts.set_failed(gateway.hosts.proxies()[0].get_addr(), true);
    for (int i = 0; i < 8; ++i) {
        rig.dial();
        EXPECT_EQ(way_of(rig.last("INVITE")), "10.0.0.6:5070 INVITE sip:100@10.0.0.5;user=phone");
    }
    gateway.hosts.set_failed(gateway.hosts.proxies()[1].get_addr(), true);
    app_call& app = rig.dial();
    app.close();
    EXPECT_EQ(app.last<sig_event_rel>().cause.value(), cause_channel_unavailable);
}

} // namespace
} // namespace tarv_os
