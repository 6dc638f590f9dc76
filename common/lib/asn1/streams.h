// Streams that read and write the bits and octets of ASN.1 messages in packets.
#pragma once

#include "common/lib/bytes.h"
#include "common/lib/packet.h"

#include <vector>

namespace tarv_os {

// Reads a packet, which must outlive this and isn't changed. Past its end everything reads as 0 and
// remaining() is negative, which marks the message as malformed. Use a copy to read ahead.
class packet_asn1_in {
public:
    explicit packet_asn1_in(const packet& from) : packet_(&from), length_(from.length()) {}
    explicit packet_asn1_in(packet&&) = delete;

    bool get_bit() { return get_bits(1); }
    uint32_t get_bits(int n); // reads at most 16 bits, the most significant first
    uint8_t get_byte() { return static_cast<uint8_t>(get_bits(8)); }
    void align() { bit_count_ = 0; } // skips the rest of a partly read octet

    // Numbers and bytes begin at a whole octet: these functions first skip the rest of a partly
    // read one.
    uint32_t get_number(int n);         // reads n octets, and returns the last four
    int32_t get_signed(int n);          // reads a signed number of n octets
    void get_bytes(uint8_t* to, int n); // sets all to zero if fewer octets are left
    void skip(int n);
    void seek(int position); // fails if the position was already passed

    int position() const { return position_; }
    int remaining() const { return length_ - position_; }
    bool failed() const { return remaining() < 0; }
    void fail() { position_ = length_ + 1; }

private:
    uint8_t next();
    void advance(uint8_t* to, int n);

    const packet* packet_;
    packet_cursor cursor_;
    std::string_view piece_; // contiguous octets from the position on
    int length_;
    int position_ = 0;
    uint32_t bits_ = 0; // the lowest bit_count_ bits are still unread
    int bit_count_ = 0;
};

// Collects a message and appends it to a packet when it is complete.
class packet_asn1_out {
public:
    explicit packet_asn1_out(packet& to) : packet_(to), start_(to.length()) {}

    void put_bit(bool bit) { put_bits(bit, 1); }
    void put_bits(uint32_t value, int n); // writes at most 16 bits, the most significant first
    void put_byte(uint8_t octet) { put_bits(octet, 8); }
    void align(); // pads a partly written octet with zeros

    // Numbers and bytes begin at a whole octet: these functions first pad a partly written one.
    void put_number(uint32_t number, int n); // writes the lowest n octets of the number
    static int octets_in(uint32_t number);   // number of octets that the number needs
    static int octets_in_signed(int32_t number);
    void put_bytes(byte_view octets);
    void insert(int position, byte_view octets);
    // Length of the whole packet.
    int length() const { return start_ + static_cast<int>(octets_.size()); }
    // Stores the current length in `into`. Adds to it when octets are inserted before that
    // position.
    void track_length(int& into);

    void fail() { failed_ = true; } // a value can't be encoded: the whole message is dropped
    void flush();

private:
    packet& packet_;
    int start_;
    std::vector<uint8_t> octets_;
    std::vector<int*> tracked_;
    uint32_t bits_ = 0; // the lowest bit_count_ bits wait for a full octet
    int bit_count_ = 0;
    bool failed_ = false;
};

} // namespace tarv_os
