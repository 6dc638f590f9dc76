// The bits and octets of ASN.1 messages in packets.
#pragma once

#include "common/lib/bytes.h"
#include "common/lib/packet.h"

#include <vector>

namespace tarv_os {

// Reads a packet, which stays as it is and must outlive this. Behind its end everything reads as 0
// and `remaining` is negative: so a message turns out to be malformed. A copy reads ahead.
class packet_asn1_in {
public:
    explicit packet_asn1_in(const packet& from) : packet_(&from), length_(from.length()) {}
    explicit packet_asn1_in(packet&&) = delete;

    bool get_bit() { return get_bits(1); }
    uint32_t get_bits(int n); // up to 16, the first one highest
    uint8_t get_byte() { return static_cast<uint8_t>(get_bits(8)); }
    void align() { bit_count_ = 0; } // drops the rest of an octet that was begun

    // These begin with a whole octet.
    uint32_t get_number(int n);         // of n octets, of which the last four count
    int32_t get_signed(int n);          // the same with its sign
    void get_bytes(uint8_t* to, int n); // all, or as many zeros
    void skip(int n);
    void seek(int position); // fails when more than that was read

    int position() const { return position_; }
    int remaining() const { return length_ - position_; }
    bool failed() const { return remaining() < 0; }
    void fail() { position_ = length_ + 1; }

private:
    uint8_t next();
    void advance(uint8_t* to, int n);

    const packet* packet_;
    packet_cursor cursor_;
    std::string_view piece_; // octets behind the position that lie together
    int length_;
    int position_ = 0;
    uint32_t bits_ = 0; // the lowest ones are not yet read
    int bit_count_ = 0; // so many
};

// Collects a message and appends it to a packet when it is complete.
class packet_asn1_out {
public:
    explicit packet_asn1_out(packet& to) : packet_(to), start_(to.length()) {}

    void put_bit(bool bit) { put_bits(bit, 1); }
    void put_bits(uint32_t value, int n); // up to 16, the first one highest
    void put_byte(uint8_t octet) { put_bits(octet, 8); }
    void align(); // fills up an octet that was begun with zeros

    // These begin with a whole octet.
    void put_number(uint32_t number, int n); // its last n octets
    static int octets_in(uint32_t number);   // how many it needs
    static int octets_in_signed(int32_t number);
    void put_bytes(byte_view octets);
    void insert(int position, byte_view octets);
    int length() const { return start_ + static_cast<int>(octets_.size()); } // the packet's
    // The length, which stays right when octets are inserted before it.
    void note_length(int& into);

    void fail() { failed_ = true; } // a value can't be encoded: nothing of the message is written
    void flush();

private:
    packet& packet_;
    int start_;
    std::vector<uint8_t> octets_;
    std::vector<int*> noted_;
    uint32_t bits_ = 0; // the lowest ones wait for their octet
    int bit_count_ = 0; // so many
    bool failed_ = false;
};

} // namespace tarv_os
