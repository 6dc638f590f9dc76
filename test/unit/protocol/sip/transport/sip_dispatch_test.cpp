// Tests which transaction or owner gets a message, and the automatic answers of a transport.
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_tas.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/transport/sip_wire.h"

using namespace tarv_os;
using namespace std::string_literals;

namespace {

struct message_fields {
    const char* method = "BYE";
    const char* start = nullptr; // null: the usual start line for the method
    std::string via = "10.0.0.9";
    std::string to = "<sip:b@h>";
    std::string call_id = "id";
    std::string more;
};

std::string message_with(const message_fields& f) {
    return (f.start ? f.start : f.method + " sip:b@h SIP/2.0"s) + "\r\nVia: SIP/2.0/UDP " + f.via +
           "\r\nFrom: <sip:a@h>;tag=1\r\nTo: " + f.to + "\r\nCall-ID: " + f.call_id +
           "\r\nCSeq: 1 " + f.method + "\r\n" + f.more + "\r\n";
}

std::string without_line(std::string message, std::string_view name) {
    const size_t at = message.find(name);
    return message.erase(at, message.find('\n', at) + 1 - at);
}

// Answers BYE and CANCEL immediately, and lets an INVITE ring.
struct callee final : sip_transaction_user {
    explicit callee(sip_wire& wire) {
        transport = &wire.transport();
        wire.owner = this;
    }

    void recv_bye(sip_tas& bye, SIPMessage& request) override {
        note(request);
        bye.xmit_response(200);
    }
    void recv_cancel(sip_tas& cancel, SIPMessage& request) override { recv_bye(cancel, request); }
    void recv_invite(sip_tas_invite& invite, SIPMessage& request) override {
        note(request);
        ringing = &invite;
        invite.xmit_provisional(180);
    }
    void recv_ack(sip_tas_invite&, SIPMessage& ack) override { note(ack); }
    void recv_connect(sip_tac_invite& invite, SIPMessage&) override { invite.xmit_ack_request(); }
    tsip_conn_ref get_connection() override { return connection; }
    void note(const SIPMessage& request) {
        ++requests;
        to_tag = sip_get_tag(request.header(sip_header::to));
    }

    int requests = 0;
    std::string to_tag;
    serial_ptr<sip_tas_invite> ringing;
    tsip_conn_ref connection; // empty: the connection of the request
};

} // namespace

TEST(sip_dispatch, answers_at_the_via_port_only_if_the_via_names_the_source_without_rport) {
    const struct {
        const char* via;
        uint16_t reply_port;
        bool behind_nat;
    } cases[] = {
        {"10.0.0.9:5062", 5062, false},
        {"10.0.0.9", 5060, false},
        {"192.168.0.1:5062", 40000, true},
        {"phone.example:40000", 40000, false},
        {"phone.example:5062", 40000, true},
        {"[2001:db8::9]:40000", 40000, true},
        {"10.0.0.9:5062;rport;branch=z", 40000, false},
    };
    for (const auto& c : cases) {
        sip_wire wire;
        callee user(wire);
        wire.receive(message_with({.via = c.via}), {sip_wire::peer.addr, 40000});
        EXPECT_EQ(wire.sent_lines(), lib_string("SIP/2.0 200 OK > 10.0.0.9:%u\n", c.reply_port));
        EXPECT_EQ(wire.last_request.behind_nat, c.behind_nat) << c.via;
    }
}

TEST(sip_dispatch, answers_on_the_connection_of_the_request_even_if_the_owner_knows_another) {
    sip_wire wire(sip_protocol::tcp);
    callee user(wire);
    const auto before = wire.net.connect(sip_wire::peer);
    before->receive(message_with({.method = "INVITE"}));
    user.connection = user.ringing->connection();
    std::ignore = wire.sent();
    const auto now = wire.net.connect({sip_wire::peer.addr, 50001});
    now->receive(message_with({.call_id = "other"}));
    EXPECT_TRUE(wire.net.take_sent().at(0).socket.get() == now.get());
}

TEST(sip_dispatch, adds_a_to_tag_except_to_a_cancel_or_if_there_is_one) {
    sip_wire wire;
    callee user(wire);
    wire.receive(message_with({.method = "INVITE", .to = "\"tag=1\" <sip:b@h>"}));
    EXPECT_FALSE(user.ringing->in_dialog);
    EXPECT_NE(user.to_tag, "");
    EXPECT_HAS(wire.sent().at(0), "<sip:b@h>;tag=" + user.to_tag + "\r\n");
    wire.receive(message_with({.method = "CANCEL"}));
    EXPECT_EQ(user.to_tag, "");
    wire.receive(message_with({.method = "INVITE", .to = "<sip:b@h>;tag=7", .call_id = "other"}));
    EXPECT_TRUE(user.ringing->in_dialog);
    EXPECT_EQ(user.to_tag, "7");
}

TEST(sip_dispatch, passes_retransmissions_and_acks_to_their_transaction) {
    sip_wire wire;
    callee user(wire);
    wire.receive(message_with({.method = "INVITE"}));
    wire.receive(message_with({.method = "INVITE"}));
    EXPECT_EQ(user.requests, 1);
    const auto rings = wire.sent();
    EXPECT_EQ(rings, std::vector(2, rings.at(0)));

    const serial_ptr<sip_tas_invite> first = user.ringing;
    const std::string with_body =
        message_with({.method = "INVITE", .more = "Content-Length: 3\r\n"});
    wire.receive(with_body + "one");
    wire.receive(with_body + "two");
    EXPECT_EQ(user.requests, 3);
    first->xmit_reject(486);
    wire.receive(message_with({.method = "ACK", .via = "10.0.0.9;branch=other"}));
    EXPECT_EQ(first->state(), sip_transaction::state_id::confirmed);
}

TEST(sip_dispatch, an_invite_repeated_after_its_ack_is_a_new_request) {
    sip_wire wire;
    callee user(wire);
    for (int call = 0; call < 2; ++call) {
        wire.receive(message_with({.method = "INVITE"}));
        user.ringing->xmit_reject(486);
        wire.receive(message_with({.method = "ACK"}));
        EXPECT_EQ(user.ringing->state(), sip_transaction::state_id::confirmed);
    }
    EXPECT_EQ(user.requests, 4);
}

TEST(sip_dispatch, answers_requests_without_an_owner) {
    const struct {
        message_fields fields;
        const char* answer;
        bool answer_all_options = false;
    } cases[] = {
        {{"BYE"}, "SIP/2.0 481"},
        {{"INVITE"}, "SIP/2.0 481"},
        {{"SERVICE"}, "SIP/2.0 405"},
        {{"DANCE", "BYE sip:b@h SIP/2.0"}, "SIP/2.0 405"},
        {{"INVITE", "REGISTER sip:b@h SIP/2.0"}, "SIP/2.0 400"},
        {{"ACK"}, ""},
        {{.call_id = ""}, ""},
        {{"OPTIONS"}, ""},
        {{"OPTIONS"}, "SIP/2.0 200", true},
        {{"INVITE", "SIP/2.0 200 OK"}, "ACK sip:b@h"},
        {{"INVITE", "SIP/2.0 486 Busy Here"}, "ACK sip:b@h"},
        {{"INVITE", "SIP/2.0 180 Ringing"}, ""},
        {{"BYE", "SIP/2.0 200 OK"}, ""},
    };
    for (const auto& c : cases) {
        for (const sip_protocol protocol : {sip_protocol::udp, sip_protocol::tcp}) {
            sip_wire wire(protocol);
            wire.settings.answer_all_options = c.answer_all_options;
            wire.receive(message_with(c.fields));
            EXPECT_EQ(wire.sent_lines().substr(0, 11), c.answer) << &c - cases;
            EXPECT_EQ(SIPMessage::allocations().messages, 0u);
        }
    }
}

TEST(sip_dispatch, accepts_multicast_requests_except_its_own_and_never_refuses_one) {
    sip_wire wire;
    const sip_socket_addr group{sip_multicast_addr, 5060};
    wire.net.datagram(sip_wire::peer, message_with({}), group);
    EXPECT_EQ(wire.sent_lines(), "");

    callee user(wire);
    wire.net.datagram({wire.net.own_addr, 5060}, message_with({.method = "INVITE"}), group);
    EXPECT_EQ(user.requests, 0);
    wire.net.datagram({wire.net.own_addr, 5062}, message_with({.method = "INVITE"}), group);
    ASSERT_EQ(user.requests, 1);
    EXPECT_TRUE(user.ringing->multicast());
}

TEST(sip_dispatch, gives_the_owner_the_name_of_a_tls_peer) {
    sip_wire wire(sip_protocol::tls);
    wire.net.connect(sip_wire::peer, 5060, {"pbx.example"})->receive(message_with({}));
    EXPECT_EQ(wire.last_request.cert_name, "pbx.example");
}

TEST(sip_dispatch, refuses_a_huge_invite_on_its_connection_and_serves_the_next_request) {
    sip_wire wire(sip_protocol::tcp);
    callee user(wire);
    const std::string hidden = message_with({.call_id = "in the body"});
    const std::string huge = lib_string("l: %u\r\nX: ", hidden.size()) + std::string(9000, 'x');
    wire.receive(message_with({.method = "INVITE", .more = huge + "\r\n"}) + hidden +
                 message_with({}));
    EXPECT_EQ(wire.sent_lines(), "SIP/2.0 513 Message Too Large > 10.0.0.9:5060\n"
                                 "SIP/2.0 200 OK > 10.0.0.9:5060\n");
}

TEST(sip_dispatch, a_dump_lists_the_memory_of_transactions) {
    sip_wire wire;
    callee user(wire);
    wire.receive(message_with({.method = "INVITE"}));
    packet dump;
    wire.transport().dump(&dump);
    EXPECT_EQ(dump.str(),
              lib_string(" [1] o<- INVITE state=Proceeding seq=1 req=%u resp=%u\r\n"
                         "allocated_bytes=%u\r\n",
                         user.ringing->request()->size(), user.ringing->response()->size(),
                         SIPMessage::allocations().alloc_size));
}

TEST(sip_dispatch, during_an_overload_only_new_calls_wait) {
    sip_wire wire;
    callee user(wire);
    wire.receive(message_with({.method = "INVITE"}));
    wire.overload_limit = 1;
    const auto offer = [&](const char* call, const char* tag) {
        wire.receive(message_with({.method = "INVITE", .to = "<sip:b@h>"s + tag, .call_id = call}));
        return std::exchange(user.requests, 0);
    };
    user.requests = 0;
    EXPECT_EQ(offer("new", ""), 0);
    const sip_message_allocations& held = SIPMessage::allocations();
    EXPECT_EQ(std::exchange(wire.reports, {}),
              lib_string("alarm 70003 Overload SIP0 <overload allocations='2' alloc_size='%u' "
                         "alloc_size_max='%u' /> ",
                         held.alloc_size, held.alloc_size_max));
    wire.known_call = "known";
    EXPECT_EQ(offer("known", ";tag=2"), 0); // even requests for existing calls have a limit
    wire.overload_limit = held.alloc_size - 1;
    EXPECT_EQ(offer("new", ";tag=2"), 0); // any sender can invent a tag
    EXPECT_EQ(offer("known", ";tag=2"), 1);
    wire.receive(message_with({}));
    EXPECT_EQ(std::exchange(user.requests, 0), 1); // accepted, because a BYE frees memory

    EXPECT_EQ(wire.reports, "");
    wire.overload_limit = held.alloc_size;
    EXPECT_EQ(offer("new", ""), 1);
    EXPECT_EQ(wire.reports, "clear 70003 SIP0 ");
}

// Over TCP, dropped requests aren't sent again. Without its BYE, a call would never end.
TEST(sip_dispatch, during_an_overload_refuses_only_new_calls_over_tcp) {
    sip_wire wire(sip_protocol::tcp);
    callee user(wire);
    wire.receive(message_with({.method = "INVITE"}));
    wire.overload_limit = 0;
    wire.receive(message_with({.method = "INVITE", .call_id = "other"}));
    wire.receive(message_with({.to = "<sip:b@h>;tag=2"}));
    EXPECT_EQ(wire.sent_lines(), "SIP/2.0 180 Ringing > 10.0.0.9:5060\n"
                                 "SIP/2.0 503 Service Unavailable > 10.0.0.9:5060\n"
                                 "SIP/2.0 200 OK > 10.0.0.9:5060\n");
}

// All phones of a hotline ring, and the messages of each call are kept for half a minute.
TEST(sip_dispatch, busy_phones_leave_memory_for_the_next_call) {
    sip_wire wire;
    callee user(wire);
    wire.overload_limit = 100'000;
    const auto answer = [&](const char* line, int call) {
        wire.receive(message_with({.method = "INVITE",
                                   .start = line,
                                   .to = "<sip:b@h>;tag=2",
                                   .call_id = std::to_string(call)}));
    };
    for (int i = 0; i < 100; ++i) {
        sip_tac_invite::create(user, 1, {.addr = sip_wire::peer.addr, .port = 5060})
            .xmit_invite_request({.request_uri = "sip:b@h",
                                  .from = "<sip:a@h>",
                                  .to = "<sip:b@h>",
                                  .call_id = std::to_string(i)});
        answer("SIP/2.0 180 Ringing", i);
    }
    wire.receive(message_with({}));
    EXPECT_EQ(user.requests, 1);
    for (int i = 0; i < 100; ++i) {
        answer("SIP/2.0 200 OK", i);
        wire.receive(message_with({.call_id = std::to_string(i)}));
    }
    EXPECT_EQ(user.requests, 101);
}

TEST(sip_dispatch, hostile_input_leaves_no_objects_and_service_continues) {
    const std::string filler(7000, 'x');
    const std::string big = message_with({.more = "X: " + filler + "\r\n"});
    std::string many_vias;
    for (int i = 0; i < 150; ++i)
        many_vias += "Via: SIP/2.0/UDP 10.0.0.9;branch=0123456789\r\n";
    std::vector<std::string> hostile = {
        "\r\n\r\n",
        std::string(3000, '\0'),
        std::string(9000, '\xff'),
        "                \r\n\r\n",
        "SIP/2.0 99999999999 X\r\nCall-ID: id\r\nCSeq: 1 INVITE\r\n\r\n",
        "SIP/2.0 200 OK\r\nCall-ID:\r\nCSeq: 1 INVITE\r\nTo: <\r\nVia:\r\n\r\n",
        "BYE x y\r\nVia:\r\nFrom:\r\nTo:\r\nCall-ID:\r\nCSeq:\r\n\r\n",
        "BYE x y\r\nVia:\r\nFrom:\r\nTo:\r\nCall-ID:\r\nCSeq: 1 BYE\r\n\r\n",
        message_with({.via = "10.0.0.9:0"}),
        message_with({.via = "[:99999999999;\""}),
        message_with({.to = "\"" + filler}),
        message_with({.call_id = filler}),
        message_with({.more = many_vias}),
        message_with({.more = "Content-Length: -1\r\n"}),
    };
    for (const char* name : {"Via:", "From:", "To:", "Call-ID:", "CSeq:"})
        hostile.push_back(without_line(big, name));
    const std::string good = message_with({.call_id = "good"});
    for (size_t cut = 0; cut < good.size(); ++cut)
        hostile.push_back(good.substr(0, cut));

    for (const sip_protocol protocol : {sip_protocol::udp, sip_protocol::tcp}) {
        sip_wire wire(protocol);
        callee user(wire);
        for (const std::string& bytes : hostile) {
            SCOPED_TRACE(bytes.substr(0, 200));
            wire.receive(bytes);
            if (protocol == sip_protocol::tcp)
                // This older connection must not be used.
                wire.net.connect({sip_wire::peer.addr, 1234});
            std::ignore = wire.sent();
            wire.receive(good);
            EXPECT_EQ(wire.sent_lines().substr(0, 14), "SIP/2.0 200 OK");
            wire.pass(64 * ticks_per_second);
            ASSERT_EQ(SIPMessage::allocations().messages, 0u);
            ASSERT_TRUE(mem_client_count_is("sip_tas", 0));
        }
    }
}
