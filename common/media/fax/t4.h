// The one-dimensional coding of fax lines (T.4, section 4.1). The first bit on the line is the
// highest of its octet.
#pragma once

#include "common/lib/bytes.h"

#include <optional>

namespace tarv_os {

// The code of one line, without an EOL and padded to a whole octet.
class t4_code {
public:
    void put_bits(uint32_t bits, int count);
    void put_run(uint32_t pixels); // the runs are alternately white and black
    const std::vector<uint8_t>& octets() const { return octets_; }

private:
    std::vector<uint8_t> octets_;
    int free_bits_ = 0; // number of unused bits in the last octet
    bool black_ = false;
};

// Splits a stream into lines.
class t4_decoder {
public:
    struct line {
        bool is_valid = true; // the line has only complete code words and isn't too long
        uint32_t pixels = 0;
        t4_code code;
    };

    // Returns the line that ends with an EOL in this octet. Data before the first EOL is ignored.
    std::optional<line> decode(uint8_t octet);

private:
    void add_bit(bool bit);

    int zeros_ = 0;            // number of consecutive zero bits
    std::optional<line> line_; // none before the first EOL
    uint32_t word_ = 1;        // a 1 followed by the bits of the current code word
    bool black_ = false;
    bool run_open_ = false; // the last code word was a make-up code, which another must complete
};

} // namespace tarv_os
