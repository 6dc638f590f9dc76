#include "common/voip/media/remote_media.h"

#include "common/lib/enum_words.h"

namespace tarv_os {

constexpr enum_words<remote_media_result> remote_result_names{"OK", "FAILED", "NOT_CONNECTEED",
                                                              "ABORTED"};

void remote_media_event_created::trace(trace_text& out) const {
    out.print("REMOTE_MEDIA_CREATED(%x)", static_cast<const void*>(session));
}

void remote_media_event_update_session::trace(trace_text& out) const {
    out.print("REMOTE_MEDIA_UPDATE_SESSION(%s)", h323);
}

void remote_media_event_channel::trace(trace_text& out) const {
    out.print("REMOTE_MEDIA_CHANNEL(%s, %s)", displayname, stun_server);
}

void remote_media_event_channel_result::trace(trace_text& out) const {
    out.print("REMOTE_MEDIA_CHANNEL_RESULT(%s,%i)", remote_result_names[result], default_active);
    trace_text all(SIZE_MAX);
    for (const packet& offer : channels)
        channels_trace(all, offer);
    out.print_fitting(all.str());
}

void remote_media_event_delete_result::trace(trace_text& out) const {
    out.print("REMOTE_MEDIA_DELETE_RESULT(%s)", remote_result_names[result]);
}

void remote_media_event_connect::trace(trace_text& out) const {
    out.print("REMOTE_MEDIA_CONNECT(%i,%s)", codec,
              ice_controlling ? "ice-controlling" : "ice-controlled");
    channels_trace(out, channels);
}

void remote_media_event_connect_result::trace(trace_text& out) const {
    out.print("REMOTE_MEDIA_CONNECT_RESULT(%s)", remote_result_names[result]);
}

void remote_media_event_disconnect::trace(trace_text& out) const {
    out.print("REMOTE_MEDIA_DISCONNECT(%i%s)", codec, reconnecting ? ", reconnecting" : "");
}

void remote_media_event_disconnect_result::trace(trace_text& out) const {
    out.print("REMOTE_MEDIA_DISCONNECT_RESULT(%s)", remote_result_names[result]);
}

} // namespace tarv_os
