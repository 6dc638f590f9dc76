// The one-dimensional coding of fax lines (T.4, section 4.1). The first bit on the line is the
// highest of its octet.
#pragma once

#include "common/lib/bytes.h"

#include <optional>

namespace tarv_os {

// The code of a line without its EOL, filled up to an octet.
class t4_code {
public:
    void put_bits(uint32_t bits, int count);
    void put_run(uint32_t pixels); // white and black in turn
    const std::vector<uint8_t>& octets() const { return octets_; }

private:
    std::vector<uint8_t> octets_;
    int free_bits_ = 0; // in the last one
    bool black_ = false;
};

// Cuts a stream into its lines.
class t4_decoder {
public:
    struct line {
        bool sound = true; // it is made of whole code words and not too long
        uint32_t pixels = 0;
        t4_code code;
    };

    // The line that an EOL in this octet has ended. What comes before the first EOL is none.
    std::optional<line> take(uint8_t octet);

private:
    void take_bit(bool bit);

    int zeros_ = 0;            // in a row
    std::optional<line> line_; // none before the first EOL
    uint32_t word_ = 1;        // the bits of the code word that has begun, behind a 1
    bool black_ = false;
    bool run_open_ = false; // after a make-up code
};

} // namespace tarv_os
