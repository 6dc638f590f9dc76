#include "common/protocol/sip/negotiation/sip_media_info.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/negotiation/sip_channel.h"

namespace tarv_os {

static const char* media_path_name(const sip_channel& channel, channels_type type,
                                   const channels_descriptor& app) {
    if (channel.state() == sip_channel::state_id::paused)
        return "PAUSE";
    if (channels_has_our_ports(type))
        return type == channels_type::local ? "LOCAL" : "RELAY";
    return app.sdp.empty() ? "REMOTE" : "TRANSIT";
}

void sip_report_media(sip_call& call) {
    const sip_channel* channel = call.channel();
    if (!channel)
        return;
    const media_transport& own = channel->media.transport();
    const channels &peer = call.media.peer().record, &app = call.media.app().record;
    const channels_type type = own.rtp_port ? channel->media.type() : call.app_media.type();
    const bool sdes = peer.key.suite && app.key.suite;
    const bool dtls = !sdes && channels_has_fingerprint(peer) && channels_has_fingerprint(app);

    const coder_entry& audio = channel->coders.audio();
    const auto direction = [&](uint16_t packet_time) {
        return sig_event_media_info::direction{
            .coder = audio.coder,
            .packet_time = packet_time,
            .silence_compression = (audio.flags & coder_entry::silence_compression) != 0,
            .srtp = sdes || dtls,
            .video_coder = channel->coders.video().coder};
    };
    const coder_entry here = app.coders.empty() ? coder_entry{} : app.coders.front();
    sig_event_media_info info{.recv = direction(audio.recv),
                              .xmit = direction(audio.xmit),
                              .protocol = "SIP",
                              .mode = media_path_name(*channel, type, call.media.app()),
                              .security = sdes   ? "SDES"
                                          : dtls ? "DTLS"
                                                 : "",
                              .local_addr = own.rtp_port ? own.addr : here.addr,
                              .remote_addr = audio.addr,
                              .local_port = own.rtp_port ? own.rtp_port : here.port,
                              .remote_port = audio.port};
    if (dtls) {
        info.local_fingerprint = app.audio.fingerprint.view();
        info.remote_fingerprint = peer.audio.fingerprint.view();
    }
    call.process_net_event(info);
}

} // namespace tarv_os
