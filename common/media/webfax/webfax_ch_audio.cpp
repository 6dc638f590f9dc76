// The calling tone, which tells the far side that the call is a fax.
#include "common/media/webfax/webfax_ch.h"

namespace tarv_os {

constexpr uint32_t tick_ms = 1000 / ticks_per_second;

static jitter_settings fax_audio_settings(uint8_t type, uint32_t packet_ms) {
    const auto in_frames = [&](uint32_t frame_ms, uint32_t bytes) {
        return jitter_settings{.media_type = type,
                               .packet_ms = std::max(packet_ms / frame_ms, 1u) * frame_ms,
                               .frame_bytes = bytes,
                               .min_delay_ms = 40,
                               .target_delay_ms = 50,
                               .max_delay_ms = 60};
    };
    switch (type) {
    case media_type::g711a:
    case media_type::g711u:
    case media_type::g722:
        return {.media_type = type,
                .packet_ms = packet_ms,
                .frame_bytes = packet_ms * 8,
                .target_delay_ms = 60,
                .max_delay_ms = 120};
    case media_type::g723:
        return in_frames(30, 24);
    case media_type::g729:
        return in_frames(10, 10);
    }
    return {};
}

void webfax_ch::configure_audio(uint16_t coder, uint32_t packet_ms) {
    const jitter_settings settings =
        fax_audio_settings(channel_coder_to_media_coder(coder), packet_ms);
    if (coder != coder_ || settings.packet_ms != audio_.packet_ms)
        audio_ = {.packet_ms = settings.packet_ms,
                  .frame_bytes = settings.frame_bytes,
                  .tone = fax_tone(settings.media_type)};
    coder_ = settings.media_type || coder == coder::t38udp ? coder : uint16_t{coder::undefined};
    const uint32_t frame_samples = configure(settings);
    if (frame_samples && settings.packet_ms >= tick_ms) {
        audio_.frames = settings.packet_ms * 8 / frame_samples;
        audio_timer_.start(settings.packet_ms / tick_ms);
    }
}

// Sends the packets that are due. After a long interruption, skips the audio that was missed.
void webfax_ch::pace_audio() {
    constexpr uint32_t max_interruption = 4000;
    if (!audio_.frames || state_ >= state::closing)
        return;
    audio_timer_.start(audio_.packet_ms / tick_ms);
    const uint32_t now = kernel::get_timestamp(), packet_samples = audio_.packet_ms * 8;
    if (!audio_.sent_until || now - *audio_.sent_until > max_interruption)
        audio_.sent_until = now;
    for (; now - *audio_.sent_until >= packet_samples; *audio_.sent_until += packet_samples)
        for (uint32_t i = 0; i < audio_.frames; ++i)
            send_frame();
}

size_t webfax_ch::produce(std::span<uint8_t> room) {
    if (state_ != state::audio || room.size() < audio_.frame_bytes)
        return 0;
    return audio_.tone.fill(room.first(audio_.frame_bytes));
}

} // namespace tarv_os
