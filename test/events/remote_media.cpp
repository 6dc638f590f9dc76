#include "common/voip/media/remote_media.h"

#include "test/events/voip_values.h"

namespace tarv_os {

static const plain_forms<remote_media_event_close_session, remote_media_event_close_session_result,
                         remote_media_event_start, remote_media_event_stop,
                         remote_media_event_delete>
    remote_media_forms;

static const plain_forms<remote_media_event_delete_result, remote_media_event_connect_result,
                         remote_media_event_disconnect_result>
    remote_media_result_forms([](auto& e, script_fields& f) { f("result", e.result, as::flags); });

static const script_form remote_media_update_session([](remote_media_event_update_session& e,
                                                        script_fields& f) {
    f("h323", e.h323);
    f("password", e.password);
});

static const script_form remote_media_channel([](remote_media_event_channel& e, script_fields& f) {
    f("displayname", e.displayname);
    f("stunServer", e.stun_server);
});

static const script_form remote_media_channel_result([](remote_media_event_channel_result& e,
                                                        script_fields& f) {
    f("result", e.result, as::flags);
    f("default_active", e.default_active);
    read_channels(f, "codec0_channels", e.channels[0]);
    read_channels(f, "codec1_channels", e.channels[1]);
    read_channels(f, "codec2_channels", e.channels[2]);
    read_channels(f, "codec3_channels", e.channels[3]);
});

static const script_form remote_media_connect([](remote_media_event_connect& e, script_fields& f) {
    f("codec", e.codec);
    read_channels(f, "channels", e.channels);
});

static const script_form remote_media_disconnect([](remote_media_event_disconnect& e,
                                                    script_fields& f) {
    f("codec", e.codec);
    f("reconnecting", e.reconnecting);
});

} // namespace tarv_os
