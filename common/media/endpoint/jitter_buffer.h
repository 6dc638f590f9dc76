// Converts packets, which arrive irregularly, to a steady stream of audio frames, and frames to
// packets.
#pragma once

#include "common/media/endpoint/media_endpoint.h"

namespace tarv_os {

struct jitter_settings {
    uint8_t media_type = media_type::none;
    uint32_t packet_ms = 0;
    uint32_t frame_bytes = 0; // for codecs without a fixed frame size
    uint32_t min_delay_ms = 0;
    uint32_t target_delay_ms = 0;
    uint32_t max_delay_ms = 0;
    bool small_frames = false; // sends silence descriptors, too, instead of dropping them
};

// A media endpoint whose derived class calls send_frame() and play() once per frame. Times are in
// samples, 8000 per second.
class jitter_buffer : public media_endpoint {
public:
    using media_endpoint::media_endpoint;

    // Returns the number of samples per frame, or 0 if a frame is too large. Then nothing is played
    // or sent.
    uint32_t configure(const jitter_settings& settings);

    void send_frame();
    enum class delivery : uint8_t { silent, play_out };
    bool play(delivery how); // false if there is no frame to play

    void ph_recv(packet data, uint32_t timestamp, uint32_t payload_type) override;

    bool trace_packets = false;

protected:
    virtual size_t produce(std::span<uint8_t> room) = 0; // writes a frame and returns its size
    virtual void play_out(byte_view frame) = 0;          // empty if there is no frame

private:
    static constexpr size_t slot_count = 128;
    static constexpr uint32_t window_samples = 5600;
    static constexpr uint32_t measured_frames = 200; // measured before each change of the delay

    struct slot {
        enum : uint8_t { empty, partial, complete } state = empty;
        uint16_t samples = 0; // number of samples, which fill_ includes
        uint16_t offset = 0;  // position in ring_
        uint16_t length = 0;
    };

    // Returns true for codecs with one byte per sample. Their packets may end within a frame.
    bool is_sampled() const;
    void set_frame_size(uint32_t configured_bytes);
    slot& slot_of(uint64_t frame) { return slots_[frame % slot_count]; }
    void release(slot& s);
    void place(byte_view payload, uint32_t position);
    void store(uint64_t frame, size_t offset, byte_view bytes);
    byte_view next_frame();
    void adapt_delay();
    void send_packet();

    // The configuration
    uint8_t type_ = media_type::none;
    uint32_t frame_samples_ = 0;
    uint32_t frame_bytes_ = 0;
    uint32_t max_frames_ = 0; // maximum number of waiting frames
    uint32_t min_delay_ = 0, max_delay_ = 0;
    uint32_t target_frames_ = 0;
    uint32_t packet_samples_ = 0;
    bool small_frames_ = false;

    // Receiving. Frames from `oldest_` up to `next_` have been played. The next packet frees their
    // slots.
    std::array<uint8_t, 6400> ring_{};
    std::array<slot, slot_count> slots_;
    uint64_t oldest_ = 0;
    uint64_t next_ = 0;
    uint32_t oldest_timestamp_ = 0;
    bool reset_pending_ = false;
    bool synchronised_ = false;
    uint32_t fill_ = 0; // total number of samples in the slots
    uint32_t min_fill_ = 0, max_fill_ = 0;
    // Number of frames until the delay may change. Only the last `measured_frames` of them are
    // measured.
    uint32_t countdown_ = 0;
    bool insert_silence_ = false;

    // Sending
    std::array<uint8_t, 2048> unsent_{};
    size_t unsent_size_ = 0;
    uint32_t due_samples_ = 0;
    uint32_t send_timestamp_ = 0;
};

} // namespace tarv_os
