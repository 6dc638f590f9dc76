// Tests when transactions send messages, what they report to their owners, and when they end.
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/transport/sip_transaction_owner.h"

using namespace tarv_os;

namespace {

struct scene {
    explicit scene(sip_protocol protocol = sip_protocol::udp) : wire(protocol) {
        wire.kernel.moments = "<get_local_date ret='1000000000'/>";
    }

    sip_wire wire;
    std::unique_ptr<transaction_owner> owner = std::make_unique<transaction_owner>(wire);

    size_t open() const {
        const sip_transaction_table& table = wire.transport().transactions();
        return table.clients().count() + table.servers().count();
    }

    // Returns the method or code of each sent message, and the callbacks to the owner.
    std::string news() {
        std::string all;
        for (const std::string& message : wire.sent())
            all += sip_sent{message}.kind() + " ";
        return owner ? all + std::exchange(owner->callbacks, {}) : all;
    }

    // Runs until all transactions have ended. Returns the sent messages and the callbacks with
    // their ticks.
    std::string story() {
        std::string all;
        for (uint32_t tick = 0; tick < 7000; ++tick) {
            wire.pass(tick ? 1 : 0);
            const std::string now = news() + (open() ? "" : "end");
            if (!now.empty())
                all += lib_string("%u: %s", tick, now);
            if (!open())
                break;
        }
        return all;
    }

    sip_tac& send_register() {
        sip_tac& tac = owner->new_tac();
        tac.xmit_register_request(owner->dialog, {.expires = 60});
        serial_queue_run();
        return tac;
    }
    sip_tac_invite& send_invite(const char* to = "<sip:b@h;user=phone>") {
        sip_dialog dialog = owner->dialog;
        dialog.to = to;
        sip_tac_invite& invite = owner->new_invite();
        invite.xmit_invite_request(dialog);
        serial_queue_run();
        return invite;
    }
    sip_tas& get(const char* method) {
        wire.receive(peer_request(method));
        return *owner->tas;
    }
    sip_tas_invite& get_invite() {
        wire.receive(peer_request("INVITE"));
        return *owner->tas_invite;
    }
    void answer(unsigned code, const char* cseq) { wire.receive(peer_response(code, cseq)); }
    void acknowledge_all() {
        owner->then = [](sip_transaction& invite, SIPMessage&) {
            static_cast<sip_tac_invite&>(invite).xmit_ack_request();
        };
    }
};

struct schedule {
    const char* what;
    sip_protocol protocol;
    void (*begin)(scene&);
    const char* story;
};

void expect_schedules(std::initializer_list<schedule> schedules) {
    for (const auto& [what, protocol, begin, story] : schedules) {
        const unsigned messages = SIPMessage::allocations().messages;
        scene s(protocol);
        begin(s);
        EXPECT_EQ(s.story(), story) << what;
        if (!s.open()) {
            EXPECT_EQ(SIPMessage::allocations().messages, messages) << what;
        }
    }
}

constexpr sip_protocol udp = sip_protocol::udp, tcp = sip_protocol::tcp;

} // namespace

TEST(sip_transactions, client_schedules) {
    expect_schedules({
        {"no answer", udp, [](scene& s) { s.send_register(); },
         "0: REGISTER 25: REGISTER 75: REGISTER 175: REGISTER 375: REGISTER 775: REGISTER "
         "1575: REGISTER 1600: silence end"},
        {"no answer", tcp, [](scene& s) { s.send_register(); }, "0: REGISTER 1600: silence end"},
        {"only 100, and a short timeout", udp,
         [](scene& s) {
             sip_tac& tac = s.owner->new_tac();
             tac.set_timeout(1);
             tac.xmit_options_request(s.owner->dialog);
             s.answer(100, "7 OPTIONS");
         },
         "0: OPTIONS 25: OPTIONS 50: late end"},
        {"the second final response is dropped", udp,
         [](scene& s) {
             s.send_register();
             s.answer(200, "8 REGISTER");
             s.answer(200, "7 BYE");
             s.answer(487, "7 REGISTER");
             s.answer(200, "7 REGISTER");
         },
         "0: REGISTER response terminated 7 c end"},
        {"cancelled", udp, [](scene& s) { s.send_register().cancel(); },
         "0: REGISTER 1600: late end"},
        {"without a destination", udp,
         [](scene& s) {
             EXPECT_FALSE(sip_tac::create(*s.owner, 7, {}).xmit_bye_request(s.owner->dialog));
         },
         "1600: silence end"},
        {"a multicast request ignores a refusal", udp,
         [](scene& s) {
             sip_tac::create(*s.owner, 7, {.addr = sip_multicast_addr, .port = 5060})
                 .xmit_register_request(s.owner->dialog, {});
             s.answer(503, "7 REGISTER");
             EXPECT_EQ(s.news(), "REGISTER ");
             s.answer(200, "7 REGISTER");
         },
         "0: response end"},
        {"the connection fails", tcp,
         [](scene& s) {
             s.wire.net.servers_answer = false;
             s.owner->then = [](sip_transaction& t, SIPMessage&) { EXPECT_EQ(t.error_code(), 9u); };
             s.send_register();
             s.wire.net.newest->reset();
         },
         "0: silence end"},
    });
    EXPECT_EQ(sip_tac::live_registers(), 0u);
}

TEST(sip_transactions, invite_client_schedules) {
    expect_schedules({
        {"no answer", udp, [](scene& s) { s.send_invite(); },
         "0: INVITE 25: INVITE 75: INVITE 175: INVITE 250: silence end"},
        {"no answer", tcp, [](scene& s) { s.send_invite(); }, "0: INVITE 1600: silence end"},
        {"a call may ring for any time", udp,
         [](scene& s) {
             s.send_invite();
             s.answer(180, "7 INVITE");
         },
         "0: INVITE ringing "},
        {"a re-INVITE may not", udp,
         [](scene& s) {
             s.send_invite("<sip:b@h>;tag=2");
             s.answer(180, "7 INVITE");
         },
         "0: INVITE ringing 150: late end"},
        {"a restarted re-INVITE may not either", udp,
         [](scene& s) {
             sip_tac_invite& invite = s.send_invite("<sip:b@h>;tag=2");
             s.answer(491, "7 INVITE");
             invite.restart(8);
             s.answer(100, "8 INVITE");
         },
         "0: INVITE INVITE reject ringing 500: late end"},
        {"a retransmitted 200 gets the ACK again", udp,
         [](scene& s) {
             s.acknowledge_all();
             s.send_invite();
             s.answer(200, "7 INVITE");
             s.answer(180, "7 INVITE");
             s.answer(200, "7 INVITE");
         },
         "0: INVITE ACK ACK connect 1600: end"},
        {"the ACK ends it within the callback", tcp,
         [](scene& s) {
             s.acknowledge_all();
             s.send_invite();
             s.answer(200, "7 INVITE");
             EXPECT_EQ(s.open(), 0u);
         },
         "0: INVITE ACK connect end"},
        {"a refusal is acknowledged by default", udp,
         [](scene& s) {
             sip_transaction_user plain;
             plain.transport = &s.wire.transport();
             sip_tac_invite::create(plain, 7, transaction_owner::to_peer)
                 .xmit_invite_request(s.owner->dialog);
             s.answer(486, "7 INVITE");
         },
         "0: INVITE ACK 1600: end"},
        {"after a CANCEL, the transport acknowledges", udp,
         [](scene& s) {
             s.send_invite().cancel();
             s.answer(487, "7 INVITE");
         },
         "0: INVITE ACK end"},
    });
}

TEST(sip_transactions, server_schedules) {
    expect_schedules({
        {"retransmissions get 100, nothing, and the final response", udp,
         [](scene& s) {
             sip_tas& tas = s.get("MESSAGE");
             s.get("MESSAGE");
             s.get("MESSAGE");
             EXPECT_TRUE(tas.xmit_response(200));
             EXPECT_FALSE(tas.xmit_reject(404));
             s.get("MESSAGE");
         },
         "0: 100 200 200 message 1600: end"},
        {"the same OPTIONS is handled twice", udp,
         [](scene& s) {
             s.get("OPTIONS").xmit_response(200);
             s.get("OPTIONS").xmit_response(200);
         },
         "0: 200 200 options options 1600: end"},
        {"a request with another Via is a new one", tcp,
         [](scene& s) {
             s.get("OPTIONS").xmit_response(200);
             s.wire.receive(peer_request("OPTIONS", "", "SIP/2.0/TCP 10.0.0.9;branch=2"));
             s.owner->tas->xmit_reject(404);
         },
         "0: 200 404 options options end"},
        {"the same REGISTER is handled twice", udp,
         [](scene& s) {
             s.get("REGISTER").xmit_register_response(200);
             s.get("REGISTER").xmit_register_response(200);
         },
         "0: 200 200 register register end"},
        {"a multicast REGISTER gets no error response", udp,
         [](scene& s) {
             s.wire.net.datagram(sip_wire::peer, peer_request("REGISTER"),
                                 {sip_multicast_addr, 5060});
             EXPECT_TRUE(s.owner->tas->xmit_register_response(403));
         },
         "0: register end"},
        {"an unsupported method doesn't reach the owner", udp,
         [](scene& s) { s.wire.receive(peer_request("SERVICE")); }, "0: 405 1600: end"},
        {"destroyed", udp, [](scene& s) { s.get("MESSAGE").destroy(); }, "0: 500 message end"},
        {"discarded", udp, [](scene& s) { s.get("MESSAGE").discard(); }, "0: message end"},
        {"the response is too long to be sent", udp,
         [](scene& s) {
             s.wire.receive(peer_request("OPTIONS", "", "SIP/2.0/UDP h;" + std::string(5000, 'x')));
             EXPECT_FALSE(s.owner->tas->xmit_response(200));
         },
         "0: options 1600: end"},
    });
}

TEST(sip_transactions, invite_server_schedules) {
    expect_schedules({
        {"a slow owner", udp, [](scene& s) { s.get_invite(); }, "0: invite 10: 100 "},
        {"a slow owner", tcp, [](scene& s) { s.get_invite(); }, "0: invite "},
        {"a retransmission gets the last provisional response, an early ACK nothing", udp,
         [](scene& s) {
             s.get_invite().xmit_provisional(180);
             s.get_invite();
             s.wire.receive(peer_request("ACK"));
         },
         "0: 180 180 invite "},
        {"no ACK", tcp, [](scene& s) { s.get_invite().xmit_reject(486); },
         "0: 486 invite 25: 486 75: 486 175: 486 375: 486 775: 486 1575: 486 1600: late end"},
        {"only the first ACK counts, whatever its branch", udp,
         [](scene& s) {
             s.get_invite().xmit_response(200);
             s.wire.receive(peer_request("ACK", "", "SIP/2.0/UDP other"));
             s.wire.receive(peer_request("ACK"));
             EXPECT_FALSE(s.owner->tas_invite->request());
             EXPECT_FALSE(s.owner->tas_invite->xmit_reject(486));
         },
         "0: 200 invite ack 250: end"},
        {"destroyed", udp, [](scene& s) { s.get_invite().destroy(); }, "0: 500 invite end"},
        {"the response is too long to be sent", udp,
         [](scene& s) {
             s.wire.receive(peer_request("INVITE", "", "SIP/2.0/UDP h;" + std::string(5000, 'x')));
             EXPECT_FALSE(s.owner->tas_invite->xmit_reject(486));
         },
         "0: invite 1600: late end"},
    });
}

TEST(sip_transactions, a_challenged_invite_is_sent_again) {
    scene s;
    sip_auth_data auth{.status = 407, .realm = "r", .method = "INVITE", .user = "a", .nonce = "n"};
    s.owner->then = [&](sip_transaction& transaction, SIPMessage& response) {
        auto& invite = static_cast<sip_tac_invite&>(transaction);
        invite.xmit_ack_request();
        EXPECT_TRUE(invite.restart(auth, 10));
        EXPECT_EQ(response.response_code(), 407u);
    };
    sip_tac_invite& invite = s.send_invite();
    EXPECT_FALSE(invite.restart(auth, 8));
    s.answer(407, "7 INVITE");
    s.owner->then = {};

    const std::string again = s.wire.sent().at(2);
    EXPECT_HAS(again, "SIP/2.0\r\nProxy-Authorization: Digest username=\"a\"");
    EXPECT_HAS(again, "To: <sip:b@h;user=phone>\r\nCall-ID: c\r\nCSeq: 10 INVITE");
    EXPECT_EQ(invite.restart_count(), 1u);

    s.answer(407, "7 INVITE"); // no open transaction has this CSeq
    EXPECT_EQ(s.story(), "0: ACK reject 50: INVITE 150: INVITE 350: INVITE 500: silence end");
}

TEST(sip_transactions, owners_may_end_any_object_within_a_callback) {
    using ending = void (*)(scene&, sip_transaction&);
    const ending endings[] = {
        [](scene&, sip_transaction& t) { t.destroy(); },
        [](scene&, sip_transaction& t) { t.cancel(), t.abandon(), t.destroy(); },
        [](scene& s, sip_transaction&) { s.owner.reset(); },
        [](scene& s, sip_transaction&) { s.wire.transport().transactions().clear(); },
    };
    void (*const occasions[])(scene&) = {
        [](scene& s) { s.send_register(); },
        [](scene& s) { s.send_register(), s.answer(487, "7 REGISTER"); },
        [](scene& s) { s.send_invite(); },
        [](scene& s) { s.send_invite(), s.answer(180, "7 INVITE"); },
        [](scene& s) { s.send_invite(), s.answer(200, "7 INVITE"); },
        [](scene& s) { s.wire.receive(peer_request("MESSAGE")); },
        [](scene& s) { s.wire.receive(peer_request("INVITE")); },
    };
    for (const ending end : endings)
        for (const auto occasion : occasions) {
            scene s(tcp);
            serial_ptr<sip_transaction> seen;
            unsigned calls = 0;
            s.owner->then = [&](sip_transaction& transaction, SIPMessage& message) {
                ++calls;
                seen = &transaction;
                const unsigned messages = SIPMessage::allocations().messages;
                end(s, transaction);
                ASSERT_TRUE(seen);
                ASSERT_GE(SIPMessage::allocations().messages, messages);
                EXPECT_EQ(message.call_id(), transaction.call_id());
            };
            occasion(s);
            s.wire.pass(1600);
            EXPECT_EQ(calls, 1u);
            EXPECT_FALSE(seen);
        }
}

TEST(sip_transactions, a_deleted_owner) {
    expect_schedules({
        {"its open requests are answered", udp,
         [](scene& s) {
             s.get("MESSAGE");
             s.get_invite();
             s.send_invite();
             s.owner->new_tac();
             s.wire.transport().forget_user(*s.owner);
         },
         "0: INVITE message invite end"},
        {"gets no more callbacks", udp,
         [](scene& s) {
             s.send_register();
             s.get_invite().xmit_reject(486);
             s.wire.transport().forget_user(*s.owner);
         },
         "0: REGISTER 486 invite 1600: end"},
        {"a running handler can still answer", udp,
         [](scene& s) {
             s.owner->then = [&](sip_transaction& tas, SIPMessage&) {
                 s.owner.reset();
                 static_cast<sip_tas&>(tas).xmit_response(200);
             };
             s.wire.receive(peer_request("MESSAGE"));
         },
         "0: 200 1600: end"},
        {"transactions of other owners stay", tcp,
         [](scene& s) {
             s.send_invite();
             transaction_owner(s.wire).new_tac();
         },
         "0: INVITE 1600: silence end"},
    });
}
