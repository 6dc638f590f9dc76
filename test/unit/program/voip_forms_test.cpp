#include "common/lib/str.h"
#include "common/voip/channel_event.h"
#include "common/voip/fty_event.h"
#include "common/voip/ph_event.h"
#include "common/voip/ras_event.h"
#include "common/voip/signaling.h"
#include "test/unit/event_check.h"
#include "test/unit/hex.h"

using namespace tarv_os;

namespace {

template <class E>
E made(std::string_view xml) {
    event e = read_event(element_of(xml));
    EXPECT_TRUE(e.is<E>()) << xml;
    return std::move(*e.as<E>());
}

// Each row contains an event as a script sends it, the event as a script checks it, and the field
// that differs.
struct {
    const char* sent;
    const char* checked;
    const char* difference;
} const checks[] = {
    {"<sig_alert channel='3'><fty><fty_forked/></fty></sig_alert>", "<sig_alert/>", ""},
    {"<sig_alert channel='3'><fty><fty_forked/></fty></sig_alert>", "<sig_alert><fty/></sig_alert>",
     ""},
    {"<sig_alert channel='3'/>", "<sig_alert channel='4'/>", "channel"},
    {"<sig_alert/>", "<sig_conn/>", "type"},

    // Party numbers are equal if they print alike.
    {"<sig_info cdpn='4930'/>", "<sig_info cdpn='4930a'/>", ""},
    {"<sig_info cdpn='4930'/>", "<sig_info cdpn='+4930'/>", "cdpn"},
    {"<sig_info cdpn='+4930'/>", "<sig_info cdpn='I4930'/>", ""},
    {"<sig_info/>", "<sig_info cdpn=''/>", "cdpn"},
    {"<sig_info sig='7'/>", "<sig_info sig=''/>", "sig"},
    {"<sig_info kp='*1'/>", "<sig_info kp='*1'/>", ""},
    {"<sig_info dsp='Bob'/>", "<sig_info dsp=''/>", "dsp"},

    // A check must repeat user-user data, but may leave out a display text and a cause.
    {"<sig_disc pd='4' uui='hi'/>", "<sig_disc/>", "uui"},
    {"<sig_disc pd='4' uui='hi'/>", "<sig_disc uui='hi'/>", "uui"},
    {"<sig_disc pd='4' uui='hi'/>", "<sig_disc pd='4' uui='hi'/>", ""},
    {"<sig_disc dsp='Bob' cause='16'/>", "<sig_disc dsp='' cause='0'/>", ""},
    {"<sig_disc dsp='Bob'/>", "<sig_disc dsp='Ann'/>", "dsp"},
    {"<sig_disc/>", "<sig_disc cause='16'/>", "cause"},

    // Fast start proposals
    {"<sig_conn><faststart><a type='hex'>01</a></faststart></sig_conn>",
     "<sig_conn><faststart><b data='&#1;'/></faststart></sig_conn>", ""},
    {"<sig_conn><faststart><a type='hex'>01</a></faststart></sig_conn>",
     "<sig_conn><faststart/></sig_conn>", "faststart"},
    {"<sig_conn><faststart><a type='hex'>01</a></faststart></sig_conn>",
     "<sig_conn><faststart><a type='hex'>02</a></faststart></sig_conn>", "fastfast"},
    {"<sig_conn><faststart><a type='hex'>01</a></faststart></sig_conn>",
     "<sig_conn><faststart><a type='hex'>01</a><a type='hex'>01</a></faststart></sig_conn>",
     "faststart presence"},

    // The order of facilities matters.
    {"<sig_rel><fty><fty_hold_notify/><fty_mwi_activate number='2'/></fty></sig_rel>", "<sig_rel/>",
     ""},
    {"<sig_rel><fty><fty_hold_notify/><fty_mwi_activate number='2'/></fty></sig_rel>",
     "<sig_rel><fty><fty_hold_notify/><fty_mwi_activate/></fty></sig_rel>", ""},
    {"<sig_rel><fty><fty_hold_notify/><fty_mwi_activate number='2'/></fty></sig_rel>",
     "<sig_rel><fty><fty_hold_notify/><fty_mwi_activate number='3'/></fty></sig_rel>", "fty"},
    {"<sig_rel><fty><fty_hold_notify/><fty_mwi_activate number='2'/></fty></sig_rel>",
     "<sig_rel><fty><fty_mwi_activate/></fty></sig_rel>", "fty"},
    {"<sig_rel><fty><fty_hold_notify/></fty></sig_rel>",
     "<sig_rel><fty><fty_hold_notify/><fty_forked/></fty></sig_rel>", "fty"},
    {"<sig_rel><fty><fty_hold_notify/><fty_forked/></fty></sig_rel>",
     "<sig_rel><fty><fty_hold_notify/></fty></sig_rel>", "fty"},
    {"<sig_rel/>", "<sig_rel><fty/></sig_rel>", ""},

    {"<fty_ct_initiate cdpn='R12' email='B\u00f6'/>",
     "<fty_ct_initiate cdpn='R12' email='B\u00f6'/>", ""},
    {"<fty_ct_initiate email='B\u00f6'/>", "<fty_ct_initiate email='Bo'/>", "email"},
    {"<fty_cp_group_indication_off><member email='Ann'/></fty_cp_group_indication_off>",
     "<fty_cp_group_indication_off><member email='Bob'/></fty_cp_group_indication_off>", "member"},
    {"<fty_cp_group_indication_off callIdentifier='0102'/>",
     "<fty_cp_group_indication_off callIdentifier='0103'/>", "callIdentifier"},
    {"<fty_diversion_activate procedure='1'/>", "<fty_diversion_activate procedure='2'/>", ""},
    {"<fty_im_message sender='a'/>", "<fty_im_message sender='a' data=''/>", ""},
    {"<fty_im_message/>", "<fty_im_message sender=''/>", "sender"},
    {"<fty_presence_notify status='1' activity='28'/>",
     "<fty_presence_notify status='presence::closed' activity='presence::dnd'/>", ""},

    {"<ras_registration port='1'/>", "<ras_registration port='2'/>", ""},
    {"<ras_tarvelonics_data cmd='1'/>", "<ras_tarvelonics_data cmd='1'/>", ""},
    {"<ras_tarvelonics_data cmd='1'/>", "<ras_tarvelonics_data data=''/>", "data"},

    {"<ph_dtmf digit='5'/>", "<ph_dtmf_start digit='55'/>", ""},
    {"<ph_dtmf digit='5'/>", "<ph_dtmf digit='6'/>", "digit"},
    {"<ph_send hex='01 02 0A'/>", "<ph_send><data code='1' type='hex'>01020a</data></ph_send>", ""},
    {"<ph_send hex='01'/>", "<ph_send hex=''/>", ""},
    {"<ph_fax_recv_result hex='01'/>", "<ph_fax_recv_result hex=''/>", "data"},
    {"<ph_fax_recv_result hex='01' control='-1'/>", "<ph_fax_recv_result control='65535'/>", ""},
    {"<ph_link_info link_up='true'/>", "<ph_link_info link_up='false'/>", ""},

    {"<channel_init model='CHANNEL_CODER_G711_A' fax='true'/>", "<channel_init model='1'/>", ""},
    {"<channel_init srtp='33'/>", "<channel_init srtp='0x22'/>", "srtp"},
    {"<channel_unpause_done ref='5'><channels src='LOCAL'/></channel_unpause_done>",
     "<channel_unpause_done ref='5'><channels src='RELAY'/></channel_unpause_done>", ""},
    {"<channel_unpause_ack ref='5'/>", "<channel_unpause_ack ref='6'/>", "ref"},
    {"<channel_unpause_start ref='4294967295'/>", "<channel_unpause_start ref='-1'/>", ""},
    {"<channel_control pd='4' uui='hi'/>",
     "<channel_control><data type='hex'>03046869</data></channel_control>", ""},
    {"<channel_event_recording on='true'/>", "<channel_event_recording on='1'/>", "on"},
};

} // namespace

TEST(voip_forms, compare_the_relevant_fields) {
    for (const auto& [sent, checked, expected] : checks)
        EXPECT_EQ(difference(read_event(element_of(sent)), checked), expected) << sent << "\n"
                                                                               << checked;
}

TEST(voip_forms, fill_events_that_scripts_send) {
    const auto setup = made<sig_event_setup>(
        "<sig_setup cgpn='R12' cdps='34' source_email='B' channel='-1' reference='7'/>");
    EXPECT_EQ(setup.media.command, channels_command::proposal);
    EXPECT_EQ(setup.media.channel, any_channel);
    EXPECT_EQ(lib_string("%n %n %s %u", setup.cgpn, setup.cdps, setup.source_email.utf8(),
                         setup.reference),
              "R12 34 B 7");
    EXPECT_EQ(made<sig_event_rel>("<sig_rel cause='16'/>").cause, (cause_ie{0x80, 0x90}));

    const auto registration = made<ras_event_registration>(
        "<ras_registration><alias type='h323'>ab</alias><alias>c</alias>"
        "<alias type='e164'>12</alias></ras_registration>");
    EXPECT_EQ(hex(registration.alias.str()), "0100040061006200"
                                             "00000200"
                                             "3132");

    EXPECT_TRUE(made<ph_event_link_info>("<ph_link_info/>").enabled);
    EXPECT_EQ(made<ph_event_tone_off>("<ph_tone_off/>").channel, 0);
    EXPECT_EQ(made<ph_event_dtmf>("<ph_dtmf_start/>").channel, 0xffff);

    const auto diversion = made<fty_event_diversion_activate>(
        "<fty_diversion_activate procedure='FTY_DIVERSION_TYPE_BUSY'>"
        "<served number='12' email='Ann' url='ann@a'/><diverted_to number='R'/>"
        "</fty_diversion_activate>");
    EXPECT_EQ(diversion.served,
              fty_party(party_number::from_text("12"), ucs2_text(u"Ann"), "ann@a"));
    EXPECT_FALSE(diversion.diverted_to.number);
}

TEST(voip_forms, describe_media) {
    const auto e = made<sig_event_channels>(
        R"(<sig_channels><channels src="SIP" id="5" flags="CHANNELS_FLAG_NO_ICE">
        <key tag="1" mode="AES128-80">0102</key>
        <ch number="1" coder="G711A" addr="10.0.0.1" port="5004" xmit_packet="20" recv_packet="30" pt="8" rate="8000" flags="CHANNEL_FLAG_SC"/>
        <ch coder="T38"/><ch coder="G723-63"/>
        <audio-ice lite="true" fingerprint="abcd" usr="u" pwd="p">
          <candidate foundation="1" type="SRFLX" addr="10.0.0.2" rtp-port="6000" rtcp-port="6001"
             related-addr="10.0.0.1" related-rtp-port="5004" rtp-priority="7"/>
        </audio-ice></channels></sig_channels>)");
    trace_text trace(10000);
    channels_trace(trace, e.media.channels);
    std::string lines = trace.str();
    std::erase(lines, '\r');
    EXPECT_EQ(lines, R"(
      CHANNELS:,id(5),guid(00000000000000000000000000000000),flags(2)
      KEY:01002200********
    1:G711A/8000(8) s xmit(20) recv(30) 10.0.0.1:5004 ([::]:0) flags=1
    0:T38UDP/0(0) . xmit(0) recv(0) [::]:0 ([::]:0) flags=0
    0:-/0(0) . xmit(0) recv(0) [::]:0 ([::]:0) flags=0
      CANDIDATES:AUDIO,count(1),fingerprint(abcd),usr(u),pwd(********),lite
    1:SRFLX addr([10.0.0.2]:6000/6001) related([10.0.0.1]:5004/0) prio(7/0))");
    const channels record = channels::decode(e.media.channels);
    EXPECT_EQ(record.audio.pwd, "p");
    EXPECT_EQ(hex(record.key.material).substr(0, 8), "01020000");

    std::string coders = "<ch coder='G711A'/>";
    for (size_t i = 0; i < channels::max_coders; ++i)
        coders += "<ch coder='CN'/>";
    const auto full = made<sig_event_channels>("<sig_channels><channels>" + coders +
                                               "</channels></sig_channels>");
    EXPECT_EQ(channels::decode(full.media.channels).coders.size(), channels::max_coders);
}
