#include "common/voip/channel_event.h"

namespace tarv_os {

void channel_event_connect::trace(trace_text& out) const {
    out.print("CHANNEL_CONNECT(%i,%i%s%s)", first, second, reverse ? ",reverse" : "",
              local_only ? ",local only" : "");
}

void channel_event_pcm_info::trace(trace_text& out) const {
    out.print("CHANNEL_PCM_INFO(%u,%u)", first, second);
}

void channel_event_switch_connect::trace(trace_text& out) const {
    out.print("CHANNEL_SWITCH_CONNECT(%u/%u %u/%u, local=%x)", first, second, first_slot,
              second_slot, local);
}

void channel_event_switch_disconnect::trace(trace_text& out) const {
    out.print("CHANNEL_SWITCH_DISCONNECT(%u/%u %u/%u, local=%x)", first, second, first_slot,
              second_slot, local);
}

void channel_event_unpause_ack::trace(trace_text& out) const {
    out.print("CHANNEL_UNPAUSE_ACK ref(%x)", ref);
}

void channel_event_unpause_start::trace(trace_text& out) const {
    out.print("CHANNEL_UNPAUSE_START ref(%x)", ref);
}

void channel_event_unpause_done::trace(trace_text& out) const {
    out.print("CHANNEL_UNPAUSE_DONE ref(%x)%s", ref, faststart ? " faststart" : "");
    channels_trace(out, channels);
}

void channel_event_recording::trace(trace_text& out) const {
    out.print("CHANNEL_RECORDING(on=%x)", on);
}

void channel_event_media_config::trace(trace_text& out) const {
    out.print("CHANNEL_MEDIA_CONFIG (%x,%#a:%u,%u/%u)", config.media_type, config.addr,
              config.rtp_port, config.xmit_type, config.recv_type);
}

void channel_event_media_config_failed::trace(trace_text& out) const {
    out.print("CHANNEL_MEDIA_CONFIG_FAILED(%02x)", reason);
}

void channel_event_media_statistics::trace(trace_text& out) const {
    out.print("CHANNEL_MEDIA_STATISTICS %s(%u,%u,%u)", xmit ? "xmit" : "recv", counters[0],
              counters[1], counters[2]);
}

void channel_event_callerid_sent_recv::trace(trace_text& out) const {
    out.print("CHANNEL_CALLERID_SENT_RECV(%x)", static_cast<const void*>(endpoint));
}

channel_event_control channel_event_control::of(const octets& user_user) {
    channel_event_control made;
    if (user_user.empty())
        return made;
    const auto length = static_cast<uint8_t>(std::min<size_t>(user_user.size(), 255));
    made.control.put_tail(&length, 1);
    made.control.put_tail(user_user.data(), length);
    return made;
}

void channel_event_failed::trace(trace_text& out) const {
    out.print("CHANNEL_FAILED %u", cause);
}

} // namespace tarv_os
