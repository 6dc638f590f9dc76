#include "common/os/log_events.h"
#include "common/protocol/sip/provider/sip_host.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/sip_registrar_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

constexpr ip_addr second_phone = ip_addr::v4(10, 0, 0, 10), intruder = ip_addr::v4(10, 0, 0, 66);

// The list of blocked senders outlives a test, so each blocked sender gets its own address.
ip_addr address_to_block() {
    static uint8_t last = 0;
    return ip_addr::v4(10, 0, 1, ++last);
}

std::string log_lines(const sip_rig& rig) {
    std::string lines;
    for (const event& e : rig.log.events)
        if (const auto* line = e.as<log_event_packet>())
            lines += line->data.str() + "\n";
    return lines;
}

TEST(sip_registrar, a_phone_registers_with_digest_refreshes_and_expires) {
    sip_registrar_rig rig("/log");
    rig.request("REGISTER");
    const auto discovery = rig.gatekeeper.last<ras_event_discovery>();
    EXPECT_EQ(lib_string("%a:%u %u%s", discovery.addr, discovery.port, discovery.own_id,
                         sip_aliases_for_log(discovery.alias)),
              "10.0.0.9:5060 1,NUMBER:100");
    rig.confirm_discovery("secret");
    ASSERT_EQ(rig.sent(), "401");
    EXPECT_EQ(rig.endpoints(), 0u);
    rig.take_challenge(rig.last("401").header("WWW-Authenticate"));

    rig.request("REGISTER", {rig.signature() + "User-Agent: Desk/1.2 (blue)\r\nExpires: 60\r\n"
                                               "Accept: tarvelonics/data\r\n"});
    rig.confirm_discovery("secret");
    const auto asked = rig.gatekeeper.last<ras_event_registration>();
    EXPECT_EQ(asked.product, octets("Desk", 5));
    EXPECT_EQ(asked.version, octets("1.2", 4));
    EXPECT_TRUE(asked.authenticated && asked.v6 && !asked.verify);
    rig.request("REGISTER", {rig.signature()});
    EXPECT_EQ(rig.sent(), "491");

    rig.confirm_registration(7, sip_aliases_of_user("anna"), octets("ab", 2));
    ASSERT_EQ(rig.sent(), "200");
    EXPECT_EQ(rig.last("200").header("Contact"),
              "<sip:100@10.0.0.9>;expires=60;tarv-param=\"YWI=\"");
    EXPECT_EQ(rig.last("200").header("Expires"), "60");
    EXPECT_EQ(rig.last("200").header("P-Alias"), "2,4,anna");
    EXPECT_EQ(rig.gatekeeper.received(), "RAS_DISCOVERY RAS_DISCOVERY RAS_REGISTRATION");

    rig.pass(60 * ticks_per_second);
    rig.request("REGISTER", {rig.signature() + "Expires: 30\r\n"});
    EXPECT_EQ(rig.sent(), "200");
    EXPECT_EQ(rig.last("200").header("Contact"), "<sip:100@10.0.0.9>;expires=30");
    rig.pass(32 * ticks_per_second - 1);
    EXPECT_EQ(rig.gatekeeper.received(), "");
    rig.pass(1);
    EXPECT_EQ(rig.gatekeeper.received(), "RAS_UNREGISTRATION");
    EXPECT_EQ(rig.gatekeeper.last<ras_event_unregistration>().reference, 7u);
    EXPECT_EQ(rig.log.last<log_event_error>().details.str(),
              "<reg_expired aor='sip:100@pbx.example' contact='sip:100@10.0.0.9' />");
    EXPECT_EQ(log_lines(rig),
              "GK 0 DISCOVER-IN(10.0.0.9:5060),DOMAIN=pbx.example,NUMBER:100\n"
              "GK 0 DISCOVER-OK(10.0.0.9:5060),NUMBER:100\n"
              "GK 0 REGISTER-IN(10.0.0.9:5060),NUMBER:100\n"
              "GK 0 REGISTER-REJ(10.0.0.9:5060),NUMBER:100,Reason=Authentication failed\n"
              "GK 0 DISCOVER-IN(10.0.0.9:5060),DOMAIN=pbx.example,NUMBER:100\n"
              "GK 0 DISCOVER-OK(10.0.0.9:5060),NUMBER:100\n"
              "GK 0 REGISTER-IN(10.0.0.9:5060),NUMBER:100\n"
              "GK 0 REGISTER-OK(10.0.0.9:5060),NUMBER:100,NAME:anna\n"
              "GK 0 REGISTRATION-LOST(10.0.0.9:5060),NUMBER:100,NAME:anna\n");
    EXPECT_EQ(rig.endpoints(), 0u);
}

TEST(sip_registrar, a_phone_calls_is_called_and_stays_registered_during_a_call) {
    sip_registrar_rig rig("/keep-active-endpoints");
    rig.admit_with_password(7);
    call_registered(rig, 7);
    ASSERT_EQ(rig.sent(), "INVITE");
    EXPECT_EQ(rig.last("INVITE").to, rig.peer.addr);
    rig.respond("INVITE", 486);
    EXPECT_EQ(rig.sent(), "ACK");

    rig.peer.target = "sip:200@pbx.example";
    rig.peer.other = "<sip:200@pbx.example>";
    rig.request("INVITE", {.body = sdp_of_peer()});
    ASSERT_EQ(rig.sent(), "407");
    rig.request("ACK");
    app_call& app =
        rig.connect_incoming(rig.signature({.method = "INVITE", .header = "Proxy-Authorization"}));
    EXPECT_EQ(rig.listener.last<sig_event_setup>().reference, 7u);

    rig.pass(200 * ticks_per_second);
    EXPECT_EQ(rig.gatekeeper.received(), "");
    rig.request("BYE");
    app.close();
    rig.pass(50 * ticks_per_second);
    EXPECT_EQ(rig.gatekeeper.received(), "RAS_UNREGISTRATION");
    EXPECT_EQ(rig.endpoints(), 0u);
}

TEST(sip_registrar, answers_without_the_call_layer) {
    const struct {
        std::string headers, from, to, contact = "<sip:100@10.0.0.9>";
        std::string answer, header, value;
    } cases[] = {
        {.contact = "", .answer = "200", .header = "Contact"},
        {.headers = "Expires: 0\r\n", .answer = "200", .header = "Contact"},
        {.headers = "Require: 100rel\r\n", .answer = "420"},
        {.headers = "Require: sec-agree\r\n", .answer = "420"},
        {.headers = "Require: sec-agree\r\nSecurity-Client: digest\r\n", .answer = "494"},
        {.contact = "<sip:100@10.0.0.9;transport=tcp>",
         .answer = "302",
         .header = "Contact",
         .value = "<sip:pbx.example;transport=UDP>"},
        {.to = "<sip:pbx.example>", .answer = "400"},
        {.to = "<sip:200@pbx.example>", .answer = "403"},
        {.to = "<sip:100@other.example>", .answer = "403"},
        {.from = "<sip:100@other.example>",
         .to = "<sip:100@OTHER.example>",
         .answer = "404",
         .header = "Warning",
         .value = "Not maintaining bindings for domain"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.headers + c.to + c.contact);
        sip_registrar_rig rig;
        rig.peer.own = c.from.empty() ? rig.peer.own : c.from;
        rig.peer.other = c.to.empty() ? rig.peer.other : c.to;
        rig.peer.contact = c.contact;
        rig.request("REGISTER", {c.headers});
        ASSERT_EQ(rig.sent(), c.answer);
        EXPECT_EQ(rig.last(c.answer).header(c.header), c.value);
        EXPECT_EQ(rig.gatekeeper.received(), "");
        EXPECT_EQ(rig.endpoints(), 0u);
    }
}

TEST(sip_registrar, over_tls_accepts_every_secure_contact) {
    const std::pair<const char*, const char*> cases[] = {
        {"<sip:100@10.0.0.9;transport=tls>", ""},
        {"<sips:100@10.0.0.9>", ""},
        {"<sips:100@10.0.0.9;transport=tcp>", ""},
        {"<sip:100@10.0.0.9;transport=tcp>", "302"},
        {"<sip:100@10.0.0.9>", "302"},
    };
    for (const auto& [contact, answer] : cases) {
        sip_registrar_rig rig("", sip_protocol::tls);
        rig.peer.contact = contact;
        rig.request("REGISTER");
        EXPECT_EQ(rig.sent(), answer) << contact;
    }
}

TEST(sip_registrar, grants_intervals_within_limits) {
    constexpr const char* any = "/accept-any-reg-interval";
    const struct {
        const char *options, *headers, *parameter, *granted;
        unsigned others = 0;
    } cases[] = {
        {"", "", "", "120"},
        {"", "Expires: 10\r\n", "", "30"},
        {"", "", ";expires=45", "45"},
        {"", "Expires: 3600\r\n", ";expires=45", "120"},
        {any, "Expires: 3600\r\n", "", "3600"},
        {any, "Expires: 4294967295\r\n", "", "604800"},
        {"", "Expires: 40\r\n", "", "40", 99},
        {"", "Expires: 40\r\n", "", "140", 100},
    };
    for (const auto& c : cases) {
        sip_registrar_rig rig(c.options);
        for (unsigned n = 1; n <= c.others; ++n) {
            rig.peer = phone_of(std::to_string(n));
            rig.admit(n);
        }
        rig.peer = phone_of("anna");
        rig.peer.contact += c.parameter;
        rig.admit(1000, c.headers);
        EXPECT_EQ(rig.last("200").header("Expires"), c.granted) << c.headers << c.others;
    }
}

TEST(sip_registrar, a_phone_inside_the_device_needs_no_password_and_stays_for_a_day) {
    sip_registrar_rig rig;
    rig.peer = phone_of("100", sip_loopback_addr);
    rig.request("REGISTER");
    rig.confirm_discovery("secret");
    rig.confirm_registration(7);
    rig.pass(86400 * ticks_per_second);
    EXPECT_EQ(rig.gatekeeper.received(), "RAS_DISCOVERY RAS_REGISTRATION");
    rig.pass(2 * ticks_per_second);
    EXPECT_EQ(rig.gatekeeper.received(), "RAS_UNREGISTRATION");
}

TEST(sip_registrar, a_wrong_password_blocks_its_sender_for_twenty_seconds) {
    sip_registrar_rig rig;
    const ip_addr address = address_to_block();
    const auto colleague = rig.peer = phone_of("200", address);
    rig.admit(7);
    rig.peer = phone_of("100", address);
    rig.peer.addr.port = 5070;
    const auto attempt = [&](const std::string& headers) {
        rig.request("REGISTER", {headers});
        if (rig.gatekeeper.received() == "RAS_DISCOVERY")
            rig.confirm_discovery("secret", security_id{5});
        return rig.sent() + "/" + rig.gatekeeper.received();
    };
    EXPECT_EQ(attempt(rig.signature({.nonce = "old"})), "401/");
    rig.take_challenge(rig.last("401").header("WWW-Authenticate"));
    EXPECT_EQ(attempt(rig.signature({.password = "guess"})), "403/RAS_SECURITY_DENIAL");
    EXPECT_EQ(rig.gatekeeper.last<ras_event_security_denial>().id, security_id{5});
    rig.pass(19 * ticks_per_second);
    EXPECT_EQ(attempt(rig.signature()), "/");
    EXPECT_EQ(rig.endpoints(), 1u);
    const auto blocked = std::exchange(rig.peer, colleague); // behind the same router
    EXPECT_EQ(attempt(""), "200/");
    rig.peer = blocked;
    rig.pass(ticks_per_second);
    EXPECT_EQ(attempt(rig.signature()), "/RAS_REGISTRATION");
}

TEST(sip_registrar, the_password_may_be_that_of_an_interface) {
    sip_registrar_rig rig;
    signaling& own = rig.add_interface({.port = 5060,
                                        .voip_type = as_registrar,
                                        .key = rig.provider().protect_password("secret")});
    for (const std::string expected : {"401", ""}) {
        rig.request("REGISTER", {rig.signature()});
        rig.gatekeeper.send(ras_event_discovery_confirm{
            .context = rig.gatekeeper.last<ras_event_discovery>().context,
            .password_holder = reinterpret_cast<context_t>(&own)});
        ASSERT_EQ(rig.sent(), expected);
        rig.take_challenge(rig.last("401").header("WWW-Authenticate"));
    }
    EXPECT_TRUE(rig.gatekeeper.last<ras_event_registration>().authenticated);
}

TEST(sip_registrar, other_requests_are_signed_with_a_name_of_the_phone) {
    sip_registrar_rig rig;
    rig.admit_with_password(7);
    rig.peer.addr.port = 5070; // differs from the registered port
    const auto by = [&](const char* user, const char* header = "Authorization") {
        return rig.signature({.method = "MESSAGE", .user = user, .header = header});
    };
    const std::pair<std::string, const char*> cases[] = {
        {by("100"), "200"},
        {by("%31%30%30"), "200"},
        {by("sip:100@pbx.example"), "200"},
        {by("101"), "401"},
        {by("100") + by("101", "Proxy-Authorization"), "401"},
        {by("101") + by("100", "Proxy-Authorization"), "200"},
        {"Authorization: NTLM realm=\"pbx.example\"\r\n", "401"},
    };
    for (const auto& [headers, answer] : cases) {
        rig.request("MESSAGE", {headers});
        EXPECT_EQ(rig.sent(), answer) << headers;
    }
}

// A wrong password is reported only if the nonce is valid, so every guess needs a new challenge.
TEST(sip_registrar, an_old_nonce_is_stale_but_a_wrong_password_is_wrong) {
    sip_registrar_rig rig;
    rig.admit_with_password(7);
    const std::string former = rig.nonce;
    for (int refresh = 0; refresh < 3; ++refresh) { // before the last refresh, the nonce expires
        rig.pass(101 * ticks_per_second);
        rig.request("REGISTER", {rig.signature()});
    }
    const auto hears_stale = [&](const char* password, const std::string& nonce) {
        rig.request("INVITE",
                    {rig.signature({.method = "INVITE", .password = password, .nonce = nonce}),
                     sdp_of_peer()});
        const std::string challenge = rig.last("407").header("Proxy-Authenticate");
        rig.request("ACK");
        rig.take_challenge(challenge);
        return str::contains(challenge, "stale=true");
    };
    EXPECT_TRUE(hears_stale("secret", former));
    EXPECT_TRUE(hears_stale("guess", former));
    EXPECT_FALSE(hears_stale("guess", rig.nonce));
}

// Without the parameter "stale", a phone would either give up after a restart of the device, or
// send credentials without end.
TEST(sip_registrar, tells_a_phone_if_its_nonce_or_its_password_is_wrong) {
    sip_registrar_rig rig;
    const auto hears_stale = [&](const char* password, const std::string& nonce) {
        rig.request("REGISTER", {rig.signature({.password = password, .nonce = nonce})});
        if (rig.gatekeeper.received() == "RAS_DISCOVERY")
            rig.confirm_discovery("secret");
        return str::contains(rig.last("401").header("WWW-Authenticate"), "stale=true");
    };
    EXPECT_TRUE(hears_stale("secret", "of before"));
    EXPECT_TRUE(hears_stale("guess", "of before"));
    rig.take_challenge(rig.last("401").header("WWW-Authenticate"));
    EXPECT_FALSE(hears_stale("guess", rig.nonce));
    rig.admit_with_password(7);
    rig.request("REGISTER"); // repeats the registration
    EXPECT_EQ(rig.sent(), "200");
    rig.peer.addr.port = 5070;
    EXPECT_TRUE(hears_stale("secret", "of before"));
    EXPECT_FALSE(hears_stale("guess", rig.nonce));
}

TEST(sip_registrar, a_phone_behind_nat_is_reached_at_the_source_of_its_last_refresh) {
    sip_registrar_rig rig;
    const auto register_from = [&](uint16_t port) {
        rig.net.datagram({ip_addr::v4(198, 51, 100, 7), port}, rig.peer.request("REGISTER"));
    };
    register_from(40001);
    rig.confirm_discovery();
    rig.confirm_registration(7);
    register_from(40002);
    call_registered(rig, 7);
    EXPECT_EQ(rig.sent(), "200 200 INVITE");
    EXPECT_EQ(rig.last("INVITE").to, (sip_socket_addr{ip_addr::v4(198, 51, 100, 7), 40002}));
}

TEST(sip_registrar, all_bindings_of_a_user_are_listed_and_removed_together) {
    sip_registrar_rig rig;
    rig.peer = phone_of("anna");
    rig.peer.contact += ";+sip.instance=\"<urn:uuid:1>\"";
    rig.admit(1, "Supported: gruu\r\n");
    rig.peer = phone_of("ben");
    rig.admit(2);
    rig.pass(20 * ticks_per_second);
    rig.peer = phone_of("Anna", second_phone);
    rig.peer.contact += ";+sip.instance=\"<urn:uuid:2>\"";
    rig.admit(3, "Supported: gruu-10\r\n");
    EXPECT_EQ(rig.last("200").header("Contact"),
              "<sip:anna@10.0.0.9>;expires=102;gruu=\"sip:anna@pbx.example;gr=urn:uuid:1\";"
              "+sip.instance=\"urn:uuid:1\", "
              "<sip:Anna@10.0.0.10>;expires=120;"
              "gruu=\"sip:Anna@pbx.example;opaque=urn:uuid:2;gruu\";+sip.instance=\"urn:uuid:2\"");
    rig.request("REGISTER");
    EXPECT_EQ(rig.last("200").header("Contact"),
              "<sip:anna@10.0.0.9>;expires=102, <sip:Anna@10.0.0.10>;expires=120");

    rig.peer.contact = "*";
    rig.request("REGISTER", {"Expires: 0\r\n"});
    EXPECT_EQ(rig.sent(), "200 200");
    EXPECT_EQ(rig.gatekeeper.received(), "RAS_UNREGISTRATION RAS_UNREGISTRATION");
    EXPECT_EQ(rig.endpoints(), 1u);
}

TEST(sip_registrar, a_phone_removes_only_bindings_with_its_own_password) {
    sip_registrar_rig rig;
    rig.admit_with_password(1);
    rig.peer = phone_of("100", second_phone);
    rig.admit_with_password(2, "another");
    const std::string removal = rig.signature({.password = "another"}) + "Expires: 0\r\n";
    const std::string own_contact = std::exchange(rig.peer.contact, "*");
    rig.request("REGISTER", {removal});
    EXPECT_EQ(rig.sent() + rig.gatekeeper.received(), "401");
    rig.peer.contact = own_contact;
    rig.request("REGISTER", {removal});
    EXPECT_EQ(rig.sent(), "200");
    EXPECT_EQ(rig.gatekeeper.last<ras_event_unregistration>().reference, 2u);
    EXPECT_EQ(rig.endpoints(), 1u);
}

// The gateway calls for a party outside, whom it names in From.
TEST(sip_registrar, a_gateway_registers_each_user_with_the_same_contact) {
    sip_registrar_rig rig;
    for (const context_t user : {100, 101}) {
        rig.peer = phone_of(std::to_string(user));
        rig.peer.contact = "<sip:gw@10.0.0.9>";
        rig.nonce.clear();
        rig.admit_with_password(user, std::to_string(user).c_str());
    }
    const sip_peer registering = rig.peer;
    rig.peer.own = "<sip:0711@pbx.example>;tag=p";
    rig.peer.target = "sip:200@pbx.example";
    rig.request("INVITE", {rig.signature({.method = "INVITE",
                                          .user = "101",
                                          .password = "101",
                                          .header = "Proxy-Authorization"}),
                           sdp_of_peer()});
    EXPECT_EQ(rig.listener.last<sig_event_setup>().reference, 101u);

    rig.peer = registering;
    rig.request("REGISTER", {"Expires: 0\r\n"});
    EXPECT_EQ(rig.gatekeeper.last<ras_event_unregistration>().reference, 101u);
    EXPECT_EQ(rig.endpoints(), 1u);
}

TEST(sip_registrar, a_long_list_of_bindings_omits_whole_entries_but_never_the_senders) {
    sip_registrar_rig rig;
    for (uint8_t n = 1; n <= 200; ++n) {
        rig.peer = phone_of("100", ip_addr::v4(10, 0, 2, n));
        rig.admit(n);
    }
    const std::string listed = rig.last("200").header("Contact");
    EXPECT_TRUE(listed.starts_with("<sip:100@10.0.2.1>;expires=122, <")) << listed;
    EXPECT_TRUE(listed.ends_with(";expires=122, <sip:100@10.0.2.200>;expires=160")) << listed;
    EXPECT_GT(listed.size(), 3000u);
}

TEST(sip_registrar, a_refused_discovery_goes_to_the_next_registrar) {
    const ras_event_discovery_reject plain{.info = "Unknown \"user\""};
    const ras_event_discovery_reject pointing{.addr = ip_addr::v4(10, 0, 0, 3),
                                              .name = ucs2_text(u"east")};
    const struct {
        ras_event_discovery_reject first, second;
        std::string answer, header, value, next_attempt;
    } cases[] = {
        {plain, plain, "404", "Warning", "399 pbx.example \"Unknown \\\"user\\\"\"", ""},
        {pointing, plain, "302", "Contact", "<sip:100@pbx.example;phys=east;maddr=10.0.0.3>",
         "RAS_DISCOVERY"},
    };
    for (auto c : cases) {
        sip_registrar_rig rig;
        event_recorder<> other;
        rig.add_registrar(other, "other.example");
        rig.peer = phone_of("100", address_to_block());
        rig.request("REGISTER");
        c.first.context = rig.gatekeeper.last<ras_event_discovery>().context;
        rig.gatekeeper.send(c.first);
        rig.confirm_discovery(); // this confirm comes too late
        EXPECT_EQ(rig.sent() + rig.gatekeeper.received(), "RAS_DISCOVERY");
        c.second.context = other.last<ras_event_discovery>().context;
        other.send(c.second);
        ASSERT_EQ(rig.sent(), c.answer);
        EXPECT_EQ(rig.last(c.answer).header(c.header), c.value);
        EXPECT_EQ(rig.endpoints(), 0u);
        rig.request("REGISTER");
        EXPECT_EQ(rig.gatekeeper.received(), c.next_attempt);
    }
}

TEST(sip_registrar, a_refused_registration_is_answered_with_its_reason) {
    const struct {
        ras_event_registration_reject reject;
        std::string answer, header, value;
        bool second_registrar = false;
    } cases[] = {
        {{.addr = ip_addr::v4(10, 0, 0, 3), .name = ucs2_text(u"east")},
         "302",
         "Contact",
         "<sip:100@pbx.example;phys=east;maddr=10.0.0.3>"},
        {{.reason = 260}, "486", "Warning", "", true},
        {{.info = "No license"}, "503", "Warning", "399 pbx.example \"No license\""},
        {{.info = "No license"}, "", "", "", true},
    };
    for (auto c : cases) {
        sip_registrar_rig rig;
        event_recorder<> other;
        if (c.second_registrar)
            rig.add_registrar(other, "");
        rig.request("REGISTER");
        rig.confirm_discovery();
        c.reject.context = rig.gatekeeper.last<ras_event_registration>().context;
        rig.gatekeeper.send(c.reject);
        ASSERT_EQ(rig.sent(), c.answer);
        EXPECT_EQ(other.received(), c.answer.empty() ? "RAS_DISCOVERY" : "");
        EXPECT_EQ(rig.endpoints(), c.answer.empty());
        EXPECT_EQ(c.answer.empty() ? "" : rig.last(c.answer).header(c.header), c.value);
    }
}

TEST(sip_registrar, a_phone_without_the_domain_finds_it_by_address_or_multicast) {
    for (const std::string domain : {"10.0.0.1", "224.0.1.75", "sip.mcast.net"}) {
        sip_registrar_rig rig;
        rig.gatekeeper.send(ras_event_set_gk_id{"new.example"});
        rig.peer.own = rig.peer.other = "<sip:anna@" + domain + ">";
        rig.request("REGISTER");
        EXPECT_FALSE(rig.gatekeeper.last<ras_event_discovery>().own_id);
        rig.confirm_discovery();
        if (domain == "sip.mcast.net")
            EXPECT_EQ(rig.last("302").header("Contact"), "<sip:anna@new.example>");
        else
            EXPECT_EQ(rig.gatekeeper.received(), "RAS_DISCOVERY RAS_REGISTRATION");
    }
}

TEST(sip_registrar, a_phone_finds_an_international_or_long_domain) {
    struct {
        const char* domain;
        std::string written_by_phone; // an international domain is written in ASCII
    } const cases[] = {
        {"b\xc3\xbcro.example", "xn--bro-hoa.example"},
        {"telephone.northern-towns.example.org", "telephone.northern-towns.example.org"},
    };
    for (const auto& c : cases) {
        sip_registrar_rig rig;
        rig.gatekeeper.send(ras_event_set_gk_id{c.domain});
        rig.peer.own = rig.peer.other = "<sip:anna@" + c.written_by_phone + ">";
        rig.request("REGISTER");
        EXPECT_TRUE(rig.gatekeeper.last<ras_event_discovery>().own_id) << c.domain;
    }
}

TEST(sip_registrar, the_call_layer_verifies_and_removes_its_phones) {
    sip_registrar_rig rig("/log");
    rig.admit(1);
    rig.peer = phone_of("101", second_phone);
    rig.admit(2);

    rig.gatekeeper.send(ras_event_registration_verify{.addr = second_phone});
    ASSERT_EQ(rig.gatekeeper.received(), "RAS_REGISTRATION");
    const auto asked = rig.gatekeeper.last<ras_event_registration>();
    EXPECT_TRUE(asked.verify && asked.refreshed == 2 && asked.addr == second_phone);
    rig.confirm_registration(2, sip_aliases_of_user("ben"));
    EXPECT_EQ(rig.log.last<log_event_packet>().data.str(),
              "GK 0 UNREGISTER-OUT(10.0.0.10:5060),NUMBER:101,NAME:ben,Reason=Alias changed");
    rig.request("REGISTER");
    EXPECT_EQ(rig.sent(), "200");
    EXPECT_HAS(rig.last("200").data, "P-Alias: 2,3,ben\r\n");

    rig.gatekeeper.send(ras_event_registration_verify{});
    EXPECT_EQ(rig.gatekeeper.received(), "RAS_REGISTRATION RAS_REGISTRATION");
    rig.gatekeeper.send(ras_event_registration_reject{
        .context = rig.gatekeeper.last<ras_event_registration>().context, .verify = true});
    EXPECT_EQ(rig.gatekeeper.last<ras_event_unregistration>().reference, 2u);

    for (const uint16_t port : {5062, 5060}) {
        EXPECT_EQ(rig.endpoints(), 1u);
        rig.gatekeeper.send(ras_event_registration_verify{
            .addr = phone_of("100").addr.addr, .port = port, .unregister = true});
    }
    EXPECT_EQ(rig.endpoints(), 0u);
}

TEST(sip_registrar, a_refresh_with_new_software_is_no_new_registration) {
    sip_registrar_rig rig;
    rig.admit(7, "User-Agent: Phone/1.0\r\n");
    rig.request("REGISTER", {"User-Agent: Phone/2.0\r\n"});
    EXPECT_EQ(rig.gatekeeper.received(), "");
}

TEST(sip_registrar, its_endpoints_end_with_it_or_with_the_module) {
    for (const bool whole_module : {false, true}) {
        sip_registrar_rig rig;
        rig.admit(1);
        call_registered(rig, 1);
        rig.peer = phone_of("101", second_phone);
        rig.request("REGISTER");
        std::ignore = rig.gatekeeper.received();
        if (whole_module)
            rig.admin.send(module_event_stop{3});
        else
            rig.gatekeeper.send(ras_event_stop{});
        rig.confirm_discovery();
        EXPECT_EQ(rig.gatekeeper.received(),
                  whole_module ? "RAS_UNREGISTRATION" : "RAS_UNREGISTRATION RAS_STOP_COMPLETE");
        EXPECT_EQ(rig.calls.back().channel.received(), "PH-DEACTIVATE");
        EXPECT_EQ(rig.endpoints(), 0u);
        EXPECT_TRUE(mem_client_count_is("sip_registrar", whole_module));
        rig.request("REGISTER");
        EXPECT_EQ(rig.sent(), whole_module ? "INVITE 503" : "INVITE 404");
    }
}

TEST(sip_registrar, the_host_of_a_contact_is_looked_up_before_the_answer) {
    const struct {
        std::string host, port;
        std::optional<dns_data> server, address;
        std::string second_query;
        sip_socket_addr reached;
    } cases[] = {
        {"a.phones.example",
         "",
         dns_srv{.port = 5070, .target = "t.phones.example"},
         dns_a{second_phone},
         "A t.phones.example",
         {second_phone, 5070}},
        {"b.phones.example",
         ":5072",
         {},
         dns_a{second_phone},
         "A b.phones.example",
         {second_phone, 5072}},
        {"c.phones.example", "", {}, {}, "A c.phones.example", phone_of("100").addr},
    };
    for (const auto& c : cases) {
        sip_registrar_rig rig;
        const auto answer = [&](const std::optional<dns_data>& record) {
            EXPECT_EQ(rig.sent(), "");
            const std::string query = rig.dns.asked();
            record ? rig.dns.answer(*record) : rig.dns.answer(dns_result::nxdomain);
            return query;
        };
        rig.peer.contact = "<sip:100@" + c.host + c.port + ">";
        rig.admit(7);
        EXPECT_EQ(answer(c.server), "SRV _sip._udp." + c.host);
        EXPECT_EQ(answer(c.address), c.second_query);
        EXPECT_EQ(rig.sent(), "200");
        call_registered(rig, 7);
        EXPECT_EQ(rig.last("INVITE").to, c.reached);
    }
}

TEST(sip_registrar, a_phone_that_hangs_up_before_its_offer_is_answered_leaves_no_objects) {
    sip_registrar_rig rig("", sip_protocol::tcp);
    rig.peer.contact = "<sip:100@10.0.0.9;transport=tcp>";
    rig.admit(7);
    app_call& app = rig.dial({.cdpn = party_number::from_text("100"),
                              .reference = 7,
                              .media = app_media(channels_command::request)});
    rig.peer.join(rig.last("INVITE"));
    rig.respond("INVITE", 200, {"", sdp_of_peer()});
    rig.request("BYE");
    EXPECT_TRUE(app.received_until_release().ends_with("SIG_REL"));
    app.close();
    rig.pass(32 * ticks_per_second);
    EXPECT_EQ(rig.endpoints(), 1u);
    EXPECT_TRUE(mem_client_count_is("sip_tac_invite", 0));
}

TEST(sip_registrar, a_phone_gets_the_end_of_its_call_when_its_registration_ends) {
    const std::function<void(sip_registrar_rig&)> endings[] = {
        [](sip_registrar_rig& rig) { rig.request("REGISTER", {"Expires: 0\r\n"}); },
        [](sip_registrar_rig& rig) { rig.pass(122 * ticks_per_second); },
        [](sip_registrar_rig& rig) { // after a change of the call layer's settings
            rig.gatekeeper.send(ras_event_registration_verify{});
            rig.gatekeeper.send(ras_event_registration_reject{
                .context = rig.gatekeeper.last<ras_event_registration>().context, .verify = true});
        }};
    for (const auto& registration_ends : endings)
        for (const bool answers : {false, true}) {
            sip_registrar_rig rig;
            rig.admit(7);
            call_registered(rig, 7);
            rig.respond("INVITE", answers ? 200 : 180, {"", answers ? sdp_of_peer() : ""});
            std::ignore = rig.sent();
            registration_ends(rig);
            EXPECT_TRUE(rig.sent().ends_with(answers ? "BYE" : "CANCEL"));
            app_call& app = rig.calls.back();
            std::ignore = app.received_until_release();
            EXPECT_EQ(app.last<sig_event_rel>().cause.is(cause_subscriber_absent), !answers);
            app.close();
            rig.pass(ticks_per_second);
            EXPECT_EQ(rig.sent(), answers ? "BYE" : "CANCEL"); // the first may be lost
        }
}

TEST(sip_registrar, a_phone_that_logs_out_has_not_received_an_unanswered_text_message) {
    sip_registrar_rig rig;
    rig.admit(7);
    app_call& message = rig.new_control_call();
    message.send(sig_event_setup{
        .cdpn = party_number::from_text("100"),
        .facilities = {{event_to_packet(fty_event_tarvelonics_message{.data = packet("hi")})}},
        .reference = 7});
    EXPECT_TRUE(rig.sent().ends_with("MESSAGE"));
    rig.request("REGISTER", {"Expires: 0\r\n"});
    EXPECT_EQ(message.last<sig_event_rel>().cause.value(), cause_subscriber_absent);
}

TEST(sip_registrar, a_phone_that_has_restarted_is_asked_for_its_call) {
    sip_registrar_rig rig;
    rig.admit(7);
    sip_peer registering = rig.peer;
    call_registered(rig, 7);
    rig.peer.join(rig.last("INVITE"));
    rig.respond("INVITE", 200, {"", sdp_of_peer()});
    std::ignore = rig.sent();
    for (const std::string call_id : {registering.call_id.c_str(), "second", "third"}) {
        const bool has_restarted = std::exchange(registering.call_id, call_id) != call_id;
        std::swap(rig.peer, registering);
        rig.request("REGISTER");
        std::swap(rig.peer, registering);
        rig.pass(4 * ticks_per_second);
        EXPECT_EQ(rig.sent(), has_restarted ? "200 INVITE" : "200");
        if (call_id == "second")
            rig.respond("INVITE", 200, {"", sdp_of_peer()});
        std::ignore = rig.sent();
    }
    app_call& app = rig.calls.back();
    std::ignore = app.received();
    rig.respond("INVITE", 481);
    EXPECT_EQ(app.received(), "SIG_DISC");
}

TEST(sip_registrar, phones_learn_a_new_address_of_this_system) {
    sip_registrar_rig rig;
    rig.admit(7);
    rig.net.own_addr = ip_addr::v4(10, 0, 0, 2);
    rig.request("REGISTER");
    call_registered(rig, 7);
    EXPECT_HAS(rig.last("INVITE").header("Contact"), "@10.0.0.2:5060");
}

TEST(sip_registrar, a_phone_that_always_uses_a_new_call_id_is_not_asked_for_its_call) {
    sip_registrar_rig rig;
    sip_peer registering = rig.peer;
    rig.admit(7);
    call_registered(rig, 7);
    rig.respond("INVITE", 200, {"", sdp_of_peer()});
    std::ignore = rig.sent();
    for (const char* call_id : {"second", "third"}) {
        registering.call_id = call_id;
        const std::string request = registering.request("REGISTER");
        for (int copies = 0; copies < 2; ++copies) // the first 200 was late
            rig.receive(request);
        rig.pass(4 * ticks_per_second);
        EXPECT_EQ(rig.sent(), "200 200");
    }
}

// The second phone would answer 481, which would end the call of the first.
TEST(sip_registrar, phones_at_two_places_with_the_same_private_address_keep_their_calls) {
    sip_registrar_rig rig;
    sip_peer at_home = phone_of("100", ip_addr::v4(192, 168, 178, 20)), at_work = at_home;
    at_work.call_id = "another";
    const auto register_from = [&](const sip_peer& phone, uint8_t router) {
        rig.peer = phone;
        const std::string request = rig.peer.request("REGISTER"); // its Via has the private address
        rig.peer.addr.addr = ip_addr::v4(203, 0, 113, router);
        rig.receive(request);
    };
    register_from(at_home, 1);
    rig.confirm_discovery();
    rig.confirm_registration(7);
    call_registered(rig, 7);
    rig.respond("INVITE", 200, {"", sdp_of_peer()});
    std::ignore = rig.sent();
    register_from(at_home, 1);
    register_from(at_work, 2);
    rig.pass(4 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "200 200");
}

TEST(sip_registrar, over_tcp_a_phone_names_the_transport_and_keeps_its_connection) {
    sip_registrar_rig rig("", sip_protocol::tcp);
    rig.peer.addr.port = 40001;
    rig.request("REGISTER");
    EXPECT_EQ(rig.last("302").header("Contact"), "<sip:pbx.example;transport=TCP>");
    rig.peer.contact = "<sip:100@10.0.0.9;transport=tcp>";
    rig.admit(7);
    call_registered(rig, 7);
    EXPECT_EQ(rig.last("INVITE").to, rig.peer.addr);
    rig.peer.contact = "*";
    rig.request("REGISTER", {"Expires: 0\r\n"});
    EXPECT_EQ(rig.gatekeeper.received(), "RAS_UNREGISTRATION");
}

// The connection may belong to a proxy for a thousand phones, which all register again after a
// restart.
TEST(sip_registrar, a_connection_with_phones_may_read_slowly) {
    sip_registrar_rig rig("", sip_protocol::tcp);
    rig.peer.contact = "<sip:100@10.0.0.9;transport=tcp>";
    rig.admit(7);
    const serial_ptr<fake_socket> connection = rig.net.newest;
    connection->reads = false;
    for (int i = 0; i < 1500; ++i)
        rig.request("REGISTER");
    EXPECT_TRUE(connection);
}

TEST(sip_registrar, over_tcp_a_phone_that_reconnects_during_a_call_is_reached) {
    sip_registrar_rig rig("", sip_protocol::tcp);
    rig.peer.contact = "<sip:100@10.0.0.9;transport=tcp>";
    rig.admit(7);
    app_call& app = rig.dial({.cdpn = party_number::from_text("100"),
                              .reference = 7,
                              .media = app_media(channels_command::proposal)});
    rig.peer.join(rig.last("INVITE"));
    rig.respond("INVITE", 200, {"", sdp_of_peer()});

    rig.peer.addr = {ip_addr::v4(10, 0, 0, 10), 40002};
    rig.peer.contact = "<sip:100@10.0.0.10;transport=tcp>";
    rig.net.connect(rig.peer.addr);
    rig.request("INVITE", {.body = sdp_of_peer()});
    rig.request("ACK");
    app.send(sig_event_rel{.cause = cause_ie::of(cause_normal)});
    EXPECT_EQ(rig.last("BYE").to, rig.peer.addr);
}

// The Contact contains a GRUU, which has no address of the phone.
TEST(sip_registrar, a_phone_with_a_gruu_is_reached_at_its_last_address) {
    const ip_addr places[] = {ip_addr::v4(10, 0, 0, 9), ip_addr::v4(10, 0, 0, 10),
                              ip_addr::v4(10, 0, 0, 11)};
    for (const std::string domain : {"pbx.example", "10.0.0.1"}) {
        SCOPED_TRACE(domain);
        sip_registrar_rig rig;
        for (context_t handle : {1, 2}) { // the phone moves from the first address to the second
            rig.peer = phone_of("100", places[handle - 1]);
            rig.peer.other = "<sip:100@" + domain + ">";
            rig.peer.own = rig.peer.other + ";tag=p";
            rig.peer.contact += ";+sip.instance=\"<urn:uuid:1>\"";
            rig.admit(handle, "Supported: gruu\r\n");
        }
        rig.peer.contact = "<sip:100@" + domain + ";gr=urn:uuid:1>";
        app_call& app = rig.connect_incoming();
        for (const bool moves : {false, true}) {
            if (moves) {
                rig.peer.addr.addr = places[2];
                rig.request("INVITE", {.body = sdp_of_peer()});
                rig.request("ACK");
            }
            app.send_facility(fty_event_hold_notify{});
            EXPECT_EQ(rig.last("INVITE").to, rig.peer.addr);
            rig.respond("INVITE", 200, {"", sdp_of_peer()});
            app.send_facility(fty_event_retrieve_notify{});
            rig.respond("INVITE", 200, {"", sdp_of_peer()});
        }
    }
}

TEST(sip_registrar, two_phones_of_a_user_with_gruus_behind_one_router_both_ring) {
    sip_registrar_rig rig;
    const ip_addr router = ip_addr::v4(203, 0, 113, 1);
    for (const uint16_t port : {40001, 40002}) {
        rig.peer = phone_of("100", ip_addr::v4(192, 168, 1, static_cast<uint8_t>(port)));
        rig.peer.contact += lib_string(";+sip.instance=\"<urn:uuid:%u>\"", port);
        rig.net.datagram({router, port}, rig.peer.request("REGISTER", {"Supported: gruu\r\n"}));
        rig.confirm_discovery();
        rig.confirm_registration(port);
    }
    rig.peer.call_id = "call";
    rig.peer.contact = "<sip:100@pbx.example;gr=urn:uuid:40002>";
    const ip_addr next_day = ip_addr::v4(203, 0, 113, 2); // the provider has changed the address
    rig.net.datagram({next_day, 50002}, rig.peer.request("INVITE", {.body = sdp_of_peer()}));
    EXPECT_EQ(rig.listener.last<sig_event_setup>().reference, 40002u);
    call_registered(rig, 40001);
    EXPECT_EQ(rig.last("INVITE").to.port, 40001);
}

TEST(sip_registrar, a_phone_that_changes_its_address_during_a_call_can_return) {
    sip_registrar_rig rig;
    sip_peer before = rig.peer;
    rig.admit(7);
    const auto dial = [&]() -> app_call& {
        return rig.dial({.cdpn = party_number::from_text("100"),
                         .reference = 7,
                         .media = app_media(channels_command::proposal)});
    };
    app_call& app = dial();
    rig.peer.join(rig.last("INVITE"));
    rig.respond("INVITE", 200, {"", sdp_of_peer()});
    rig.peer.addr.addr = ip_addr::v4(10, 0, 0, 10);
    rig.peer.contact = "<sip:100@10.0.0.10>";
    rig.request("INVITE", {.body = sdp_of_peer()});
    rig.request("ACK");
    rig.peer = phone_of("100", rig.peer.addr.addr);
    rig.pass(60 * ticks_per_second);
    rig.admit(8);
    rig.pass(70 * ticks_per_second); // the first registration ends after 122 seconds
    std::swap(rig.peer, before);
    rig.request("REGISTER"); // the phone can still be reached at its old address
    std::swap(rig.peer, before);
    app.send(sig_event_rel{});
    EXPECT_EQ(rig.last("BYE").to, rig.peer.addr);
    rig.respond("BYE", 200);

    rig.peer = before;
    rig.request("REGISTER");
    dial();
    EXPECT_EQ(rig.last("INVITE").to, before.addr);
}

// A laptop is carried from the office's WLAN to mobile data.
TEST(sip_registrar, a_phone_that_moves_behind_a_nat_keeps_its_call) {
    sip_registrar_rig rig;
    rig.admit(7);
    app_call& app = rig.connect_incoming();
    const sip_socket_addr outside{ip_addr::v4(198, 51, 100, 7), 40001};
    sip_peer registering = phone_of("100", ip_addr::v4(192, 168, 1, 5));
    rig.peer.addr = registering.addr;
    rig.peer.contact = registering.contact;
    rig.net.datagram(outside, rig.peer.request("INVITE", {.body = sdp_of_peer()}));
    rig.net.datagram(outside, rig.peer.request("ACK"));
    rig.pass(60 * ticks_per_second);
    rig.net.datagram(outside, registering.request("REGISTER"));
    rig.confirm_discovery();
    rig.confirm_registration(8);
    rig.pass(70 * ticks_per_second); // the first registration ends after 122 seconds
    app.send(sig_event_rel{});
    EXPECT_EQ(rig.last("BYE").to, outside);
}

TEST(sip_registrar, an_update_without_password_does_not_divert_the_calls_of_a_phone) {
    sip_registrar_rig rig;
    rig.admit_with_password(7);
    rig.connect_incoming(rig.signature({.method = "INVITE", .header = "Proxy-Authorization"}));
    sip_peer thief = rig.peer; // in the same network, or with a forged source address
    thief.contact = lib_string("<sip:100@%a>", intruder);
    rig.receive(thief.request("UPDATE", {.body = sdp_of_peer()}));
    call_registered(rig, 7);
    EXPECT_EQ(rig.last("INVITE").to, rig.peer.addr);
}

// A laptop is carried to the canteen and back. At home, it registers only after its last
// registration has ended.
TEST(sip_registrar, a_phone_that_has_moved_and_renews_its_subscription_is_notified_there) {
    sip_registrar_rig rig;
    sip_peer watching = rig.peer;
    watching.call_id = "watching";
    int version = -1;
    const struct {
        uint8_t host;
        bool is_known;
        uint32_t seconds; // until the phone moves on
    } places[] = {{9, false, 60}, {10, false, 30}, {9, true, 200}, {11, false, 1}};
    for (const auto& [host, is_known, seconds] : places) {
        SCOPED_TRACE(int{host});
        rig.peer = phone_of("100", ip_addr::v4(10, 0, 0, host));
        if (is_known)
            rig.request("REGISTER");
        else
            rig.admit(host);
        std::ignore = rig.sent();
        watching.addr = rig.peer.addr;
        watching.contact = rig.peer.contact;
        rig.receive(watching.request("SUBSCRIBE", {"Event: dialog\r\n"}));
        rig.accept().send(sig_event_conn{});
        ASSERT_EQ(rig.sent(), "100 200 NOTIFY");
        EXPECT_EQ(rig.last("NOTIFY").to, rig.peer.addr);
        EXPECT_TRUE(mem_client_count_is("sip_subscription", 1));
        const std::string document = rig.last("NOTIFY").body();
        const std::string_view attribute = " version='";
        const int newer =
            std::atoi(document.substr(document.rfind(attribute) + attribute.size()).c_str());
        EXPECT_LT(std::exchange(version, newer), newer); // phones ignore a lower version
        watching.other = rig.last("NOTIFY").header("From");
        rig.respond("NOTIFY", 200);
        rig.pass(seconds * ticks_per_second);
    }
}

// The phone learns its public address from our responses. Over a new connection, some phones name
// their private address first.
TEST(sip_registrar, a_phone_whose_nat_changes_its_port_keeps_its_call_and_registration) {
    sip_registrar_rig rig;
    sip_peer registering = rig.peer;
    const auto register_at = [&](uint16_t port, const std::string& contact,
                                 const std::string& expires = {}) {
        registering.addr = {ip_addr::v4(198, 51, 100, 7), port};
        registering.contact = "<sip:100@" + contact + ">";
        rig.net.datagram(registering.addr, registering.request("REGISTER", {expires}));
    };
    register_at(40001, "198.51.100.7:40001");
    rig.confirm_discovery();
    rig.confirm_registration(7);
    call_registered(rig, 7);
    rig.peer = registering;
    rig.peer.join(rig.last("INVITE"));
    rig.respond("INVITE", 200, {"", sdp_of_peer()});
    app_call& talking = rig.calls.back();
    std::string former = "198.51.100.7:40001";
    for (const auto& [port, contact] : {std::pair(40002, "198.51.100.7:40002"),
                                        {40003, "192.168.1.5:5071"},
                                        {40003, "198.51.100.7:40003"},
                                        {40004, "192.168.1.5:5072"},
                                        {40005, "198.51.100.7:40004"},
                                        {40005, "198.51.100.7:40005"}}) {
        register_at(port, contact);
        EXPECT_EQ(rig.last("200").header("Contact"),
                  lib_string("<sip:100@%s>;expires=120", contact));
        register_at(port, std::exchange(former, contact), "Expires: 0\r\n");
        call_registered(rig, 7);
        EXPECT_EQ(rig.last("INVITE").to, registering.addr);
        rig.pass(100 * ticks_per_second);
    }
    talking.send(sig_event_rel{});
    EXPECT_EQ(rig.last("BYE").to, registering.addr);
}

// Another device behind the same NAT may know the Call-ID.
TEST(sip_registrar, a_registration_moves_to_another_port_only_with_the_password) {
    sip_registrar_rig rig;
    rig.admit_with_password(7);
    const sip_peer before = rig.peer;
    rig.peer.addr.port = 5070;
    rig.peer.contact = "<sip:100@10.0.0.9:5070>";
    rig.request("REGISTER");
    ASSERT_EQ(rig.sent(), "401");
    rig.take_challenge(rig.last("401").header("WWW-Authenticate"));
    call_registered(rig, 7);
    EXPECT_EQ(rig.last("INVITE").to, before.addr);
    rig.request("REGISTER", {rig.signature()});
    call_registered(rig, 7);
    EXPECT_EQ(rig.last("INVITE").to, rig.peer.addr);
}

TEST(sip_registrar, phones_with_the_same_call_id_and_two_contacts_of_a_phone_stay_registered) {
    sip_registrar_rig rig;
    context_t handle = 0;
    for (const auto& [addr, contact] : {std::pair(rig.peer.addr.addr, "<sip:100@10.0.0.9>"),
                                        {rig.peer.addr.addr, "<sip:100@10.0.0.9:5070>"},
                                        {second_phone, "<sip:100@10.0.0.10>"}}) {
        rig.peer.addr.addr = addr;
        rig.peer.contact = contact;
        rig.admit(++handle);
    }
    rig.peer.addr.port = 5080; // a script plays another phone with a copy of the last REGISTER
    rig.peer.contact = "<sip:100@10.0.0.10:5080>";
    --rig.peer.cseq;
    rig.admit(++handle);
    EXPECT_EQ(rig.endpoints(), 4u);
    call_registered(rig, 1);
    EXPECT_EQ(rig.last("INVITE").to, (sip_socket_addr{ip_addr::v4(10, 0, 0, 9), 5060}));
}

TEST(sip_federation, a_caller_proves_its_domain_by_certificate_or_dns) {
    const struct {
        std::string method, certificate;
        std::optional<ip_addr> in_dns;
        std::string offered;
    } cases[] = {
        {"INVITE", "far.example", {}, "SIG_SETUP"},
        {"INVITE", "other.example", sip_peer().addr.addr, "SIG_SETUP"},
        {"INVITE", "other.example", intruder, ""},
        {"MESSAGE", "other.example", sip_peer().addr.addr, "SIG_SETUP(FTY_TARVELONICS_MESSAGE)"},
        {"MESSAGE", "other.example", intruder, ""},
        {"SUBSCRIBE", "other.example", sip_peer().addr.addr, "SIG_SETUP(FTY_PRESENCE_SUBSCRIBE)"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.method + " " + c.offered);
        sip_gateway_rig rig("", sip_option::open_federation, sip_protocol::tls);
        rig.net.connect(rig.peer.addr, 5061, {.common_name = c.certificate});
        rig.peer.own = "<sip:anna@far.example>;tag=p";
        rig.request(c.method,
                    c.method == "INVITE"
                        ? sip_extra{"", sdp_of_peer()}
                        : sip_extra{"Event: presence\r\nContent-Type: text/plain\r\n", "hi"});
        if (c.in_dns) {
            EXPECT_EQ(rig.dns.asked(), "SRV _sips._tcp.far.example");
            rig.dns.answer(dns_result::nxdomain);
            EXPECT_EQ(rig.dns.asked(), "SRV _sipfederationtls._tcp.far.example");
            rig.dns.answer(dns_result::local_timeout);
            EXPECT_EQ(rig.listener.received(), "");
            EXPECT_EQ(rig.dns.asked(), "A far.example");
            rig.dns.answer(dns_a{*c.in_dns});
        }
        EXPECT_EQ(rig.listener.received(), c.offered);
        EXPECT_EQ(rig.sent(), c.offered.empty() ? "403" : "");
        EXPECT_EQ(sip_registrar_rig::endpoints(), !c.offered.empty());
    }
}

} // namespace
} // namespace tarv_os
