#include "common/protocol/h323/channel/local_media.h"

#include "common/protocol/h323/channel/fast_start.h"

namespace tarv_os {

static constexpr uint8_t default_dtmf_type = 101;

// ---- Mode

void local_media::set_mode_from(channels_type descriptor) {
    relay_ = descriptor == channels_type::relay;
    switch (descriptor) {
    case channels_type::none:
        mode_ = media_mode::none;
        return;
    case channels_type::local:
    case channels_type::relay:
        mode_ = media_mode::local;
        return;
    case channels_type::h323:
    case channels_type::h323efc:
        mode_ = media_mode::transit;
        return;
    case channels_type::remote:
    case channels_type::skinny:
    case channels_type::sip:
        mode_ = media_mode::remote;
        return;
    }
}

void local_media::pause() {
    mode_ = media_mode::pause;
    forget_own();
}

// ---- Settings

void local_media::store_dtmf_setting(const coder_config& settings) {
    if (!settings.local)
        no_dtmf_ = settings.no_rtp_dtmf;
}

void local_media::store_settings(const coder_config& settings) {
    (settings.local ? nearby_ : general_) = settings;
}

bool local_media::no_dtls(const h323_media_settings& of_call) const {
    return of_call.dtls_disabled || general_.keying == srtp_keying::sdes ||
           general_.keying == srtp_keying::no_srtp;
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

void local_media::set_transport(const media_transport& reported) {
    const ip_addr known = transport_.addr;
    transport_ = reported;
    if (addr_fixed_ || ip_addr_is_any(reported.addr))
        transport_.addr = known;
}

transport_address local_media::address_for(uint16_t number) const {
    if (number == coder::t38tcp) // RTP channels have no port for it
        return {transport_.addr};
    return {transport_.addr, number == coder::t38udp ? transport_.t38_port : transport_.rtp_port};
}

// ---- Our capabilities

// H.323 has only one audio stream. If a SIP phone offers two, with and without SRTP, keeps the
// plain one, which every peer supports.
static void keep_one_stream(channels& media) {
    const auto is_srtp = [](const coder_entry& entry) { return entry.flags & coder_entry::srtp; };
    bool has_srtp = false, has_plain = false;
    for (const coder_entry& entry : media.coders) {
        const bool is_audio = coder_bit(entry.coder) & audio_coders;
        has_srtp |= is_audio && is_srtp(entry);
        has_plain |= is_audio && !is_srtp(entry);
    }
    if (!has_srtp || !has_plain)
        return;
    std::erase_if(media.coders, is_srtp);
    media.key = {};
}

channels local_media::read(const packet& descriptor) const {
    channels media = channels::decode(descriptor);
    keep_one_stream(media);
    std::erase_if(media.coders, [&](const coder_entry& entry) {
        return !(coder_bit(entry.coder) & h323_coders) || (entry.coder == coder::dtmf && no_dtmf_);
    });
    return media;
}

void local_media::assume_codecs_of(const channels& peer) {
    constexpr uint16_t packet_time = 20;
    own_ = {.type = channels_type::remote, .coders = peer.coders};
    for (coder_entry& entry : own_.coders)
        entry.xmit = packet_time;
    addr_fixed_ = false;
    transport_ = {.addr = signaling_addr_};
}

void local_media::use_exclusive_coder() {
    own_ = {.type = channels_type::relay,
            .coders = {{.coder = general_.coder, .xmit = general_.frame, .recv = general_.frame}}};
}

void local_media::complete(peer_place peer) {
    if (!is_local())
        return use_address_of_own();
    if (!is_exclusive_relay())
        own_.select(general_, nearby_, peer,
                    {transport_.addr, transport_.rtp_port, transport_.t38_port});
    std::erase_if(own_.coders, [](const coder_entry& entry) { return !entry.coder; });
    if (relay_ && !no_dtmf_ && !own_.coders.empty() && !own_.find_coder(coder::dtmf))
        own_.add_coder({.coder = coder::dtmf, .pt = default_dtmf_type});
    own_.set_media_addr(transport_.addr, transport_.rtp_port, transport_.t38_port);
    own_.audio = transport_.audio;
    own_.t38 = transport_.t38;
    engine_.media_local_config(own_, 1, general_.srtp);
}

void local_media::use_address_of_own() {
    if (own_.coders.empty())
        return;
    const coder_entry* fax = own_.find_coder(coder::t38udp);
    addr_fixed_ = false;
    transport_ = {.addr = own_.coders.front().addr,
                  .rtp_port = own_.coders.front().port,
                  .t38_port = fax ? fax->port : uint16_t{0}};
}

void local_media::settle_keys(channels& peer, const fast_start_rules& rules) {
    adopt_sdes_keys(peer, own_, rules);
}

bool local_media::add_fax() {
    if (own_.find_coder(coder::t38udp))
        return false;
    own_.add_coder({.coder = coder::t38udp, .addr = transport_.addr, .port = transport_.t38_port});
    return true;
}

void local_media::drop_fax() {
    std::erase_if(own_.coders,
                  [](const coder_entry& entry) { return coder_bit(entry.coder) & t38_coders; });
}

void local_media::prefer(uint16_t wanted) {
    std::ranges::stable_partition(own_.coders, [&](const coder_entry& entry) {
        return coder_compatible(wanted, entry.coder, coder_match::exclusive);
    });
}

// ---- Results for the RTP channel and its user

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
                        .keep_alive = is_relay() && sends_first_,
                        .local_addr = transport_.addr};
    if (peer)
        config.peer_ice = audio.coder == coder::t38udp ? peer->t38 : peer->audio;
    return config;
}

// H.245 has the same name for both rates of G.723.1, so the settings decide.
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

} // namespace tarv_os
