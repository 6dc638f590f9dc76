#include "common/protocol/h323/channel/local_media.h"

namespace tarv_os {

static constexpr uint8_t default_dtmf_type = 101;

// ---- Settings

void local_media::note_dtmf_setting(const coder_config& settings) {
    if (!settings.local)
        no_dtmf_ = settings.no_rtp_dtmf;
}

void local_media::store_settings(const coder_config& settings) {
    (settings.local ? nearby_ : general_) = settings;
}

// ---- Addresses

void local_media::set_signaling_addr(const ip_addr& addr) {
    signaling_addr_ = addr;
    if (!addr_fixed_)
        transport_.addr = addr;
}

void local_media::fix_addr(const ip_addr& addr) {
    transport_.addr = addr;
    addr_fixed_ = true;
}

void local_media::take_transport(const media_transport& reported) {
    const ip_addr known = transport_.addr;
    transport_ = reported;
    if (addr_fixed_ || ip_addr_is_any(reported.addr))
        transport_.addr = known;
}

void local_media::take_address_of(const channels& remote) {
    if (remote.coders.empty())
        return;
    const auto fax = std::ranges::find(remote.coders, coder::t38udp, &coder_entry::coder);
    addr_fixed_ = false;
    transport_ = {.addr = remote.coders.front().addr,
                  .rtp_port = remote.coders.front().port,
                  .t38_port = fax == remote.coders.end() ? uint16_t{0} : fax->port};
}

transport_address local_media::address_for(uint16_t number) const {
    if (number == coder::t38tcp) // no RTP channel has a port for that
        return {transport_.addr};
    return {transport_.addr, number == coder::t38udp ? transport_.t38_port : transport_.rtp_port};
}

// ---- Descriptors

void local_media::complete(channels& own, role as, peer_place peer) const {
    if (as == role::endpoint || !general_.exclusive)
        own.select(general_, nearby_, peer,
                   {transport_.addr, transport_.rtp_port, transport_.t38_port});
    std::erase_if(own.coders, [](const coder_entry& entry) { return !entry.coder; });
    if (as == role::relay && !no_dtmf_ && !own.coders.empty() && !own.find_coder(coder::dtmf))
        own.add_coder({.coder = coder::dtmf, .pt = default_dtmf_type});
    own.set_media_addr(transport_.addr, transport_.rtp_port, transport_.t38_port);
    own.audio = transport_.audio;
    own.t38 = transport_.t38;
}

channels local_media::exclusive_descriptor() const {
    return {.type = channels_type::relay,
            .coders = {{.coder = general_.coder, .xmit = general_.frame, .recv = general_.frame}}};
}

bool local_media::add_fax(channels& own) const {
    if (own.find_coder(coder::t38udp))
        return false;
    own.add_coder({.coder = coder::t38udp, .addr = transport_.addr, .port = transport_.t38_port});
    return true;
}

// ---- For whoever carries the media

media_config local_media::engine_config(const media_selection& selected,
                                        const channels* peer) const {
    const media_stream& audio = selected.audio;
    if (!audio.coder)
        return {.media_type = media_type::g711a,
                .multicast_addr = selected.multicast.ip,
                .multicast_port = selected.multicast.port,
                .dtmf_xmit_type = default_dtmf_type};
    const uint8_t type = channel_coder_to_media_coder(audio.coder);
    media_config config{.media_type =
                            type == media_type::unknown ? uint8_t{media_type::none} : type,
                        .addr = audio.remote.ip,
                        .rtp_port = audio.remote.port,
                        .rtcp_port = static_cast<uint16_t>(audio.remote.port + 1),
                        .multicast_addr = selected.multicast.ip,
                        .multicast_port = selected.multicast.port,
                        .dtmf_xmit_type = selected.peer_dtmf_type,
                        .own_key = selected.own_key,
                        .dtmf_recv_type = selected.own_dtmf_type,
                        .peer_key = selected.peer_key,
                        .xmit_type = audio.xmit_type,
                        .recv_type = audio.recv_type,
                        .local_addr = transport_.addr};
    if (peer)
        config.peer_ice = audio.coder == coder::t38udp ? peer->t38 : peer->audio;
    return config;
}

// H.245 doesn't tell the two rates of G.723.1 apart.
coder_config local_media::running_settings(const media_selection& selected,
                                           bool peer_has_fax) const {
    const media_stream& audio = selected.audio;
    const bool high_rate = audio.coder == coder::g723_53 && general_.coder != coder::g723_53;
    return {.coder = high_rate ? uint16_t{coder::g723_63} : audio.coder,
            .frame = audio.xmit,
            .sc = audio.silence,
            .dtmf = general_.dtmf,
            .fax = general_.fax && peer_has_fax,
            .no_rtp_dtmf = !selected.peer_dtmf_type,
            .peer_id = selected.peer_id};
}

// ---- Statistics

static constexpr uint32_t no_statistic = 0xffffffff;

void media_statistics::begin(const media_selection& selected, bool encrypted) {
    const auto start = [&](uint16_t packet_time) {
        return direction{{.coder = selected.audio.coder,
                          .packet_time = packet_time,
                          .srtp = encrypted,
                          .video_coder = selected.video.coder}};
    };
    recv_ = start(selected.audio.recv);
    xmit_ = start(selected.audio.xmit);
}

void media_statistics::average::add(uint32_t value, uint32_t& mean, uint32_t& maximum) {
    if (value == no_statistic)
        return;
    sum += value;
    mean = static_cast<uint32_t>(sum / ++count);
    maximum = std::max(maximum, value);
}

void media_statistics::add(const channel_event_media_statistics& report) {
    auto& [shown, jitters, round_trips] = report.xmit ? xmit_ : recv_;
    const auto [loss, jitter, round_trip] = report.counters;
    if (loss != no_statistic)
        shown.packet_loss = loss;
    jitters.add(jitter, shown.jitter, shown.max_jitter);
    round_trips.add(round_trip, shown.round_trip, shown.max_round_trip);
}

} // namespace tarv_os
