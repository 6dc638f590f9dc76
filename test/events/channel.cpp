#include "common/voip/channel_event.h"

#include "common/os/module.h"
#include "test/doubles/test_media_channel.h"
#include "test/events/voip_values.h"

namespace tarv_os {

static const plain_forms<
    channel_event_connect, channel_event_connect_remote, channel_event_disconnect,
    channel_event_pcm_info, channel_event_msg, channel_event_switch_allocated,
    channel_event_switch_connect, channel_event_switch_disconnect, channel_event_pause,
    channel_event_unpause, channel_event_efc, channel_event_reservation,
    channel_event_reservation_complete, channel_event_media_reject, channel_event_media_bind,
    channel_event_media_unbind, channel_event_media_unbind_complete,
    channel_event_media_local_config, channel_event_media_config, channel_event_media_config_failed,
    channel_event_media_statistics, channel_event_media_connected, channel_event_media_disconnected,
    channel_event_media_get_stun, channel_event_media_sendrecv, channel_event_media_recvonly,
    channel_event_media_sendonly, channel_event_media_inactive, channel_event_fwd_attach,
    channel_event_fwd_active, channel_event_callerid, channel_event_callerid_stop,
    channel_event_callerid_sent_recv, channel_event_callerid_sent, channel_event_control_ack,
    channel_event_failed, channel_event_rtpch_start, channel_event_rtpch_started,
    channel_event_rtpch_stop, channel_event_rtpch_stopped>
    channel_forms;

static const script_form channel_init([](channel_event_init& e, script_fields& f) {
    f("local", e.config.local);
    f("model", e.config.coder, as::flags);
    f("count", e.config.frame);
    f("exclusive", e.config.exclusive);
    f("srtp", e.config.srtp);
    f("fax", e.config.fax);
    f("audio-only", e.config.audio_only);
});

static const script_form channel_recording("channel_event_recording",
                                           [](channel_event_recording& e, script_fields& f) {
                                               f("on", e.on);
                                           });

static const script_form channel_control([](channel_event_control& e, script_fields& f) {
    const packet sent = e.control;
    f("data", e.control, as::compared_apart);
    if (const octets data = test_read_user_user(f.element()))
        e = channel_event_control::of(data);
    f.compare("data", test_packet_equal(sent, e.control));
});

// ---- Lent media

static const script_form channel_media_initialized([](channel_event_media_initialized& e,
                                                      script_fields& f) {
    if (serial* lender = modman::find_serial(f.element().attribute("media_channel")))
        e.object = lender;
});

static const script_form channel_media_bind_complete([](channel_event_media_bind_complete& e,
                                                        script_fields& f) {
    const char* name = f.element().attribute("media_channel");
    if (auto* lent = name ? dynamic_cast<test_media_channel*>(find_test_object(name)) : nullptr)
        e.channel = lent;
});

// ---- Resuming media after a pause

static void reference(script_fields& f, uint32_t& field) {
    const uint32_t sent = field;
    context_t value = field;
    if (field)
        f.write("ref", lib_string("0x%x", field));
    // The script's "-1" is read as 64 bits, but a reference has fewer.
    f("ref", value, as::compared_apart);
    field = static_cast<uint32_t>(value);
    f.compare("ref", field == sent);
}

static const script_form channel_unpause_ack([](channel_event_unpause_ack& e, script_fields& f) {
    reference(f, e.ref);
});

static const script_form channel_unpause_start([](channel_event_unpause_start& e,
                                                  script_fields& f) { reference(f, e.ref); });

static const script_form channel_unpause_done([](channel_event_unpause_done& e, script_fields& f) {
    reference(f, e.ref);
    read_channels(f, "channels", e.channels, as::not_compared);
});

} // namespace tarv_os
