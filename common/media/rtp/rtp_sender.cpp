#include "common/media/rtp/rtp_sender.h"

#include "common/os/kernel.h"

#include <cstdlib>

namespace tarv_os {

constexpr uint32_t keep_alive_ticks = 10;

rtp_sender::rtp_sender(serial& channel, rtp_stream_user& user, const rtp_receiver& receiver)
    : user_(user), receiver_(receiver), keep_alive_timer_(channel, [this] { on_keep_alive(); }) {}

// Starts with a sequence number in the lower half. If the numbers wrapped around before the peer
// received its first packet, it couldn't decrypt SRTP.
void rtp_sender::new_source() {
    ssrc_ = kernel::get_random();
    sequence_ = static_cast<uint16_t>(rand()) >> 1;
}

void rtp_sender::wrap_audio(packet& payload, uint8_t marked_type, uint32_t timestamp) {
    ++packets_;
    octets_ += payload.length();
    if (marked_type != rtp_comfort_noise && !std::exchange(clock_known_, true))
        clock_offset_ = kernel::get_timestamp() - timestamp;
    wrap_event(payload, marked_type, timestamp);
}

void rtp_sender::wrap_event(packet& payload, uint8_t marked_type, uint32_t timestamp) {
    rtp_header{marked_type, ++sequence_, timestamp, ssrc_}.put_before(payload);
}

uint32_t rtp_sender::audio_now() const {
    return kernel::get_timestamp() - clock_offset_;
}

void rtp_sender::keep_alive() {
    keep_alive_timer_.start(keep_alive_ticks);
}

void rtp_sender::on_keep_alive() {
    constexpr uint32_t enough = 4;
    constexpr uint8_t faintest_noise = 0x7f;
    if (receiver_.packets() >= enough || packets_ >= enough)
        return;
    keep_alive();
    user_.send_audio(packet(&faintest_noise, 1), kernel::get_timestamp(), rtp_comfort_noise);
}

} // namespace tarv_os
