#include "common/lib/asn1/streams.h"

#include <algorithm>
#include <bit>

namespace tarv_os {

// ---- Reading

// Copies octets, or skips them if `to` is null.
void packet_asn1_in::advance(uint8_t* to, int n) {
    position_ += n;
    while (n > 0) {
        if (piece_.empty())
            piece_ = packet_->next_buffer(cursor_);
        const int size = std::min(n, static_cast<int>(piece_.size()));
        if (to)
            to = std::copy_n(piece_.data(), size, to);
        piece_.remove_prefix(size);
        n -= size;
    }
}

uint8_t packet_asn1_in::next() {
    if (position_++ >= length_)
        return 0;
    if (piece_.empty())
        piece_ = packet_->next_buffer(cursor_);
    const char octet = piece_.front();
    piece_.remove_prefix(1);
    return static_cast<uint8_t>(octet);
}

uint32_t packet_asn1_in::get_bits(int n) {
    for (; bit_count_ < n; bit_count_ += 8)
        bits_ = bits_ << 8 | next();
    bit_count_ -= n;
    return failed() ? 0 : bits_ >> bit_count_ & ((1u << n) - 1);
}

uint32_t packet_asn1_in::get_number(int n) {
    uint32_t number = 0;
    for (align(); n > 0 && !failed(); --n)
        number = number << 8 | get_byte();
    return number;
}

int32_t packet_asn1_in::get_signed(int n) {
    const uint32_t number = get_number(n);
    const int unused = 32 - 8 * std::clamp(n, 1, 4);
    return static_cast<int32_t>(number << unused) >> unused;
}

void packet_asn1_in::get_bytes(uint8_t* to, int n) {
    align();
    if (n <= remaining())
        return advance(to, n);
    std::fill_n(to, n, uint8_t{0});
    fail();
}

void packet_asn1_in::skip(int n) {
    align();
    const int there = std::clamp(n, 0, std::max(remaining(), 0));
    advance(nullptr, there);
    position_ += n - there;
}

void packet_asn1_in::seek(int position) {
    if (position >= position_)
        skip(position - position_);
    else if (!failed())
        fail();
}

// ---- Writing

void packet_asn1_out::put_bits(uint32_t value, int n) {
    if (value >> n)
        return fail();
    bits_ = bits_ << n | value;
    for (bit_count_ += n; bit_count_ >= 8;) {
        bit_count_ -= 8;
        octets_.push_back(static_cast<uint8_t>(bits_ >> bit_count_));
    }
}

void packet_asn1_out::align() {
    if (bit_count_)
        put_bits(0, 8 - bit_count_);
}

void packet_asn1_out::put_number(uint32_t number, int n) {
    for (align(); n > 0; --n)
        put_byte(static_cast<uint8_t>(number >> 8 * (n - 1)));
}

int packet_asn1_out::octets_in(uint32_t number) {
    return std::max(1, (static_cast<int>(std::bit_width(number)) + 7) / 8);
}

int packet_asn1_out::octets_in_signed(int32_t number) {
    return static_cast<int>(std::bit_width<uint32_t>(number < 0 ? ~number : number)) / 8 + 1;
}

void packet_asn1_out::put_bytes(byte_view octets) {
    align();
    octets_.insert(octets_.end(), octets.begin(), octets.end());
}

void packet_asn1_out::insert(int position, byte_view octets) {
    align();
    octets_.insert(octets_.begin() + (position - start_), octets.begin(), octets.end());
    for (int* tracked : tracked_)
        if (*tracked >= position)
            *tracked += static_cast<int>(octets.size());
}

void packet_asn1_out::track_length(int& into) {
    into = length();
    tracked_.push_back(&into);
}

void packet_asn1_out::flush() {
    align();
    if (!failed_)
        packet_.put_tail(octets_);
    octets_.clear();
    tracked_.clear();
    start_ = packet_.length();
    failed_ = false;
}

} // namespace tarv_os
