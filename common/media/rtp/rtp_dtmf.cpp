#include "common/media/rtp/rtp_dtmf.h"

#include "common/lib/str.h"
#include "common/media/rtp/rtp_sender.h"

namespace tarv_os {

constexpr std::string_view event_digits = "0123456789*#ABCD!"; // in the order of their codes
constexpr uint8_t event_end = 0x80;
constexpr uint16_t digit_duration = 960;

static constexpr struct {
    bool end;
    uint16_t duration;
    uint32_t ticks; // time until the next packet
} digit_packets[] = {{false, digit_duration, 1},
                     {false, digit_duration, 1},
                     {false, digit_duration, 2},
                     {true, 1040, 1},
                     {true, 1040, 1},
                     {true, 1040, 1}};

bool telephone_event::read(const packet& payload) {
    std::array<uint8_t, 4> bytes{};
    byte_reader in(byte_view(bytes.data(), payload.look_head(bytes.data(), bytes.size())));
    uint8_t volume = 0;
    const bool whole = in.u8(code) && in.u8(volume) && in.u16(duration);
    end = volume & event_end;
    return whole;
}

packet telephone_event::write() const {
    std::vector<uint8_t> bytes;
    byte_writer(bytes).u8(code).u8(end ? event_end : 0).u16(duration);
    return packet(bytes);
}

char telephone_event::digit() const {
    return code < event_digits.size() ? event_digits[code] : 0;
}

rtp_dtmf_sender::rtp_dtmf_sender(serial& channel, rtp_stream_user& user, rtp_sender& sender)
    : user_(user), sender_(sender), timer_(channel, [this] { timeout(); }) {}

bool rtp_dtmf_sender::add(char digit) {
    constexpr size_t max_waiting = 16;
    const size_t code = event_digits.find(str::upper_char(digit));
    if (codes_.size() == max_waiting || code == event_digits.npos)
        return false;
    codes_.push_back(static_cast<uint8_t>(code));
    return true;
}

void rtp_dtmf_sender::send_waiting() {
    if (packets_sent_ || codes_.empty())
        return;
    timestamp_ = sender_.audio_now();
    silences_ = true;
    send_packet();
    timer_.start(digit_packets[0].ticks);
}

void rtp_dtmf_sender::timeout() {
    if (!packets_sent_)
        return;
    if (packets_sent_ < std::size(digit_packets)) {
        send_packet();
        return timer_.start(digit_packets[packets_sent_ - 1].ticks);
    }
    codes_.erase(codes_.begin());
    packets_sent_ = 0;
    send_waiting();
}

void rtp_dtmf_sender::finish() {
    if (timer_.running()) {
        while (packets_sent_ && packets_sent_ < std::size(digit_packets))
            send_packet();
        timer_.stop();
    }
    packets_sent_ = 0;
    codes_.clear();
}

void rtp_dtmf_sender::send_packet() {
    const uint8_t marker = packets_sent_ ? 0 : rtp_marker;
    const auto& step = digit_packets[packets_sent_++];
    packet event = telephone_event{codes_.front(), step.end, step.duration}.write();
    sender_.wrap_event(event, payload_type | marker, timestamp_);
    user_.send_protected(media_flow::rtp, std::move(event));
}

bool rtp_dtmf_sender::replaces_audio(uint32_t timestamp) {
    const auto since = static_cast<int32_t>(timestamp - timestamp_);
    if (since > digit_duration)
        silences_ = false; // otherwise the same time stamps would match again after an overflow
    return silences_ && since >= 0;
}

} // namespace tarv_os
