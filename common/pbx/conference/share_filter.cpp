#include "common/pbx/conference/share_filter.h"

namespace tarv_os {

static bool wants_fake_audio(const conference_mcu_device& share, const channels& offer) {
    using namespace conference_media;
    const bool collaborates = share.media & collaboration;
    const bool has_pictures = collaborates || (share.media & video && !offer.coders.empty());
    const bool needs_audio = share.media & fake_audio || (collaborates && share.same_vendor);
    return !(share.media & audio) && needs_audio && has_pictures;
}

channels filter_for_share(const conference_mcu_device& share, const packet& all,
                          const ip_addr& fake_at, const packet* restriction) {
    channels part = channels::decode(all);
    part.type = channels_type::remote;
    part.t38 = {};
    uint64_t kept = 0;
    const auto keep = [&](uint32_t medium, uint64_t coders, candidate_section& candidates) {
        if (share.media & medium)
            kept |= coders;
        else
            candidates = {};
    };
    keep(conference_media::audio, audio_coders, part.audio);
    keep(conference_media::video, video_coders, part.video);
    keep(conference_media::collaboration, collaboration_coders, part.collab);
    std::erase_if(part.coders, [&](const auto& entry) { return !(kept & coder_bit(entry.coder)); });

    if (fake_at == ip_addr() || !wants_fake_audio(share, part))
        return part;
    for (const uint16_t fake : {coder::g711a, coder::g711u, coder::g729})
        if (!restriction || channels::decode(*restriction).find_coder(fake))
            part.add_coder({.coder = fake,
                            .xmit = 60,
                            .recv = 60,
                            .rate = 8000,
                            .addr = fake_at,
                            .multicast_port = 1});
    return part;
}

bool offers_nothing(const channels& offer) {
    return offer.coders.empty() && offer.audio.candidates.empty() &&
           offer.video.candidates.empty() && offer.collab.candidates.empty();
}

} // namespace tarv_os
