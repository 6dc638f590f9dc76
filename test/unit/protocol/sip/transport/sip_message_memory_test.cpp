// When messages use too much memory, transactions are freed. Peers must not notice it.
#include "common/protocol/sip/transaction/sip_message_memory.h"

#include "test/unit/protocol/sip/sip_rig.h"
#include "test/unit/protocol/sip/transport/sip_transaction_owner.h"

using namespace tarv_os;

static std::string kinds_of(const std::vector<std::string>& messages) {
    std::string kinds;
    for (const std::string& message : messages)
        kinds += sip_sent{message}.kind() + " ";
    return kinds;
}

TEST(sip_message_memory, a_retransmission_is_answered_without_its_transaction) {
    const struct {
        const char* method;
        unsigned provisional, code;
        const char *sent, *callbacks;
    } cases[] = {
        {"MESSAGE", 0, 200, "200 200 ", "message "},
        {"OPTIONS", 0, 200, "200 200 ", "options options "},
        {"INVITE", 0, 407, "407 407 ", "invite invite "},
        {"INVITE", 0, 486, "486 486 ", "invite "},
        {"INVITE", 180, 486, "180 486 486 ", "invite "}, // the caller has stopped retransmitting
        {"INVITE", 0, 200, "200 200 ", "invite "},
    };
    for (const auto& c : cases) {
        sip_wire wire;
        transaction_owner owner(wire);
        owner.then = [&](sip_transaction& request, SIPMessage&) {
            if (request.kind() == sip_transaction::kind_id::tas) {
                static_cast<sip_tas&>(request).xmit_response(c.code);
                return;
            }
            auto& invite = static_cast<sip_tas_invite&>(request);
            invite.in_dialog = false;
            if (c.provisional)
                invite.xmit_provisional(c.provisional);
            c.code < 300 ? invite.xmit_response(c.code) : invite.xmit_reject(c.code);
        };
        wire.receive(peer_request(c.method));
        sip_message_memory::reduce_to(0);
        const bool stays = c.provisional || (c.code == 200 && c.method == std::string("INVITE"));
        EXPECT_EQ(wire.transport().transactions().servers().count(), stays) << c.method << c.code;
        wire.receive(peer_request(c.method));
        EXPECT_EQ(kinds_of(wire.sent()), c.sent) << c.method << c.code;
        EXPECT_EQ(owner.callbacks, c.callbacks) << c.method << c.code;
    }
}

// A script may send the same request again after its transaction has ended. It must be served
// again, even if memory is short.
TEST(sip_message_memory, a_request_that_can_be_repeated_is_served_again) {
    for (const char* method : {"REGISTER", "INVITE"}) {
        sip_wire wire;
        transaction_owner owner(wire);
        for (int time = 0; time < 2; ++time) {
            wire.receive(peer_request(method));
            if (method == std::string("INVITE")) {
                ASSERT_NE(owner.tas_invite.get(), nullptr);
                owner.tas_invite->xmit_reject(403);
                wire.receive(peer_request("ACK"));
            } else {
                ASSERT_NE(owner.tas.get(), nullptr);
                owner.tas->xmit_reject(403);
            }
            sip_message_memory::reduce_to(0);
        }
        EXPECT_EQ(owner.callbacks, method == std::string("INVITE") ? "invite ack invite ack "
                                                                   : "register register ");
    }
}

// A call must send the same messages if unused buffer space has been freed before each step.
TEST(sip_message_memory, messages_trimmed_to_size_can_grow_again) {
    const std::string tag(300, 't');
    std::vector<std::vector<std::string>> stories;
    for (const bool cut : {false, true}) {
        sip_wire wire;
        transaction_owner owner(wire);
        owner.then = [&](sip_transaction& invite, SIPMessage& response) {
            if (response.response_code() >= 200)
                static_cast<sip_tac_invite&>(invite).xmit_ack_request();
        };
        sip_tac_invite& invite = owner.new_invite();
        invite.xmit_invite_request(owner.dialog, {.sdp = "v=0"});
        const size_t size_before = invite.request()->size();
        const auto answer = [&](unsigned code, const char* cseq) {
            if (cut)
                sip_message_memory::reduce_to(0);
            wire.receive(with_crlf(lib_string("SIP/2.0 %u X\nVia: SIP/2.0/UDP v\n"
                                              "From: <sip:a@h>;tag=1\nTo: <sip:b@h>;tag=%s\n"
                                              "Call-ID: c\nCSeq: %s\n\n",
                                              code, tag, cseq)));
        };
        answer(180, "7 INVITE");
        EXPECT_EQ(invite.request()->size() < size_before, cut);
        answer(407, "7 INVITE");
        EXPECT_TRUE(invite.restart(1'000'000'000));
        answer(200, "1000000000 INVITE");
        stories.push_back(wire.sent());
    }
    EXPECT_EQ(stories[0], stories[1]);
}

TEST(sip_message_memory, notifications_to_an_unreachable_phone_are_dropped) {
    sip_wire wire;
    transaction_owner phone(wire);
    const sip_transaction_table& all = wire.transport().transactions();
    const auto light = [&](uint32_t lamp) {
        phone.new_tac(lamp).xmit_notify_request(phone.dialog, {.event = sip_event_package::dialog});
    };
    for (uint32_t lamp = 0; lamp < 100; ++lamp)
        light(lamp);
    wire.pass(ticks_per_second);
    sip_message_memory::reduce_to(0);
    EXPECT_EQ(all.clients().count(), 100u); // the phone may only have missed one or two datagrams
    wire.pass(ticks_per_second);
    light(100);
    sip_message_memory::reduce_to(500);
    ASSERT_LE(all.clients().count(), 3u);
    // The first notification still reaches the phone when it returns.
    EXPECT_EQ(all.clients().first()->cseq(), 0u);
}

// The call needs this ACK, because services of the call layer wait for it.
TEST(sip_message_memory, a_refused_change_of_a_call_is_kept_until_its_ack) {
    for (const uint32_t waits : {0u, 5 * ticks_per_second}) {
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming();
        rig.request("INVITE", {.body = sdp_at("10.0.0.9", "m=image 6200 udptl t38", 2)});
        app.send_media(app_media(channels_command::select));
        app.send_facility(fty_event_remote_hold{});
        rig.pass(waits);
        EXPECT_TRUE(rig.sent().ends_with("488"));
        sip_message_memory::reduce_to(0);
        rig.request("ACK");
        EXPECT_EQ(rig.sent(), "INVITE") << waits;
    }
}
