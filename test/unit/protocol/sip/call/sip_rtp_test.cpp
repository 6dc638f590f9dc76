// SIP calls whose media end in the device, with real channels.
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/sip_rig.h"
#include "test/unit/rig/media_rig.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

// An answered call whose channel is lent to an endpoint, and the peer's media.
class sip_rtp : public testing::Test {
protected:
    sip_rtp() {
        far_device_.emplace(net_, "FAR", rig->peer.addr.addr);
        far->open({.flags = channels::no_ice, .addr = rig->peer.addr.addr});
        device_.emplace(net_, "OWN", ip_addr::v4(10, 0, 0, 1));
        rig->add_gateway();
        rig->request("INVITE", offer(1));
        app = &rig->accept();
        app->channel.send(channel_event_init{{.coder = coder::g711a, .frame = 20}});
        channels own{.type = channels_type::local};
        own.add_coder({.coder = coder::g711a, .rate = 8000, .pt = 8});
        own.add_coder({.coder = coder::dtmf, .rate = 8000, .pt = 101});
        app->send(sig_event_conn{
            .media = {.channels = own.encode(), .command = channels_command::select}});
        app->send(endpoint, app->channel.last<channel_event_media_initialized>());
        serial_queue_run();
        rig->peer.join(rig->last("200"));
        rig->request("ACK");

        const std::string sdp = rig->last("200").body();
        const auto port = static_cast<uint16_t>(std::stoi(sdp.substr(sdp.find("m=audio ") + 8)));
        far->bearer().media_config(
            {media_type::g711a, ip_addr::v4(10, 0, 0, 1), port, uint16_t(port + 1)});
        endpoint.configure_g711();
        endpoint.tick();
    }
    ~sip_rtp() override {
        far.reset();
        EXPECT_TRUE(endpoint.close());
        EXPECT_TRUE(mem_client_count_is("rtp_channel", 0));
        EXPECT_TRUE(mem_client_count_is("sip_channel", 0));
        EXPECT_EQ(device_->host.socket_count(), 0u);
    }

    sip_extra offer(int version, const char* more = "") const {
        return {.body = lib_string(
                    "v=0\r\no=- 1 %u IN IP4 %a\r\ns=-\r\nc=IN IP4 %a\r\nt=0 0\r\n"
                    "m=audio %u RTP/AVP 8 101\r\na=rtpmap:101 telephone-event/8000\r\n%s",
                    version, far->own.addr, far->own.addr, far->own.rtp_port, more)};
    }
    // Lets both sides send three frames, and returns the frames that each side has received.
    std::string talk() {
        endpoint.to_send = "abc";
        for (const char frame : std::string("xyz     ")) {
            far->say(std::string(160, frame));
            endpoint.tick();
            rig->pass(1);
        }
        std::string heard = std::exchange(endpoint.played, {}) + far->take_audio();
        std::erase_if(heard, [](char c) { return c == '.' || c == ' '; });
        heard.erase(std::unique(heard.begin(), heard.end()), heard.end());
        return heard;
    }

    const std::unique_ptr<sip_rig> rig = std::make_unique<sip_rig>();

private:
    memory_network net_;
    std::optional<media_device> far_device_, device_;

protected:
    std::optional<media_party> far{std::in_place};
    speaking_endpoint endpoint;
    app_call* app = nullptr;
};

} // namespace

TEST_F(sip_rtp, a_call_carries_audio_and_digits) {
    EXPECT_EQ(talk(), "xyzabc");
    app->channel.send(ph_event_dtmf{.digit = '5'});
    far->bearer().rtp_dtmf('7');
    rig->pass(8);
    EXPECT_EQ(far->last<ph_event_dtmf_near>().digit, '5');
    EXPECT_EQ(app->channel.last<ph_event_dtmf>().digit, '7');

    rig->request("INVITE", offer(2, "a=recvonly\r\n"));
    EXPECT_HAS(rig->last("200").body(), "a=sendonly");
    rig->request("ACK");
    endpoint.configure_g711();
    EXPECT_EQ(talk(), "abc");

    rig->request("BYE");
    EXPECT_TRUE(app->received_until_release().ends_with("SIG_REL"));
    app->close();
}

TEST_F(sip_rtp, a_digit_that_comes_by_info_and_in_rtp_counts_once) {
    std::ignore = app->channel.received();
    rig->request("INFO", typed("application/dtmf-relay", "Signal=7\r\n"));
    far->bearer().rtp_dtmf('7');
    rig->pass(8);
    EXPECT_EQ(app->channel.received(), "PH-DTMF-START PH-DTMF");
    app->close();
}

TEST_F(sip_rtp, a_call_may_be_deleted_while_its_channel_is_lent) {
    EXPECT_EQ(talk(), "xyzabc");
    app->close();
    rig->pass(40 * ticks_per_second);
}
