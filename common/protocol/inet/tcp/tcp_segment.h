// A segment of TCP (RFC 793, section 3.1), and its sequence numbers.
#pragma once

#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

// A sequence number, which wraps around. Of two numbers, the later one is less than half the range
// ahead of the other.
struct tcp_seq {
    uint32_t value = 0;

    friend tcp_seq operator+(tcp_seq a, int32_t n) { return {a.value + n}; }
    friend tcp_seq operator-(tcp_seq a, int32_t n) { return {a.value - n}; }
    friend int32_t operator-(tcp_seq a, tcp_seq b) {
        return static_cast<int32_t>(a.value - b.value);
    }
    tcp_seq& operator+=(int32_t n) { return *this = *this + n; }
    friend bool operator==(tcp_seq, tcp_seq) = default;
    friend std::strong_ordering operator<=>(tcp_seq a, tcp_seq b) { return a - b <=> 0; }
};

constexpr int tcp_default_segment_size = 536;
constexpr int tcp_max_window = 0xffff;

struct tcp_header {
    static constexpr int size = 60; // maximum length of a header, with all options
    static constexpr int plain_size = 20;
    static constexpr int checksum_offset = 16;

    uint16_t src_port = 0;
    uint16_t dst_port = 0;
    tcp_seq seq;
    tcp_seq ack_seq;
    bool fin = false;
    bool syn = false;
    bool rst = false;
    bool psh = false;
    bool ack = false;
    uint16_t window = 0;
    uint16_t checksum = 0;
    std::optional<int> max_segment_size; // only present in a SYN
    int length = plain_size;             // length of the received header

    bool read(byte_reader& in);
    void write(byte_writer& out) const;
};

struct tcp_segment : tcp_header {
    packet data;

    int sequence_length() const { return data.length() + syn + fin; }
};

// The reset that answers an unacceptable segment. If the segment has no ACK, the reset acknowledges
// `counted` of its sequence numbers.
tcp_segment tcp_reset_for(const tcp_segment& segment, int counted);

} // namespace tarv_os
