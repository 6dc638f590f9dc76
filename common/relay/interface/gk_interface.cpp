#include "common/relay/interface/gk_interface.h"

namespace tarv_os {

context_t next_relay_context() {
    static context_t last = 0;
    return ++last;
}

gk_interface::gk_interface(interface_settings settings, unsigned slot, voip_provider* provider)
    : settings_(std::move(settings)), slot_(slot), provider_(provider) {
    for (const interface_alias& alias : settings_.aliases)
        aliases_.add(alias);
}

voip_protocol gk_interface::protocol() const {
    return provider_ ? provider_->get_protocol() : settings_.protocol;
}

bool gk_interface::is_isdn() const {
    // The signaling of a port numbers its protocols differently: this value is ISDN.
    return sig_ && sig_->get_prot() == voip_protocol::tsip;
}

leg_interface gk_interface::for_leg() const {
    return {.id = id(),
            .slot_bit = slot_bit(),
            .tones = settings_.tones,
            .protocol = is_port() ? sig_->get_prot() : protocol(),
            .scn = is_port(),
            .gk = is_registrar()};
}

uint32_t gk_interface::call_options() const {
    constexpr uint32_t of_sip_family = 0x10;
    return settings_.call_options | (is_sip(protocol()) ? of_sip_family : 0);
}

// Returns true if the bearer capability is for data, not for audio (Q.931, section 4.5.5).
static bool is_data_bearer(std::span<const uint8_t> bearer) {
    constexpr uint8_t unrestricted_digital = 0x88, restricted_digital = 0x89, last_of_group = 0x80;
    constexpr uint8_t layer_bits = 0x60, layer_1 = 0x20, protocol_bits = 0x1f;
    constexpr uint8_t rate_adaptions[] = {1, 7, 8, 9}; // V.110, non-ITU, V.120, X.31
    if (bearer.empty() || (bearer[0] != unrestricted_digital && bearer[0] != restricted_digital))
        return false;
    const auto octet4_end = std::find_if(bearer.begin() + 1, bearer.end(),
                                         [](uint8_t octet) { return octet & last_of_group; });
    if (bearer.end() - octet4_end < 2)
        return true;
    const uint8_t octet5 = octet4_end[1];
    return (octet5 & layer_bits) != layer_1 ||
           std::ranges::count(rate_adaptions, octet5 & protocol_bits);
}

leg_media_settings gk_interface::media_settings(bearer_element& bearer) const {
    const media_options& wanted = settings_;
    if (settings_.no_audio_bc && !bearer.empty() && bearer.octets[0] == audio_bearer.octets[0])
        bearer.octets[0] = speech_bearer.octets[0];

    coder_config general{.coder = coder::xparent,
                         .frame = wanted.coder.frame,
                         .exclusive = true,
                         .dtmf = false,
                         .switch_pcm = wanted.pcm,
                         .srtp = wanted.srtp,
                         .keying = wanted.keying};
    coder_config local = general;
    if (!is_data_bearer(bearer.view())) {
        const auto set_coder = [&](coder_config& config, const coder_config& setting) {
            config.coder = is_port() ? uint16_t{coder::undefined} : setting.coder;
            config.frame = setting.frame;
            config.sc = setting.sc;
            config.cng = setting.cng;
            config.exclusive = wanted.coder.exclusive;
            config.dtmf = !wanted.no_dtmf;
            config.fax = wanted.t38;
        };
        set_coder(general, wanted.coder);
        set_coder(local, wanted.lcoder);
    }
    local.local = true;
    general.record = wanted.record;
    general.exclusive |= wanted.moh;
    return {general,
            local,
            wanted.media_relay,
            wanted.video_relay,
            wanted.moh,
            wanted.audio_fax ? channel_kind::audio_fax : channel_kind::audio};
}

event gk_interface::decode_cei_facility(const packet& p) const {
    return cei_facilities_ ? cei_facilities_->decode(p) : event();
}

void gk_interface::send_cei_facility(serial& from, const event& facility) const {
    if (!cei_facilities_ || !cei_listen_)
        return;
    if (packet encoded = cei_facilities_->encode(facility))
        from.send(*cei_listen_, sig_event_cei_facility{.facilities = {{std::move(encoded)}}});
}

} // namespace tarv_os
