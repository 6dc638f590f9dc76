// T.38 messages, exchanged between a fax procedure and its transport. Each is a control word with
// data.
#pragma once

#include "common/lib/packet.h"

namespace tarv_os {

// Signals on the fax line. V.17 modems have a short and a long training.
enum class fax_indicator : uint8_t {
    no_signal,
    cng,
    ced,
    v21_preamble,
    v27_2400_training,
    v27_4800_training,
    v29_7200_training,
    v29_9600_training,
    v17_7200_short_training,
    v17_7200_long_training,
    v17_9600_short_training,
    v17_9600_long_training,
    v17_12000_short_training,
    v17_12000_long_training,
    v17_14400_short_training,
    v17_14400_long_training,
};

// The modem that carries data.
enum class fax_carrier : uint8_t {
    v21,
    v27_2400,
    v27_4800,
    v29_7200,
    v29_9600,
    v17_7200,
    v17_9600,
    v17_12000,
    v17_14400,
};

// The type of the data, and whether the frame or the signal ends after it.
enum class fax_field : uint8_t {
    hdlc_data,
    hdlc_sig_end,
    hdlc_fcs_ok,
    hdlc_fcs_bad,
    hdlc_fcs_ok_sig_end,
    hdlc_fcs_bad_sig_end,
    t4_data,
    t4_sig_end,
};

// An indicator, or a field on a carrier, in the format used in events.
struct fax_control {
    static constexpr uint16_t uncoded = 0xffff; // the data is a whole UDPTL datagram

    uint16_t word = 0;

    constexpr explicit fax_control(uint16_t word) : word(word) {}
    constexpr fax_control(fax_indicator indicator) : word(0x80 + static_cast<uint8_t>(indicator)) {}
    constexpr fax_control(fax_field field, fax_carrier carrier)
        : word(static_cast<uint16_t>(static_cast<uint8_t>(field) << 8 |
                                     static_cast<uint8_t>(carrier))) {}

    constexpr bool is_indicator() const { return word & 0x80; }
    constexpr fax_indicator indicator() const { return static_cast<fax_indicator>(word & 0x7f); }
    constexpr fax_carrier carrier() const { return static_cast<fax_carrier>(word & 0x7f); }
    constexpr fax_field field() const { return static_cast<fax_field>(word >> 8 & 7); }
    constexpr fax_control with(fax_field other) const { return {other, carrier()}; }

    friend bool operator==(fax_control, fax_control) = default;
};

struct fax_message {
    fax_control control;
    packet data = packet::empty_packet();
};

// In T.38, the first bit on the line is the highest bit of its octet. In numbers, characters and
// documents it is the lowest. This converts between the two.
constexpr uint8_t reversed_bits(uint8_t octet) {
    unsigned bits = (octet & 0xf0u) >> 4 | (octet & 0x0fu) << 4;
    bits = (bits & 0xcc) >> 2 | (bits & 0x33) << 2;
    return static_cast<uint8_t>((bits & 0xaa) >> 1 | (bits & 0x55) << 1);
}

} // namespace tarv_os
