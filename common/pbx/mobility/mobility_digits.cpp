#include "common/pbx/mobility/mobility_digits.h"

#include <utility>

namespace tarv_os {

static constexpr char kind_calling_number = '0';

void mobility_digits::press(char key) {
    if (r_key_.empty())
        return plain(key);
    if (matched_ == r_key_.size())
        return feature(key);
    if (key != r_key_[matched_]) {
        for (const char each : r_key_.substr(0, std::exchange(matched_, 0)) + key)
            plain(each);
        return;
    }
    if (++matched_ < r_key_.size())
        return;
    decoding_ = false;
    if (to_.on_r_key())
        matched_ = 0;
}

void mobility_digits::feature(char digit) {
    matched_ = 0;
    decoding_ = false;
    to_.on_feature(digit);
}

void mobility_digits::plain(char key) {
    if (!to_.on_plain_key())
        return;
    if ((key >= 'A' && key <= 'Z') || (key >= 'a' && key <= 'z'))
        return letter(key);
    const std::optional<char> digit = decoding_ && key >= '0' && key <= '9' ? decode(key) : key;
    if (!digit)
        return;
    if (!collecting_)
        to_.on_digit(*digit);
    else if (!kind_)
        kind_ = *digit;
    else if (kind_ == kind_calling_number)
        collected_.append(party_number(party_number::unknown, {&*digit, 1}));
}

void mobility_digits::letter(char key) {
    if (key > 'C')
        return;
    const bool withholds_number = kind_ == kind_calling_number && !collected_;
    kind_ = 0;
    if (withholds_number) {
        collected_ = party_number(party_number::unknown, "");
        collected_.set_restricted(true);
    }
    collecting_ = key == 'A';
    if (key != 'C')
        return;
    decoding_ = true;
    if (!max_key_ && !previous_)
        to_.on_wrong_key();
}

std::optional<char> mobility_digits::decode(char digit) {
    const int value = digit - '0';
    if (previous_) {
        previous_ = (value + 20 - key_ - *previous_) % 10;
        return static_cast<char>('0' + *previous_);
    }
    if (value > max_key_) {
        to_.on_wrong_key();
    } else {
        key_ = static_cast<uint8_t>(value);
        previous_ = 0;
    }
    return std::nullopt;
}

} // namespace tarv_os
