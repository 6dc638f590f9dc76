#include "common/lib/codec/base64.h"
#include "common/lib/crypto/digest_auth.h"
#include "common/protocol/ntlm/ntlm.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/sip_registrant.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

using namespace std::string_literals;

// ---- Requests

// In a suite of its own, because the first number is drawn once in each process.
TEST(sip_cseq, keeps_rising_in_a_registration_that_lasts_for_years) {
    sip_registrant rig;
    rig.kernel.random = 0x7effffff; // the highest first number
    rig.start();
    const auto number = [&] { return str::to_unsigned(rig.last("REGISTER").header("CSeq")); };
    rig.grant(3600);
    const uint32_t before = number();
    constexpr int all_that_are_left = 17'000'000;
    for (int used = 0; used < all_that_are_left; ++used)
        sip_next_sequence();
    rig.wait_for_message();
    EXPECT_GT(number(), before);
    EXPECT_LT(number(), 1u << 31);
}

// ---- Answers

TEST(sip_reg, refreshes_before_the_granted_time_ends) {
    const struct {
        const char* options;
        unsigned granted;
        const char* headers;
        unsigned refresh;
    } cases[] = {
        {"", 3600, "", 3568},
        {"", 20, "", 16},
        {"", 5, "", 10},
        {"", 3600, "Expires: 600\r\n", 480},
        {"", 0, "Expires: 100\r\n", 68},
        {"", 0, "", 88},
        {"", 85899378, "", 4000}, // converted to ticks, this overflows to 4
        {"/register-interval 300", 60, "", 300},
        {"/register-interval 3", 60, "", 10},
    };
    for (const auto& [options, granted, headers, refresh] : cases) {
        sip_registrant rig(options);
        rig.start();
        rig.grant(granted, headers);
        EXPECT_EQ(rig.wait_for_message(), refresh) << options << granted << headers;
    }
}

TEST(sip_reg, reports_a_refusal_and_tries_again) {
    const struct {
        unsigned code;
        const char *headers, *news, *info;
        unsigned retry;
        const char* expires = "120";
    } cases[] = {
        {200, "", "down 0x100", ">Rejected<", 10},
        {302, "", "down 0x100", " code=\"302\">Rejected<", 10},
        {403, "Warning: 399 x <&>\r\n", "down 0x100", " code=\"403\">399 x &lt;&amp;&gt;<", 10},
        {404, "Warning: w\r\nms-diagnostics: 1003\r\n", "down 0x100", " code=\"404\">1003<", 10},
        {401, "", "down 0x10b", " code=\"401\">Wrong password for authorization<", 10},
        {503, "Retry-After: 120\r\n", "down 0x100", " code=\"503\">Rejected<", 120},
        {500, "", "down 0x100", " code=\"500\">Rejected<", 10},
        {500, "Retry-After: 120\r\n", "", "", 120},
        {500, "Retry-After: 3\r\n", "", "", 10},
        {423, "Min-Expires: 1800\r\n", "", "", 10, "1800"},
        {423, "Min-Expires: 4000100000\r\n", "", "", 10, "604800"},
    };
    for (const auto& [code, headers, news, info, retry, expires] : cases) {
        SCOPED_TRACE(lib_string("%u %s", code, headers));
        sip_registrant rig;
        rig.start();
        rig.answer(code, headers);
        EXPECT_EQ(rig.registration_news(), news);
        EXPECT_EQ(rig.down_info,
                  *info ? "<sip aor=\"sip:anna@example.com\""s + info + "/sip>" : "");
        EXPECT_EQ(rig.wait_for_message(), retry);
        EXPECT_EQ(rig.last("REGISTER").header("Expires"), expires);
    }
}

TEST(sip_reg, waits_longer_after_each_refusal_until_accepted) {
    sip_registrant rig;
    rig.start();
    for (const unsigned pause : {10, 20, 30, 40, 50, 60, 60}) {
        rig.answer(403);
        EXPECT_EQ(rig.wait_for_message(), pause);
    }
    rig.grant(20);
    rig.wait_for_message();
    rig.answer(403);
    EXPECT_EQ(rig.wait_for_message(), 10u);
}

TEST(sip_reg, reports_the_values_assigned_by_the_server_once) {
    sip_registrant rig("/microsoft-stuff");
    rig.start();
    EXPECT_TRUE(rig.last("REGISTER").header("From").ends_with(";epid=112233445566"));
    const auto bindings = [](const std::string& vendor_text) {
        return "Contact: <sip:other@h>;expires=7;tarv-param=\"" + base64_encode(vendor_text) +
               "\"\r\nContact: <SIP:ANNA@10.0.0.1:40001;transport=udp>;expires=50;"
               "pub-gruu=\"sip:g@example.com;gr=1\", <sip:later@h>;gruu=\"sip:no@h\"\r\n";
    };
    rig.answer(200, bindings("one") + "Server: tarvelonics PBX\r\nP-Login: mihotdesk\r\n"
                                      "Call-Info: <x:y>;absence-reason=lunch\r\n");
    const auto up = rig.user.last<ras_event_registration_up>();
    EXPECT_EQ(up.name.utf8(), "example.com");
    EXPECT_TRUE(up.alias.equal(rig.config.alias));
    EXPECT_EQ(byte_view(up.data).characters(), "one");
    EXPECT_EQ(up.diversion, "absence-reason=lunch");
    EXPECT_TRUE(up.own_peer && up.v6 && up.hot_desk);
    EXPECT_EQ(rig.line->addresses.contact(), "sip:g@example.com;gr=1");
    EXPECT_EQ(rig.user.received(), "RAS_REGISTRATION_UP");

    EXPECT_EQ(rig.wait_for_message(), 18u);
    rig.answer(200, bindings("two") + "Call-Info: <x:y>;absence-reason=lunch\r\n");
    EXPECT_EQ(rig.user.received(), "");
    for (const text& shown : {text("diversion-message=\"to 7\""), text()}) {
        rig.wait_for_message();
        rig.answer(200, bindings("two") + lib_string("Call-Info: <x:y>;%s\r\n", shown.view()));
        EXPECT_EQ(rig.user.received(), "RAS_REGISTRATION_UPDATE");
        EXPECT_EQ(rig.user.last<ras_event_registration_update>().info, shown);
    }
}

TEST(sip_reg, follows_a_redirect_by_preference_and_then_returns) {
    sip_registrant rig;
    rig.start();
    rig.answer(302, "Contact: <sip:10.0.0.3>, <sip:10.0.0.4>;q=0.5, <sip:10.0.0.5:5070>;q=0.9\r\n");
    std::string servers;
    for (int tries = 0; tries < 3; ++tries) {
        rig.wait_for_message();
        const sip_socket_addr to = rig.last("REGISTER").to;
        servers += lib_string("%a:%u ", to.addr, to.port);
        rig.answer(503, "", to.addr);
    }
    EXPECT_EQ(servers, "10.0.0.5:5070 10.0.0.4:5060 10.0.0.9:5060 ");
}

// ---- Digest

bool is_signed_with(sip_registrant& rig, const char* password, const char* nonce) {
    return str::contains(rig.last("REGISTER").header("Authorization"),
                         digest_response({.user = "anna",
                                          .realm = "r",
                                          .password = password,
                                          .method = "REGISTER",
                                          .uri = "sip:example.com",
                                          .nonce = nonce}));
}

TEST(sip_reg, stays_with_the_server_that_answers_its_multicast) {
    sip_registrant rig;
    rig.config.addr = sip_multicast_addr;
    rig.config.gk_id = {};
    rig.start();
    const sip_sent request = rig.last_to(sip_multicast_addr, "REGISTER");
    EXPECT_EQ(request.line(), "REGISTER sip:sip.mcast.net SIP/2.0");
    rig.receive(rig.peer.response(request, 200, {"Contact: " + request.header("Contact") + "\r\n"}),
                rig.line->port()->local_port());
    EXPECT_EQ(rig.registration_news(), "up 10.0.0.9");
    EXPECT_EQ(rig.wait_for_message(), 88u);
    EXPECT_EQ(rig.last("REGISTER").to, rig.peer.addr);
}

TEST(sip_reg, uses_each_nonce_once_unless_it_is_stale) {
    sip_registrant rig;
    rig.start();
    rig.answer(401, digest_challenge("a"));
    EXPECT_TRUE(is_signed_with(rig, "secret", "a"));
    rig.answer(401, digest_challenge("a", ", stale=true"));
    EXPECT_EQ(rig.sent(), "REGISTER REGISTER REGISTER");
    rig.kernel.debug.clear();
    rig.answer(401, digest_challenge("a"));
    EXPECT_EQ(rig.sent(), "");
    EXPECT_EQ(rig.registration_news(), "down 0x10b");
    EXPECT_EQ(rig.kernel.debug,
              "SIP: Wrong password for authorized registration of sip:anna@example.com\n");

    rig.wait_for_message();
    EXPECT_EQ(rig.last("REGISTER").header("Authorization"), "");
}

TEST(sip_reg, gives_up_on_a_server_that_keeps_challenging) {
    sip_registrant rig;
    rig.start();
    unsigned challenges = 0;
    while (!rig.sent().empty() && challenges < 100)
        rig.answer(401, digest_challenge(std::to_string(++challenges)));
    EXPECT_EQ(challenges, 6u);
    EXPECT_EQ(rig.registration_news(), "down 0x10b");
}

TEST(sip_reg, uses_a_new_key_from_the_next_refresh) {
    sip_registrant rig;
    rig.start();
    rig.answer(401, digest_challenge("a"));
    rig.grant(20);
    rig.user.send(ras_event_update_key{.key = byte_view(rig.provider().protect_password("new"))});
    rig.wait_for_message();
    EXPECT_EQ(rig.last("REGISTER").header("Authorization"), "");
    rig.answer(401, digest_challenge("a"));
    EXPECT_TRUE(is_signed_with(rig, "new", "a"));
}

// ---- NTLM

std::string little_endian(uint32_t value, size_t bytes) {
    std::string out;
    for (; out.size() < bytes; value >>= 8)
        out += static_cast<char>(value);
    return out;
}

// Creates a CHALLENGE for the target "D". The target info begins at offset 58.
std::string ntlm_challenge_message(const std::string& info, uint32_t info_offset = 58,
                                   uint32_t name_offset = 56) {
    const auto place = [](size_t length, uint32_t offset) {
        return little_endian(length, 2) + little_endian(length, 2) + little_endian(offset, 4);
    };
    return "NTLMSSP\0\2\0\0\0"s + place(2, name_offset) + little_endian(0xe2898215, 4) +
           "12345678" + std::string(8, 0) + place(info.size(), info_offset) + std::string(8, 0) +
           "D\0"s + info;
}

std::string ntlm_header(const std::string& message = {}) {
    return "WWW-Authenticate: NTLM realm=\"r\", targetname=\"t\", version=3" +
           (message.empty() ? "" : ", gssapi-data=\"" + base64_encode(message) + "\"") + "\r\n";
}

const std::string ntlm_info = "\4\0\4\0d\0e\0\0\0\0\0"s; // the DNS domain "de"

TEST(sip_reg, proves_its_password_by_ntlm) {
    sip_registrant rig;
    rig.start();
    for (int registrations = 0; registrations < 2; ++registrations) {
        EXPECT_EQ(rig.last("REGISTER").header("Authorization"), "");
        rig.answer(401, ntlm_header());
        EXPECT_EQ(rig.last("REGISTER").header("Authorization"),
                  "NTLM qop=\"auth\",realm=\"r\",targetname=\"t\",gssapi-data=\"\",version=3");
        rig.answer(401, ntlm_header(ntlm_challenge_message(ntlm_info)));

        const std::string header = rig.last("REGISTER").header("Authorization");
        const std::string message = base64_decode(header.substr(header.find("data=\"") + 6));
        const size_t response_at = static_cast<uint8_t>(message.at(24));
        ntlm_nonce client_challenge;
        std::ranges::copy(message.substr(response_at + 32, 8), client_challenge.begin());
        const std::vector<uint8_t> response = ntlm_v2_response(
            {"anna", "secret", "D"}, kernel::get_date(), client_challenge, "12345678"s, ntlm_info);
        const std::vector<uint8_t> expected =
            ntlm_build_authenticate({.flags = 0x60180051,
                                     .nt_response = response,
                                     .domain = "d\0e\0"s,
                                     .user = "a\0n\0n\0a\0"s,
                                     .session_key = std::string(16, 0)});
        EXPECT_EQ(message, byte_view(expected).characters());
        EXPECT_LACKS(rig.kernel.debug, lib_string("%.*H", 16, byte_view(response)));
        rig.grant(20);
        rig.wait_for_message();
    }
    EXPECT_EQ(rig.registration_news(), "up 10.0.0.9");

    rig.answer(401, ntlm_header(ntlm_challenge_message(ntlm_info)));
    rig.answer(401, ntlm_header());
    EXPECT_EQ(rig.registration_news(), "down 0x10b");
    EXPECT_HAS(rig.kernel.debug, "DEBUG NTLM authentication failed");
}

TEST(sip_reg, refuses_an_ntlm_challenge_with_wrong_offsets) {
    const auto one_pair = [](size_t length) {
        return "\1\0"s + little_endian(length - 4, 2) + std::string(length - 4, 'x');
    };
    const std::pair<std::string, bool> cases[] = {
        {ntlm_challenge_message(one_pair(975)), true},
        {ntlm_challenge_message(one_pair(976)), false},
        {ntlm_challenge_message(ntlm_info, 59), false},
        {ntlm_challenge_message(ntlm_info, 0xfffffffc), false},
        {ntlm_challenge_message(ntlm_info, 58, 0xffffffff), false},
        {ntlm_challenge_message("\4\0\xff\xff"s + "de"), false},
        {ntlm_challenge_message(ntlm_info + "\4"), false},
        // This message is too short to count as a challenge.
        {ntlm_challenge_message(ntlm_info).substr(0, 51), true},
    };
    for (const auto& [message, answered] : cases) {
        SCOPED_TRACE(base64_encode(message.substr(0, 70)));
        sip_registrant rig;
        rig.start();
        std::ignore = rig.sent();
        rig.answer(401, ntlm_header(message));
        EXPECT_EQ(rig.sent(), answered ? "REGISTER" : "");
        EXPECT_EQ(rig.registration_news(), answered ? "" : "down 0x10b");
    }
}

// ---- Outages

TEST(sip_reg, probes_a_silent_server_until_it_returns) {
    sip_registrant rig;
    rig.start();
    rig.pass(32 * ticks_per_second);
    EXPECT_EQ(rig.registration_news(), "down 0x1");
    EXPECT_EQ(rig.down_info, "<sip aor=\"sip:anna@example.com\">Timeout</sip>");
    for (const unsigned pause : {5, 10, 15}) {
        EXPECT_EQ(rig.wait_for_message(), pause);
        EXPECT_EQ(rig.last("REGISTER").header("Expires"), "0");
        if (pause < 15)
            rig.pass(2 * ticks_per_second);
    }
    rig.answer(404);
    rig.pass(1);
    EXPECT_EQ(rig.last("REGISTER").header("Expires"), "120");
    rig.grant(120);
    EXPECT_EQ(rig.registration_news(), "down 0x1, down 0x1, down 0x3, up 10.0.0.9");
}

TEST(sip_reg, waits_for_a_local_address) {
    sip_registrant rig;
    const ip_addr own = std::exchange(rig.net.own_addr, {});
    rig.start();
    rig.pass(20 * ticks_per_second - 1);
    EXPECT_EQ(rig.registration_news(), "");
    rig.pass(1);
    EXPECT_EQ(rig.registration_news(), "down 0x1");
    EXPECT_HAS(rig.down_info, ">No local address for registration<");
    rig.net.own_addr = own;
    EXPECT_EQ(rig.wait_for_message(), 2u);
    EXPECT_EQ(rig.last("REGISTER").header("Contact"), "<sip:anna@10.0.0.1:40001;transport=UDP>");
}

TEST(sip_reg, at_most_fifty_first_registrations_are_pending) {
    sip_registrant rig;
    rig.config.user = &rig.user;
    for (int interfaces = 0; interfaces < 60; ++interfaces)
        rig.provider().create_voip_signaling(rig.config);
    rig.pass(ticks_per_second + 2);
    std::ignore = rig.sent();
    EXPECT_EQ(rig.messages.size(), 50u);
}

TEST(sip_reg, over_tls_it_checks_the_name_and_returns_after_a_lost_connection) {
    sip_registrant rig("", sip_protocol::tls);
    rig.net.server.common_name = "impostor";
    rig.start();
    EXPECT_EQ(rig.sent(), "");
    EXPECT_EQ(rig.registration_news(), "down 0x4");

    rig.net.server.common_name = "10.0.0.9";
    rig.wait_for_message();
    rig.grant(0);
    rig.pass(1);
    rig.grant(3600);
    EXPECT_EQ(rig.registration_news(), "down 0x3, up 10.0.0.9");
    rig.net.newest->reset();
    EXPECT_LE(rig.wait_for_message(), 7u);
    EXPECT_EQ(rig.last("REGISTER").header("Expires"), "120");
}

TEST(sip_reg, over_tls_registers_again_when_the_server_reads_nothing) {
    sip_registrant rig("", sip_protocol::tls);
    rig.net.server.common_name = "10.0.0.9";
    rig.start();
    rig.grant(3600);
    rig.net.newest->reads = false;
    for (int i = 0; i <= 10'000; ++i)
        rig.line->requests.send_options(rig.line->registrations.active()->destination(), {});
    EXPECT_LE(rig.wait_for_message(), 7u);
}

TEST(sip_reg, over_tls_keeps_only_the_connection_of_the_last_registration) {
    sip_registrant rig("", sip_protocol::tls);
    rig.net.server.common_name = "10.0.0.9";
    rig.start();
    rig.grant(40);
    rig.net.sockets_linger = true;
    const serial_ptr<fake_socket> closing = rig.net.newest;
    closing->close();
    EXPECT_EQ(rig.wait_for_message(), 10u);
    rig.grant(3600);
    EXPECT_EQ(rig.registration_news(), "up 10.0.0.9");
    const size_t sockets = rig.net.socket_count();
    closing->reset();
    rig.pass(10 * ticks_per_second);
    EXPECT_EQ(rig.net.socket_count(), sockets - 1);
}

TEST(sip_reg, over_tls_others_register_again_when_one_closes_their_connection) {
    sip_registrant rig("", sip_protocol::tls);
    rig.net.server.common_name = "10.0.0.9";
    rig.config.port = 5061; // both registrations use this port
    rig.start();
    rig.grant(40);
    signaling_config other = rig.config;
    other.alias = {};
    alias_list_put_h323(other.alias, "bert");
    rig.add_started(other);
    rig.pass(1);
    rig.grant(3600);
    rig.wait_for_message();
    rig.answer(403);
    EXPECT_EQ(rig.wait_for_message(), 2u);
    EXPECT_TRUE(rig.last("REGISTER").header("To").starts_with("<sip:bert@"));
}

// ---- The event package "reg"

TEST(sip_reg, only_the_dialog_of_its_subscription_can_end_it) {
    sip_registrant rig;
    rig.start_registered("Allow-Events: reg\r\n");
    rig.answer(401, digest_challenge("a"), rig.primary, "SUBSCRIBE");
    EXPECT_HAS(rig.last("SUBSCRIBE").header("Authorization"), "nonce=\"a\"");
    rig.answer(200, "Expires: 3600\r\n", rig.primary, "SUBSCRIBE");

    const auto notify_end = [&] {
        rig.receive(rig.peer.request("NOTIFY", {"Event: reg\r\nSubscription-State: active\r\n"
                                                "Content-Type: application/reginfo+xml\r\n",
                                                "<reginfo><registration state='terminated'/>"
                                                "</reginfo>"}),
                    40001);
    };
    rig.peer.join(rig.last("SUBSCRIBE"));
    rig.peer.target = "sip:anna@10.0.0.1:40001;transport=UDP";
    const std::string subscriber = std::exchange(rig.peer.other, "<sip:anna@example.com>;tag=x");
    notify_end();
    EXPECT_EQ(rig.registration_news(), "");

    rig.peer.other = subscriber;
    notify_end();
    EXPECT_EQ(rig.registration_news(), "down 0x2");
    EXPECT_EQ(rig.wait_for_message(), 5u);
    EXPECT_TRUE(is_signed_with(rig, "secret", "a"));
    rig.grant(120, "Allow-Events: reg\r\n");
    EXPECT_EQ(rig.sent(), "SUBSCRIBE");

    rig.answer(200, "Expires: 3600\r\n", rig.primary, "SUBSCRIBE");
    rig.user.send(ras_event_stop{});
    EXPECT_EQ(rig.sent(), "SUBSCRIBE REGISTER");
    EXPECT_EQ(rig.last("SUBSCRIBE").header("Expires"), "0");
}

TEST(sip_reg, does_not_trust_a_subscription_from_before_an_outage) {
    sip_registrant rig;
    rig.start();
    rig.grant(120, "Allow-Events: reg\r\n");
    rig.answer(200, "Expires: 3600\r\n", rig.primary, "SUBSCRIBE");
    const ip_addr own = std::exchange(rig.net.own_addr, {}); // no network connection
    rig.pass(300 * ticks_per_second);
    rig.net.own_addr = own;
    rig.wait_for_message();
    rig.answer(200); // the server has forgotten the registration
    rig.pass(1);
    std::ignore = rig.sent();
    rig.grant(3600, "Allow-Events: reg\r\n");
    ASSERT_EQ(rig.sent(), "SUBSCRIBE");

    rig.answer(200, "Expires: 60\r\n", rig.primary, "SUBSCRIBE");
    const std::string call_id = rig.last("SUBSCRIBE").header("Call-ID");
    rig.pass((28 + 32 + 60) * ticks_per_second); // until an unanswered refresh has timed out
    EXPECT_NE(rig.last("SUBSCRIBE").header("Call-ID"), call_id);
}

} // namespace
} // namespace tarv_os
