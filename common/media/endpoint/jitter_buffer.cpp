#include "common/media/endpoint/jitter_buffer.h"

#include "common/os/debug.h"

namespace tarv_os {

constexpr uint32_t samples_per_ms = 8;
constexpr size_t silence_frame = 4; // octets; longer frames contain speech

bool jitter_buffer::is_sampled() const {
    return type_ == media_type::g711a || type_ == media_type::g711u ||
           type_ == media_type::transparent || type_ == media_type::g722;
}

void jitter_buffer::set_frame_size(uint32_t configured_bytes) {
    if (is_sampled()) {
        frame_samples_ = frame_bytes_ = configured_bytes;
    } else if (type_ == media_type::g729) {
        frame_samples_ = 80;
        frame_bytes_ = 10;
    } else if (type_ == media_type::g723) {
        frame_samples_ = 240;
        frame_bytes_ = 24;
    } else if (type_ == media_type::g726) {
        frame_samples_ = 80;
        frame_bytes_ = configured_bytes;
    } // other codecs keep the previous size
}

uint32_t jitter_buffer::configure(const jitter_settings& settings) {
    type_ = settings.media_type;
    synchronised_ = false;
    for (slot& s : slots_)
        if (s.state == slot::partial)
            release(s);

    set_frame_size(settings.frame_bytes);
    if (!media_type::is_audio(type_) || !frame_bytes_ || frame_bytes_ > unsent_.size()) {
        type_ = media_type::none;
        return packet_samples_ = 0;
    }

    max_frames_ = std::min<uint32_t>(
        {window_samples / frame_samples_, slot_count, uint32_t(ring_.size()) / frame_bytes_});
    min_delay_ = std::max(settings.min_delay_ms * samples_per_ms, frame_samples_);
    max_delay_ = settings.max_delay_ms * samples_per_ms;
    target_frames_ =
        std::min(settings.target_delay_ms * samples_per_ms / frame_samples_, max_frames_ - 1);
    reset_pending_ = true;

    small_frames_ = settings.small_frames;
    packet_samples_ = settings.packet_ms * samples_per_ms;
    send_timestamp_ = kernel::get_timestamp();
    unsent_size_ = 0;
    return frame_samples_;
}

// ---- Receiving

void jitter_buffer::release(slot& s) {
    fill_ -= std::exchange(s, {}).samples;
}

void jitter_buffer::ph_recv(packet data, uint32_t timestamp, uint32_t payload_type) {
    const uint64_t played = next_ - oldest_;
    for (uint64_t i = 0; i < std::min<uint64_t>(played, slot_count); ++i)
        release(slot_of(oldest_ + i));
    oldest_ = next_;
    oldest_timestamp_ += static_cast<uint32_t>(played) * frame_samples_;
    if (!type_ || reset_pending_ || (!synchronised_ && fill_) ||
        (payload_type & 0x7f) != media_type::static_payload_type(type_))
        return;

    if (!std::exchange(synchronised_, true)) {
        max_fill_ = min_delay_;
        min_fill_ = max_delay_;
        oldest_timestamp_ = timestamp - target_frames_ * frame_samples_;
    }
    if (countdown_ < measured_frames) {
        max_fill_ = std::max(max_fill_, fill_);
        min_fill_ = std::min(min_fill_, fill_);
    }
    // If the packet is too late, the position wraps to a very large value.
    const uint32_t position = timestamp - oldest_timestamp_;
    if (trace_packets)
        debug::printf("JB(%s.%u): %i %08x %i %i", name(), level(), payload_type, timestamp,
                      data.length(), static_cast<int32_t>(position));
    place(data.str(), position);
}

// The first octet of a G.723.1 frame determines its length.
static size_t g723_frame_length(uint8_t first) {
    return first & 2 ? silence_frame : first & 1 ? 20 : 24;
}

void jitter_buffer::place(byte_view payload, uint32_t position) {
    constexpr size_t longest_g723 = 160;
    const bool g723 = type_ == media_type::g723;
    if (position > window_samples - frame_samples_ || (g723 && payload.size() > longest_g723))
        return;
    size_t offset = is_sampled() ? position % frame_samples_ : 0;
    for (uint32_t n = position / frame_samples_; n < max_frames_ && !payload.empty(); ++n) {
        const size_t whole = g723 ? g723_frame_length(payload[0]) : frame_bytes_ - offset;
        if (g723 && whole > payload.size())
            return;
        const size_t length = std::min(whole, payload.size());
        store(oldest_ + n, std::exchange(offset, 0), payload.first(length));
        payload = payload.subspan(length);
    }
}

void jitter_buffer::store(uint64_t frame, size_t offset, byte_view bytes) {
    slot& s = slot_of(frame);
    if (s.state == slot::complete)
        return;
    if (s.state == slot::empty) {
        s.offset = static_cast<uint16_t>(frame % (ring_.size() / frame_bytes_) * frame_bytes_);
        s.samples = static_cast<uint16_t>(frame_samples_);
        fill_ += s.samples;
    }
    std::ranges::copy(bytes, &ring_[s.offset + offset]);
    s.length = static_cast<uint16_t>(std::min<size_t>(s.length + bytes.size(), frame_bytes_));
    s.state = is_sampled() && s.length < frame_bytes_ ? slot::partial : slot::complete;
}

// ---- Playing

bool jitter_buffer::play(delivery how) {
    const byte_view frame = next_frame();
    if (how == delivery::play_out)
        play_out(frame);
    return !frame.empty();
}

byte_view jitter_buffer::next_frame() {
    if (!type_)
        return {};
    if (std::exchange(reset_pending_, false)) { // the waiting frames are from the previous codec
        for (uint64_t frame = next_, end = next_ + slot_count; frame < end; ++frame)
            if (slot_of(frame).state == slot::complete)
                next_ = frame + 1;
        countdown_ = target_frames_ + measured_frames;
        insert_silence_ = false;
        return {};
    }
    if (std::exchange(insert_silence_, false))
        return {};
    const slot& s = slot_of(next_);
    const bool there = next_++ - oldest_ < max_frames_ && s.state == slot::complete;
    if (synchronised_)
        adapt_delay();
    return there ? byte_view(&ring_[s.offset], s.length) : byte_view();
}

// Drops or inserts one frame at most after each measurement, so that the user hardly hears it.
void jitter_buffer::adapt_delay() {
    if (--countdown_ >= measured_frames)
        return;
    if (!fill_) { // all packets are outside the buffer: the sender's clock has jumped
        countdown_ = target_frames_ + measured_frames;
        synchronised_ = false;
    }
    if (countdown_)
        return;
    countdown_ = measured_frames;
    const bool too_long = max_fill_ > max_delay_ && min_fill_ > min_delay_;
    const bool too_short = min_fill_ < min_delay_;
    if (too_long)
        ++next_;
    else if (too_short)
        insert_silence_ = true;
    // The next measurement begins with the values that change nothing.
    max_fill_ = min_delay_;
    min_fill_ = max_delay_;
}

// ---- Sending

// Adds one frame to the packet. Sends the packet when it is full, or immediately when silence
// begins.
void jitter_buffer::send_frame() {
    const std::span room = std::span(unsent_).subspan(unsent_size_);
    const size_t produced = std::min(produce(room), room.size());
    if (!packet_samples_)
        return;
    if (produced > silence_frame || small_frames_)
        unsent_size_ += produced;
    due_samples_ += frame_samples_;
    while (due_samples_ >= packet_samples_ || (due_samples_ && produced <= silence_frame)) {
        send_packet();
        const uint32_t passed = std::min(due_samples_, packet_samples_);
        send_timestamp_ += passed;
        due_samples_ -= passed;
    }
}

void jitter_buffer::send_packet() {
    if (!unsent_size_)
        return;
    const size_t length =
        is_sampled() ? std::min<size_t>(unsent_size_, packet_samples_) : unsent_size_;
    packet payload(byte_view(unsent_.data(), length));
    std::shift_left(unsent_.begin(), unsent_.begin() + unsent_size_, length);
    unsent_size_ -= length;
    bearer().ph_send(std::move(payload), send_timestamp_, media_type::static_payload_type(type_));
}

} // namespace tarv_os
