#include "common/os/module.h"
#include "test/test.h"
#include "test/unit/media/fake_channel.h"
#include "test/unit/script_run.h"

using namespace tarv_os;

namespace {

// Lets a script report that the newest media channel has its ports.
struct ports final : test_object {
    ports() : test_object("PORTS") {}
    void exe(const script_element&) override {
        fake_channel::all.back()->reports_to->initialized(
            {.addr = ip_addr::v4(10, 0, 0, 9), .rtp_port = 5004, .rtcp_port = 5005});
        serial_queue_run();
    }
};

} // namespace

// Media of the type LOCAL belong to another leg that ends in this device. Then the line gets an RTP
// channel in this device, too.
TEST(dummyvoip, a_line_connects_to_local_media) {
    rtp_channels = fake_channel::make;
    const ports named_in_the_script;
    const script_run run(R"(
<exe obj="modman"><start cmdline="media MEDIA"/></exe>
<exe obj="modman"><start cmdline="dummyvoip VOIP"/></exe>
<exe obj="test_voip_user"><create_voip_signaling voip="VOIP" ret="phone"/></exe>
<exe obj="phone"><create_call ret="caller"/></exe>
<exe obj="caller"><create_channel ret="media"/></exe>
<exe obj="caller"><ev><sig_setup><fty><fty_tarvelonics_remote_control/></fty></sig_setup></ev></exe>
<chk obj="caller"><ev><sig_conn/></ev></chk>
<chk obj="caller"><ev><sig_facility/></ev></chk>

<exe obj="media"><ev><channel_unpause/></ev></exe>
<chk obj="kernel"><box_unique_id ret="7"/></chk>
<chk obj="media"><ev><channel_unpause_ack ref="7"/></ev></chk>
<exe obj="media">
  <ev><channel_unpause_done ref="7">
    <channels src="LOCAL"><ch coder="G722" rate="8000"/><ch coder="G711A" rate="8000"/></channels>
  </channel_unpause_done></ev>
</exe>
<chk obj="test_watch"><_media_initialize/></chk>
<exe obj="PORTS"/>
<chk obj="phone">
  <ev><sig_channels channels_cmd="SIG_CHANNELS_PROPOSAL" channel="1">
    <channels src="LOCAL">
      <ch coder="G722" rate="8000" addr="10.0.0.9" port="5004"/>
      <ch coder="G711A" rate="8000" addr="10.0.0.9" port="5004"/>
    </channels>
  </sig_channels></ev>
</chk>
<exe obj="phone">
  <ev><sig_channels channels_cmd="SIG_CHANNELS_SELECT" channel="1">
    <channels src="REMOTE">
      <ch coder="DTMF"/><ch coder="G711A" addr="10.0.0.2" port="6004" xmit_packet="20"/>
    </channels>
  </sig_channels></ev>
</exe>
<chk obj="media"><ev><channel_media_initialized/></ev></chk>
<chk obj="media"><ev><channel_init model="CHANNEL_CODER_G711_A" count="20"/></ev></chk>
<chk obj="caller"><ev><sig_channels channels_cmd="SIG_CHANNELS_SELECT" channel="1"/></ev></chk>

<exe obj="caller"><ev><sig_rel/></ev></exe>
<chk obj="test_watch"><_dummyvoip_media_channel/></chk>
<chk obj="phone"><ev><sig_channels channels_cmd="SIG_CHANNELS_NONE"/></ev></chk>
<exe obj="media"><ev><channel_media_reject/></ev></exe>
<chk obj="media"><ev><ph_deactivate/></ev></chk>
)");
    EXPECT_EQ(run.error, "") << run.report;
    expect_shown(run, "media_config 16 10.0.0.2:6004;");
    rtp_channels = make_rtp_channel;
}
