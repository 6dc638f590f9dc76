#include "common/voip/channel_event.h"
#include "common/voip/ph_event.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(media_event, traces) {
    const packet relay = packet_from_type(channels_type::relay);
    const std::string dump =
        "\r\n      CHANNELS:RELAY,id(0),guid(" + std::string(32, '0') + "),flags(1)";
    const media_config config{.media_type = 16,
                              .addr = ip_addr::v4(10, 0, 0, 1),
                              .rtp_port = 5004,
                              .xmit_type = 8,
                              .recv_type = 9};
    const struct {
        event e;
        std::string text;
    } cases[] = {
        {channel_event_init{}, "CHANNEL_INIT -,0,"},
        {channel_event_init{{.coder = coder::g711a,
                             .frame = 20,
                             .sc = true,
                             .srtp = srtp_suite::aes128_32,
                             .keying = srtp_keying::sdes_dtls}},
         "CHANNEL_INIT G711A,20,sx0k0"},
        {channel_event_init{{.coder = coder::g729,
                             .frame = 60,
                             .cng = true,
                             .exclusive = true,
                             .dtmf = false,
                             .fax = true,
                             .srtp = 1,
                             .keying = srtp_keying::no_srtp,
                             .local = true,
                             .record = "http://10.0.0.2/a"}},
         "CHANNEL_INIT G729,60,ecfx0k4n local record:http://10.0.0.2/a"},
        {channel_event_connect{.first = 1, .second = 2, .reverse = true},
         "CHANNEL_CONNECT(1,2,reverse)"},
        {channel_event_connect{.local_only = true}, "CHANNEL_CONNECT(0,0,local only)"},
        {channel_event_pcm_info{1, 2}, "CHANNEL_PCM_INFO(1,2)"},
        {channel_event_switch_connect{1, 2, 3, 4, true},
         "CHANNEL_SWITCH_CONNECT(1/2 3/4, local=1)"},
        {channel_event_switch_disconnect{1, 2, 3, 4},
         "CHANNEL_SWITCH_DISCONNECT(1/2 3/4, local=0)"},
        {channel_event_unpause_ack{0x1f}, "CHANNEL_UNPAUSE_ACK ref(1f)"},
        {channel_event_unpause_start{0x1f}, "CHANNEL_UNPAUSE_START ref(1f)"},
        {channel_event_unpause_done{0x1f, relay}, "CHANNEL_UNPAUSE_DONE ref(1f)" + dump},
        {channel_event_unpause_done{.faststart = relay},
         "CHANNEL_UNPAUSE_DONE ref(0) faststart\r\n      CHANNELS:-"},
        {channel_event_recording{true}, "CHANNEL_RECORDING(on=1)"},
        {channel_event_media_config{config}, "CHANNEL_MEDIA_CONFIG (10,10.0.0.1:5004,8/9)"},
        {channel_event_media_config_failed{3}, "CHANNEL_MEDIA_CONFIG_FAILED(03)"},
        {channel_event_media_statistics{true, {1, 2, 3}}, "CHANNEL_MEDIA_STATISTICS xmit(1,2,3)"},
        {channel_event_media_statistics{}, "CHANNEL_MEDIA_STATISTICS recv(0,0,0)"},
        {channel_event_callerid_sent_recv{}, "CHANNEL_CALLERID_SENT_RECV(0)"},
        {channel_event_callerid_sent{}, "CHANNEL-CALLERID-SENT"},
        {channel_event_failed{7}, "CHANNEL_FAILED 7"},

        {ph_event_fax_send{0x1f}, "PH-FAX-SEND(control=0x1f)"},
        {ph_event_fax_recv_result{0x1f}, "PH-FAX-RECV-RESULT(control=0x1f)"},
        {ph_event_callprog_tone{1, 2, 3, 4},
         "PH-CALLPROG-TONE(freq1=1,freq2=2,level=3,msec_since_previous=4)"},
        {ph_event_flash_gen{0x1f}, "PH-FLASH-GEN(1f)"},
        {ph_event_dtmf_start{'5', 1}, "PH-DTMF-START('5',remote)"},
        {ph_event_dtmf{dtmf_digit('c')}, "PH-DTMF('C',local)"},
        {ph_event_dtmf{dtmf_digit('#'), 1}, "PH-DTMF('#',remote)"},
        {ph_event_dtmf_recv{0x1f}, "PH-DTMF-RECV(1f)"},
        {ph_event_baudrate{9600}, "PH-BAUDRATE 9600"},
        {ph_event_link_info{.iftype = 1, .ifmtu = 2, .ifspeed = 3, .nego = 4, .dupcap = 5},
         "PH-LINK-INFO(down) info802{iftype=1 ifmtu=2 ifspeed=3 nego=4 dupcap=5}"},
        {ph_event_link_info{.link_up = true},
         "PH-LINK-INFO(up) info802{iftype=0 ifmtu=0 ifspeed=0 nego=0 dupcap=0}"},
    };
    for (const auto& [e, text] : cases) {
        trace_text out(500);
        e.trace(out);
        EXPECT_EQ(out.str(), text);
    }
}

TEST(tone_sets, are_found_by_number) {
    using cadence = decltype(ph_event_tone_on::cadence);
    const struct {
        int set;
        tone which;
        uint16_t code, value;
        cadence times;
    } cases[] = {
        {0, tone::line_ringback, 0x8000, 500, {1000, 3000}},
        {0, tone::busy, 0, 500, {500, 500}},
        {0, tone::beep, 0x6000, 0, {200, 65535}},
        {2, tone::line_ringback, 0x8005, 500, {2000, 4000}},
        {2, tone::busy, 6, 500, {500, 500}},
        {3, tone::line_ringback, 0x8004, 500, {400, 200, 390, 2010}},
        {3, tone::busy, 2, 500, {375, 375}},
        {15, tone::ringback, 0x8000, 500, {990, 3990}},
        {15, tone::busy, 0, 500, {250, 250}},
        {27, tone::busy, 0, 500, {500, 500}},
    };
    for (const auto& c : cases) {
        const ph_event_tone_on& on = country_tone(c.set, c.which);
        EXPECT_EQ(on.tone, c.code) << c.set;
        EXPECT_EQ(on.value, c.value);
        EXPECT_EQ(on.cadence, c.times);
        EXPECT_EQ(on.channel, ph_event_tone_on::no_channel);
    }
    std::string list;
    for (const tone_set_name& name : tone_set_names())
        list += lib_string("%s %i,", name.title, name.number);
    EXPECT_EQ(list, "EUROPE-PBX 0,EUROPE-PUBLIC 1,US 2,UK 3,ITALY-PBX 10,ITALY-PUBLIC 4,"
                    "CZECH-PBX 5,CZECH-PUBLIC 6,SWEDEN 7,FRANCE 8,SWISS 9,BELGIUM 11,"
                    "NETHERLANDS 12,NORWAY 13,DENMARK 14,GERMANY 15,SPAIN 16,FINLAND 17,"
                    "AUSTRIA 18,IRELAND 19,AUSTRALIA 20,NEWZEALAND 21,MALAYSIA 22,TURKEY 23,"
                    "RUSSIA 24,SOUTH AFRICA 25,BRAZIL 26,");
}
