#include "common/media/fax/t4.h"

#include "common/media/fax/fax_document.h"

namespace tarv_os {

namespace {

// The code words for runs of 0 to 63 pixels, then of 64, 128 ... 1728.
constexpr std::string_view white_words =
    "00110101 000111 0111 1000 1011 1100 1110 1111 10011 10100 00111 01000 001000 000011 110100 "
    "110101 101010 101011 0100111 0001100 0001000 0010111 0000011 0000100 0101000 0101011 "
    "0010011 0100100 0011000 00000010 00000011 00011010 00011011 00010010 00010011 00010100 "
    "00010101 00010110 00010111 00101000 00101001 00101010 00101011 00101100 00101101 00000100 "
    "00000101 00001010 00001011 01010010 01010011 01010100 01010101 00100100 00100101 01011000 "
    "01011001 01011010 01011011 01001010 01001011 00110010 00110011 00110100 11011 10010 010111 "
    "0110111 00110110 00110111 01100100 01100101 01101000 01100111 011001100 011001101 011010010 "
    "011010011 011010100 011010101 011010110 011010111 011011000 011011001 011011010 011011011 "
    "010011000 010011001 010011010 011000 010011011 ";
constexpr std::string_view black_words =
    "0000110111 010 11 10 011 0011 0010 00011 000101 000100 0000100 0000101 0000111 00000100 "
    "00000111 000011000 0000010111 0000011000 0000001000 00001100111 00001101000 00001101100 "
    "00000110111 00000101000 00000010111 00000011000 000011001010 000011001011 000011001100 "
    "000011001101 000001101000 000001101001 000001101010 000001101011 000011010010 000011010011 "
    "000011010100 000011010101 000011010110 000011010111 000001101100 000001101101 000011011010 "
    "000011011011 000001010100 000001010101 000001010110 000001010111 000001100100 000001100101 "
    "000001010010 000001010011 000000100100 000000110111 000000111000 000000100111 000000101000 "
    "000001011000 000001011001 000000101011 000000101100 000001011010 000001100110 000001100111 "
    "0000001111 000011001000 000011001001 000001011011 000000110011 000000110100 000000110101 "
    "0000001101100 0000001101101 0000001001010 0000001001011 0000001001100 0000001001101 "
    "0000001110010 0000001110011 0000001110100 0000001110101 0000001110110 0000001110111 "
    "0000001010010 0000001010011 0000001010100 0000001010101 0000001011010 0000001011011 "
    "0000001100100 0000001100101 ";
// The code words for runs of 1792 to 2560 pixels of either colour.
constexpr std::string_view long_words =
    "00000001000 00000001100 00000001101 000000010010 000000010011 000000010100 000000010101 "
    "000000010110 000000010111 000000011100 000000011101 000000011110 000000011111 ";

constexpr uint32_t make_up_step = 64;
constexpr int longest_word = 13;
constexpr int eol_zeros = 11;

// A code word is stored as a 1 followed by its bits.
struct t4_table {
    std::array<uint16_t, make_up_step + 40> words{};
    // Number of each code word, from 1; 0 if there is no such word.
    std::array<uint8_t, 2 << longest_word> numbers{};

    constexpr explicit t4_table(std::string_view own) {
        size_t count = 0;
        uint16_t word = 1;
        for (const std::string_view list : {own, long_words})
            for (const char bit : list) {
                if (bit != ' ') {
                    word = static_cast<uint16_t>(word << 1 | (bit == '1'));
                    continue;
                }
                words[count++] = word;
                numbers[std::exchange(word, 1)] = static_cast<uint8_t>(count);
            }
    }
};
constexpr t4_table t4_tables[] = {t4_table(white_words), t4_table(black_words)};

int bits_in(uint32_t word) {
    return static_cast<int>(std::bit_width(word)) - 1;
}

} // namespace

void t4_code::put_bits(uint32_t bits, int count) {
    while (count--) {
        if (!free_bits_) {
            octets_.push_back(0);
            free_bits_ = 8;
        }
        octets_.back() |= (bits >> count & 1) << --free_bits_;
    }
}

void t4_code::put_run(uint32_t pixels) {
    const auto& words = t4_tables[black_].words;
    const auto put = [this](uint32_t word) { put_bits(word, bits_in(word)); };
    if (pixels >= make_up_step)
        put(words[make_up_step - 1 + pixels / make_up_step]);
    put(words[pixels % make_up_step]);
    black_ = !black_;
}

// No sequence of code words contains the 11 zeros of an EOL, so an EOL is found even after an
// error.
std::optional<t4_decoder::line> t4_decoder::decode(uint8_t octet) {
    std::optional<line> ended;
    for (int shift = 7; shift >= 0; --shift) {
        const bool bit = octet >> shift & 1;
        const bool eol = bit && zeros_ == eol_zeros;
        zeros_ = bit ? 0 : std::min(zeros_ + 1, eol_zeros);
        if (!eol) {
            if (line_ && line_->is_valid)
                add_bit(bit);
            continue;
        }
        ended = std::exchange(line_, line{});
        const bool in_code_word = !std::has_single_bit(word_); // fill bits are zeros
        if (ended && (run_open_ || in_code_word))
            ended->is_valid = false;
        word_ = 1;
        black_ = run_open_ = false;
    }
    return ended;
}

void t4_decoder::add_bit(bool bit) {
    constexpr uint32_t fill = 1 << 8;      // no code word starts with that many zeros
    constexpr size_t longest_code = 32767; // bounds lines that consist of runs of 0 pixels
    if (word_ == fill && !bit)
        return;
    word_ = word_ << 1 | bit;
    const uint32_t number = t4_tables[black_].numbers[word_];
    if (!number) {
        line_->is_valid = bits_in(word_) < longest_word;
        return;
    }
    line_->code.put_bits(word_, bits_in(word_));
    word_ = 1;
    // The first 64 words are runs of 0 to 63 pixels. The others are multiples of 64 pixels, and
    // another word of the same colour follows.
    run_open_ = number > make_up_step;
    line_->pixels += run_open_ ? (number - make_up_step) * make_up_step : number - 1;
    black_ ^= !run_open_;
    line_->is_valid = line_->pixels <= std::ranges::max(fax_widths) &&
                      line_->code.octets().size() <= longest_code;
}

} // namespace tarv_os
