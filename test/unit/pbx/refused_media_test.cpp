// Two phones at a PBX. One changes the media of their call, and the other refuses. Afterwards each
// must send its audio to where the other listens, in a codec and with a key that both know.
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/h323/channel/channel_rig.h"
#include "test/unit/protocol/sip/sip_peer.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/pbx_admin_client.h"
#include "test/unit/rig/pbx_rig.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

// A phone that the test plays.
class phone {
public:
    phone(h323_rig& rig, const char* name, uint8_t host)
        : addr_(ip_addr::v4(192, 0, 2, host)), pbx_{rig.b.addr, 5060},
          socket_(rig.net.add_host(name, addr_)), text_addr_(lib_string("%a", addr_)) {
        socket_.bind_datagrams(5060);
        peer_ = {.addr = {addr_, 5060},
                 .call_id = name,
                 .own = lib_string("<sip:%s@pbx.example>;tag=p", name),
                 .other = lib_string("<sip:%s@pbx.example>", name),
                 .target = "sip:pbx.example",
                 .contact = lib_string("<sip:%s@%a>", name, addr_),
                 .cseq = host * 100u};
        request("REGISTER");
    }

    void request(const std::string& method, const std::string& lines = {}) {
        socket_.send_to(pbx_, peer_.request(method, sdp(lines)));
    }
    void respond(unsigned code, const std::string& lines = {}) {
        socket_.send_to(pbx_, peer_.response(last("INVITE"), code, sdp(lines)));
    }
    void repeat_sdp(const std::string& lines) { // with the same version
        --version_;
        respond(200, lines);
    }
    void begin_call(const char* number) {
        peer_.call_id = "call";
        peer_.other = lib_string("<sip:%s@pbx.example>", number);
        peer_.target = lib_string("sip:%s@pbx.example", number);
    }
    void join(const sip_sent& message) { peer_.join(message); }

    std::string newest() {
        take_messages();
        return received_.empty() ? "" : received_.back().kind();
    }
    sip_sent last(const std::string& kind) {
        take_messages();
        for (auto at = received_.rbegin(); at != received_.rend(); ++at)
            if (at->kind() == kind)
                return *at;
        fail(("no " + kind + " was received").c_str());
    }

private:
    void take_messages() {
        for (const memory_datagram& each : socket_.take_datagrams())
            received_.push_back({each.data.str()});
    }
    sip_extra sdp(const std::string& lines) {
        return {.body = lines.empty() ? "" : sdp_at(text_addr_.c_str(), lines, ++version_)};
    }

    const ip_addr addr_;
    const memory_endpoint pbx_;
    memory_peer socket_;
    const std::string text_addr_;
    sip_peer peer_;
    std::vector<sip_sent> received_;
    unsigned version_ = 0;
};

struct small_office {
    small_office() {
        rig.kernel.unique_id_step = 1;
        box.pbx().interfaces().add(provider_in(*sip_));
        pbx_admin_client(box).command("<add><admin pwd='master'/></add>");
        run_for(2 * ticks_per_second);
        box.put_user("anna", "10");
        box.put_user("bob", "20");
    }

    h323_rig rig;

private:
    memory_vars vars_;
    const std::unique_ptr<module_entity> sip_ =
        start_module<module_entity>("sip", "SIP0", "0 B_TCP");
    const std::unique_ptr<module_entity> media_ = start_module<module_entity>("media", "MEDIA");
    const remembering_rtp::in_use rtp_;

public:
    started_pbx box{"PBX0", "/mode master /gk-id pbx.example", "", "B"};
};

const std::string key = "a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:" + std::string(38, 'A');

TEST(refused_media, both_phones_keep_their_earlier_media) {
    const std::string plain_anna = "m=audio 6000 RTP/AVP 8 0", plain_bob = "m=audio 7000 RTP/AVP 8";
    const struct {
        std::string anna, bob; // their media before the change
        std::string offer;     // Anna's new media
        unsigned code;         // Bob's answer; 0: none
    } cases[] = {
        {plain_anna, plain_bob, "m=audio 6010 RTP/AVP 8 0", 488},
        {plain_anna, plain_bob, "m=audio 6000 RTP/AVP 0", 500},
        {plain_anna, plain_bob, "m=audio 0 RTP/AVP 8;m=image 6010 udptl t38", 488},
        {plain_anna, plain_bob, "m=audio 6000 RTP/SAVP 8;" + key + "03", 488},
        {"m=audio 6000 RTP/SAVP 8;" + key + "01", "m=audio 7000 RTP/SAVP 8;" + key + "02",
         "m=audio 6000 RTP/SAVP 8;" + key + "03", 500},
        {"m=audio 6000 RTP/SAVP 8;" + key + "01", "m=audio 7000 RTP/SAVP 8;" + key + "02",
         "m=audio 6000 RTP/SAVP 8;" + key + "03", 0},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.offer);
        small_office office;
        phone anna(office.rig, "anna", 60), bob(office.rig, "bob", 70);
        anna.begin_call("20");
        anna.request("INVITE", each.anna);
        bob.join(bob.last("INVITE"));
        bob.respond(200, each.bob);
        anna.join(anna.last("200"));
        anna.request("ACK");

        anna.request("INVITE", each.offer);
        if (each.code)
            bob.respond(each.code);
        run_for(each.code ? ticks_per_second : 10 * ticks_per_second);
        // Ends the test if Anna's phone has been told otherwise.
        anna.last(each.code ? "488" : "504");
        anna.request("ACK");

        // Anna holds and retrieves Bob.
        for (const char* direction : {";a=sendonly", ";a=sendrecv"}) {
            anna.request("INVITE", each.anna + direction);
            anna.request("ACK");
            const std::string offered = bob.last("INVITE").body();
            EXPECT_HAS(offered, "m=audio 6000 RTP/");
            EXPECT_EQ(str::contains(offered, key + "01"), str::contains(each.anna, key)) << offered;
            bob.respond(200, each.bob + (strcmp(direction, ";a=sendonly") ? "" : ";a=recvonly"));
        }
        const std::string answered = anna.last("200").body();
        EXPECT_HAS(answered, "m=audio 7000 RTP/");
        EXPECT_EQ(str::contains(answered, key + "02"), str::contains(each.bob, key)) << answered;
        anna.request("BYE");
        run_for(40 * ticks_per_second);
        EXPECT_EQ(office.box.pbx().legs().count(), 0u);
    }
}

// Bob's phone is slow, and accepts the new port after Anna's phone has returned to its earlier one.
TEST(refused_media, a_late_answer_makes_both_phones_negotiate_again) {
    small_office office;
    phone anna(office.rig, "anna", 60), bob(office.rig, "bob", 70);
    anna.begin_call("20");
    anna.request("INVITE", "m=audio 6000 RTP/AVP 8");
    bob.join(bob.last("INVITE"));
    bob.respond(200, "m=audio 7000 RTP/AVP 8");
    anna.join(anna.last("200"));
    anna.request("ACK");

    anna.request("INVITE", "m=audio 6010 RTP/AVP 8");
    run_for(4 * ticks_per_second);
    EXPECT_EQ(anna.newest(), "504");
    anna.request("ACK");
    bob.repeat_sdp("m=audio 7000 RTP/AVP 8");
    run_for(ticks_per_second);
    EXPECT_EQ(anna.newest(), "INVITE");
    anna.respond(200, "m=audio 6000 RTP/AVP 8");
    run_for(ticks_per_second);
    EXPECT_HAS(bob.last("INVITE").body(), "m=audio 6000 ");
}

// Anna's phone would answer an offer with a new key in its ACK, and Bob's phone wouldn't learn it.
TEST(refused_media, a_phone_with_srtp_gets_no_offer_if_the_other_refuses_to_make_one) {
    small_office office;
    phone anna(office.rig, "anna", 60), bob(office.rig, "bob", 70);
    anna.begin_call("20");
    anna.request("INVITE", "m=audio 6000 RTP/SAVP 8;" + key + "01");
    bob.join(bob.last("INVITE"));
    bob.respond(200, "m=audio 7000 RTP/SAVP 8;" + key + "02");
    anna.join(anna.last("200"));
    anna.request("ACK");

    anna.request("INVITE");
    bob.respond(488);
    EXPECT_EQ(anna.newest(), "488");
}

// Returns the port to which Bob's H.323 phone sends after each offer of Anna's SIP phone.
std::vector<uint16_t> ports_after(std::initializer_list<const char*> offers,
                                  const h323_phone_kind& kind, bool has_fax) {
    small_office office;
    h323_rig& rig = office.rig;
    phone anna(rig, "anna", 60);
    app_line& bob = rig.a.add_line(rig.account(rig.a.provider(), "bob", ""));
    bob.call_options = kind.call_options;
    run_for(2 * ticks_per_second);
    anna.begin_call("20");
    anna.request("INVITE", "m=audio 6000 RTP/AVP 8");
    run_for(10);
    app_call& at_bob = bob.accept();
    at_bob.channel.send(channel_event_init{{.coder = coder::g711a, .frame = 20, .fax = has_fax}});
    std::vector<uint16_t> coders{coder::g711a, coder::dtmf};
    if (has_fax)
        coders.push_back(coder::t38udp);
    at_bob.send(sig_event_conn{.media = {descriptor_of(channels_type::local, coders),
                                         channels_command::select, any_channel}});
    run_for(2 * ticks_per_second);
    anna.join(anna.last("200"));
    anna.request("ACK");

    std::vector<uint16_t> ports;
    for (const char* offer : offers) {
        anna.request("INVITE", offer);
        run_for(ticks_per_second);
        const std::string response = anna.newest();
        anna.request("ACK");
        ports.push_back(remembering_rtp::all.back()->remote.rtp_port);
        const bool accepted = str::contains(offer, lib_string(" %u ", ports.back()));
        EXPECT_EQ(response, accepted ? "200" : "488") << offer;
    }
    anna.request("BYE");
    at_bob.close_channel();
    run_for(40 * ticks_per_second);
    EXPECT_EQ(office.box.pbx().legs().count(), 0u);
    rig.close_all();
    return ports;
}

TEST(refused_media, an_h323_phone_keeps_its_earlier_media) {
    for (const h323_phone_kind& kind : h323_phone_kinds)
        for (const bool has_fax : {false, true}) {
            SCOPED_TRACE(kind.name);
            const uint16_t to_fax = has_fax ? 6020 : 6000, to_next_fax = has_fax ? 6030 : 6000;
            EXPECT_EQ(
                ports_after(
                    {"m=audio 6010 RTP/AVP 18", "m=audio 6010 RTP/AVP 97;a=rtpmap:97 opus/48000/2",
                     "m=audio 0 RTP/AVP 8", "m=audio 0 RTP/AVP 8;m=video 6010 RTP/AVP 31",
                     "m=audio 0 RTP/AVP 8;m=image 6020 udptl t38",
                     "m=image 6030 udptl t38;m=audio 0 RTP/AVP 8", "m=audio 6040 RTP/AVP 8"},
                    kind, has_fax),
                (std::vector<uint16_t>{6000, 6000, 6000, 6000, to_fax, to_next_fax, 6040}));
        }
}

} // namespace
