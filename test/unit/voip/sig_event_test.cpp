#include "common/voip/dect_event.h"
#include "common/voip/ras_event.h"
#include "common/voip/signaling.h"
#include "test/unit/hex.h"

#include <gtest/gtest.h>

using namespace tarv_os;

static octets octets_of(std::string_view text) {
    return octets(text);
}

static std::string trace_of(const event& e) {
    trace_text out(1000);
    e.trace(out);
    return out.str();
}

struct traced {
    event e;
    const char* text;
};

TEST(sig_event, traces) {
    const party_number cgpn = party_number::from_text("+4930");
    const party_number cdpn = party_number::from_text("R12");
    const ip_addr v4 = ip_addr::v4(10, 0, 0, 1);
    const traced cases[] = {
        {sig_event_accept{.cause = cause_ie::of(cause_user_busy)}, "SIG_ACCEPT NULL, User busy"},
        {sig_event_accept{}, "SIG_ACCEPT NULL, No cause"},
        {sig_event_accept_complete{.cancelled = true}, "SIG_ACCEPT_COMPLETE cancelled"},
        {sig_event_setup{.cgpn = cgpn, .cdpn = cdpn},
         "SIG_SETUP faststart=0 channel=0 cmd=PROPOSAL cgpn=I4930 cdpn=R12\r\n      CHANNELS:-"},
        {sig_event_setup_ack{.in_band_info = true, .media = {.channel = any_channel}},
         "SIG_SETUP_ACK inband-info channel=-1 cmd=NONE\r\n      CHANNELS:-"},
        {sig_event_info{.cdpn = cdpn,
                        .keypad = octets_of("*1"),
                        .signal = {0x40},
                        .display = octets_of("Hi"),
                        .cgpn = cgpn,
                        .sending_complete = true},
         "SIG_INFO, cdpn=R12, kp=*1, sig=0x40, dsp=Hi, cgpn=I4930, sc=1"},
        {sig_event_info{}, "SIG_INFO, cdpn=, kp=, sig=, dsp=, cgpn=, sc=0"},
        {sig_event_progress{.media = {.command = channels_command{5}}},
         "SIG_PROGRESS cmd=???\r\n      CHANNELS:-"},
        {sig_event_call_proc{
             .media = {.command = channels_command::select, .faststart = {{packet("x")}}},
             .in_band_info = true},
         "SIG_CALL_PROC inband-info faststart channel=0 cmd=SELECT\r\n      CHANNELS:-"},
        {sig_event_alert{.media = {.command = channels_command::request}},
         "SIG_ALERT channel=0 cmd=REQUEST\r\n      CHANNELS:-"},
        {sig_event_conn{.cn = cgpn, .media = {.channel = 2, .faststart = {{packet("x")}}}},
         "SIG_CONN faststart=1 channel=2 cmd=NONE cn='I4930'\r\n      CHANNELS:-"},
        {sig_event_channels{.media = {.command = channels_command::close}},
         "SIG_CHANNELS channel=0 cmd=CLOSE role=ice-controlled\r\n      CHANNELS:-"},
        {sig_event_disc{.cause = cause_ie::of(cause_normal),
                        .in_band_info = true,
                        .user_user = octets_of("\x04hello"),
                        .display = octets_of("Bye"),
                        .signal = {0x4f}},
         "SIG_DISC inband-info\r\n      CAU = 80 90\r\n      SIG = 4f\r\n      PD  = 4\r\n"
         "      UUI = hello\r\n      DSP = Bye (3)"},
        {sig_event_rel{}, "SIG_REL"},
        {sig_event_user_info{.user_user = octets_of("\x04hello")}, "SIG_USER_INFO,pd=4,uui=hello"},
        {sig_event_user_info{}, "SIG_USER_INFO,pd=0,uui="},
        {sig_event_media_info{.recv = {.coder = 1, .srtp = true, .packet_loss = 5},
                              .xmit = {.coder = 2,
                                       .silence_compression = true,
                                       .comfort_noise = true,
                                       .round_trip = 7,
                                       .jitter = 6},
                              .protocol = "SIP",
                              .security = "SRTP",
                              .local_addr = v4,
                              .local_port = 16384,
                              .remote_port = 5004},
         "SIG_MEDIA_INFO xmit(2,0,6,7,SC,CN) recv(1,5,0,0,SRTP) 10.0.0.1:16384->:::5004 SIP  SRTP"},
        {sig_event_security_info{.st_secure = true}, "SIG_SECURITY_INFO st_secure"},
    };
    for (const auto& [e, text] : cases)
        EXPECT_EQ(trace_of(e), text);
}

TEST(dect_event, traces_hide_the_pin) {
    const std::string long_data(70, 'k');
    const traced cases[] = {
        {sig_event_dect_add{.ref = 18,
                            .ipei = "00077 0123456",
                            .anonymous = true,
                            .display = "Anna",
                            .pin = "4711",
                            .subscription = byte_view(long_data),
                            .cki = "1",
                            .cipher_key = byte_view(long_data),
                            .mcid = "m",
                            .e164 = "123",
                            .dev_mm_support = 2,
                            .user_assigned = true,
                            .unknown = true},
         "SIG_DECT_ADD(ref=0x12,ipei=00077 0123456,dsp=\"Anna\",pin=********,subs_len=32,cki=\"1\","
         "ciph_len=64,mcid=\"m\",e164=123,dev mm support=2,anonymous,user-assigned,unknown)"},
        {sig_event_dect_add{},
         "SIG_DECT_ADD(ref=0x0,ipei=,dsp=\"\",pin=,subs_len=0,cki=\"\",ciph_len=0,mcid=\"(NULL)\","
         "e164=,dev mm support=0)"},
        {sig_event_dect_mcid_update{.ref = 1}, "SIG_DECT_MCID_UPDATE(ref=0x1,mcid=\"\")"},
    };
    for (const auto& [e, text] : cases)
        EXPECT_EQ(trace_of(e), text);
}

TEST(ras_event, traces_and_shows_its_aliases) {
    const ip_addr v6{{0x20, 1, 0xd, 0xb8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};
    const traced cases[] = {
        {ras_event_registration{.addr = v6, .port = 1719, .verify = true, .v6 = true},
         "RAS_REGISTRATION([2001:db8::1]:1719) verify v6"},
        {ras_event_registration_confirm{}, "RAS_REGISTRATION_CONFIRM "},
        {ras_event_registration_reject{.verify = true, .reason = 0x12},
         "RAS_REGISTRATION_REJECT verify reason=0x12"},
        {ras_event_registration_up{.v6 = true}, "RAS_REGISTRATION_UP v6"},
    };
    for (const auto& [e, text] : cases)
        EXPECT_EQ(trace_of(e), text);

    const event e = ras_event_discovery{.alias = packet("alias")};
    ASSERT_TRUE(e.data());
    EXPECT_EQ(e.data()->str(), "alias");
    EXPECT_FALSE(event(ras_event_registration_down{.info = packet("info")}).data());
}

TEST(sig_event, a_called_number_has_no_presentation) {
    sig_event_setup setup;
    setup.set_called(party_number::from_text("R12"));
    EXPECT_EQ(hex(setup.cdpn.view()), "803132");
    EXPECT_EQ(setup.hops, 64);
}

TEST(sig_event, free_media_keeps_the_command_and_the_channel) {
    sig_event_setup setup{.facilities = {{packet("f")}},
                          .media = {.channels = packet("c"),
                                    .command = channels_command::select,
                                    .channel = 3,
                                    .faststart = {{packet("x")}}}};
    setup.free_media();
    EXPECT_TRUE(setup.facilities.empty() && setup.media.faststart.empty() && !setup.media.channels);
    EXPECT_EQ(setup.media.command, channels_command::select);
    EXPECT_EQ(setup.media.channel, 3);
}
