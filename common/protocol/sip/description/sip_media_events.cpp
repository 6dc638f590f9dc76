#include "common/protocol/sip/description/sip_media_events.h"

#include "common/protocol/sip/description/sip_channels_record.h"

namespace tarv_os {

void private_event_media::trace(trace_text& out) const {
    out.print("PRIVATE_MEDIA sdp=%x cmd=%s", static_cast<bool>(sdp), channel_command_name(command));
    channels_trace(out, channels);
}

template <class... Events>
static call_media* media_of_any(event& e) {
    call_media* found = nullptr;
    ((found = e.is<Events>() ? &e.as<Events>()->media : found), ...);
    return found;
}

call_media* sip_media_of(event& e) {
    return media_of_any<sig_event_channels, sig_event_setup, sig_event_progress,
                        sig_event_call_proc, sig_event_alert, sig_event_conn>(e);
}

call_media sip_selected_media() {
    return {.command = channels_command::select, .channel = any_channel};
}

private_event_media sip_read_media(event& e) {
    if (const auto* own = e.as<private_event_media>())
        return *own;
    const call_media* media = sip_media_of(e);
    if (!media)
        return {};
    const auto sdp = std::ranges::find(media->faststart, sdp_packet_key, &packet::sort_key);
    return {media->channels, media->command, sdp != media->faststart.end() ? *sdp : packet(),
            media->refusal};
}

void sip_replace_media(event& e, private_event_media by) {
    if (auto* own = e.as<private_event_media>()) {
        own->channels = std::move(by.channels);
        own->sdp = std::move(by.sdp);
    } else if (call_media* media = sip_media_of(e)) {
        media->channels = std::move(by.channels);
        media->faststart = {};
        if (by.sdp)
            media->faststart.add(std::move(by.sdp));
    }
}

} // namespace tarv_os
