// Two SIP phones at a PBX. One changes the media of their call, and the other refuses. Afterwards
// each must send its audio to where the other listens, in a codec and with a key that both know.
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/registrar/voip_interfaces.h"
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
    void begin_call(const char* number) {
        peer_.call_id = "call";
        peer_.other = lib_string("<sip:%s@pbx.example>", number);
        peer_.target = lib_string("sip:%s@pbx.example", number);
    }
    void join(const sip_sent& message) { peer_.join(message); }

    sip_sent last(const std::string& kind) {
        for (const memory_datagram& each : socket_.take_datagrams())
            received_.push_back({each.data.str()});
        for (auto at = received_.rbegin(); at != received_.rend(); ++at)
            if (at->kind() == kind)
                return *at;
        fail(("no " + kind + " was received").c_str());
    }

private:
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
        h323_rig rig;
        memory_vars vars;
        const auto module = start_module<module_entity>("sip", "SIP0", "0 B_TCP");
        started_pbx box("PBX0", "/mode master /gk-id pbx.example", "", "B");
        box.pbx().interfaces().add(provider_in(*module));
        pbx_admin_client(box).command("<add><admin pwd='master'/></add>");
        run_for(2 * ticks_per_second);
        box.put_user("anna", "10");
        box.put_user("bob", "20");
        phone anna(rig, "anna", 60), bob(rig, "bob", 70);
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
            EXPECT_TRUE(str::contains(offered, "m=audio 6000 RTP/")) << offered;
            EXPECT_EQ(str::contains(offered, key + "01"), str::contains(each.anna, key)) << offered;
            bob.respond(200, each.bob + (strcmp(direction, ";a=sendonly") ? "" : ";a=recvonly"));
        }
        const std::string answered = anna.last("200").body();
        EXPECT_TRUE(str::contains(answered, "m=audio 7000 RTP/")) << answered;
        EXPECT_EQ(str::contains(answered, key + "02"), str::contains(each.bob, key)) << answered;
        anna.request("BYE");
        run_for(40 * ticks_per_second);
        EXPECT_EQ(box.pbx().legs().count(), 0u);
    }
}

} // namespace
