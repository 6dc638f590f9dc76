// The values of one ASN.1 message while it is built or read.
#pragma once

#include "common/lib/bytes.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace tarv_os {

// Holds the values of one message in slots, which the descriptors of its type fill and read. It is
// made for one message and one direction, and never cleared.
//
// A slot is found by the index of its element and the numbers of the SEQUENCE OF elements around
// it: bits 0-15 of its key hold the index, the others the numbers, the outermost lowest. The level
// mask covers the index and the levels around the one whose elements `set_seq` addresses.
class asn1_context {
public:
    // Chooses among the forms of elements that have two; 0 for the first.
    uint32_t user = 0;

    asn1_context(const asn1_context&) = delete;

    // Addresses element i of the current SEQUENCE OF level.
    void set_seq(uint32_t i);
    // Makes another level the current one and returns the mask of the one before.
    uint64_t set_mask(uint64_t level_mask);
    uint64_t level_mask() const { return level_mask_; }

    // More was put than there is room for: the message will not be written.
    bool overflowed() const { return overflowed_; }

    // ---- For descriptors and codecs

    struct slot {
        uint64_t key;
        uint64_t value; // a number, or where the octets begin in the data area
        int length;     // of a string, in its own units
        int position;   // of a bit string's octets in the packet
        int older;      // the next slot of the same bucket, -1 behind the last
    };

    // The newest slot of the element that is addressed; null without one.
    slot* find_slot(uint16_t element) const;
    uint8_t* octets(const slot& s) const { return &data_[s.value]; }
    byte_view view(const slot& s) const { return {octets(s), static_cast<size_t>(s.length)}; }

    // Null when there is no more room.
    slot* add_slot(uint16_t element, uint64_t value = 0);
    slot* add_string(uint16_t element, int length, int size); // size in octets
    // For addresses, identifiers and the like: what is read takes only its octets of the data size,
    // and what is put nothing.
    slot* add_octets(uint16_t element, int length, int size);
    void put_octets(uint16_t element, byte_view octets);
    // The numbers of its elements take that many bits.
    slot* add_sequence_of(uint16_t element, uint32_t count, int bits);

protected:
    // Room for so many values and for so many octets of strings, each of which takes 16 more.
    asn1_context(int slots, int data_size);
    ~asn1_context() = default;

private:
    slot* add_data(uint16_t element, int length, int begin, int size);
    slot* overflow();
    size_t bucket(uint64_t key) const;

    int capacity_;
    int count_ = 0;
    std::unique_ptr<slot[]> slots_;
    std::vector<int> newest_; // slot by bucket, -1 for none

    int data_size_;
    int data_used_ = 0;
    int octets_used_ = 0; // behind the data size
    std::unique_ptr<uint8_t[]> data_;

    uint64_t instance_ = 0; // the number part for the element that is addressed
    uint64_t level_mask_ = 0xffff;
    bool overflowed_ = false;
};

} // namespace tarv_os
