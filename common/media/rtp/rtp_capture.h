// Records the audio of a call.
#pragma once

#include "common/media/media_channel.h"

namespace tarv_os {

// Writes the decrypted RTP packets of a channel to a pcap file. It adds the messages of an invented
// SIP call, so that a protocol analyser can find and play the audio. Owns the file.
class rtp_capture {
public:
    enum class direction : uint8_t { to_remote, to_local };

    // Does nothing without a file provider and a directory.
    rtp_capture(serial& channel, file_provider* files, const rtp_channel_config& config);

    void start(const ip_addr& remote); // called for each negotiation
    void enable(bool on) { enabled_ = on; }
    // The file shows audio in the reverse direction: received packets go from local to remote.
    void record_received(const packet& rtp) { record_rtp(direction::to_remote, rtp); }
    void record_sent(const packet& rtp) { record_rtp(direction::to_local, rtp); }
    void end();

    bool file_event(const serial* sender, const event& e); // false for events from other objects
    bool has_file() const { return file_; }

private:
    enum class state : uint8_t { busy, idle, closing };

    void record_rtp(direction way, const packet& rtp);
    void record_sip(direction way, const std::string& message);
    void record(direction way, uint16_t local_port, uint16_t remote_port, packet payload);
    void flush();

    serial& channel_;
    file_provider* const files_;
    std::string name_; // empty once the file is created
    serial* file_ = nullptr;
    state state_ = state::busy;
    packet pending_;
    ip_addr local_, remote_;
    bool enabled_ = true;
    bool stopped_ = false; // no more packets; the file closes when the pending data is written
};

} // namespace tarv_os
