// The values of one ASN.1 message while it is built or read.
#pragma once

#include "common/lib/bytes.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace tarv_os {

// Holds the values of one message in slots, which the descriptors of its type fill and read. Each
// message and direction needs a new context.
//
// The key of a slot has the index of its element in bits 0-15. The bits above contain the element's
// position in each enclosing SEQUENCE OF, beginning with the outermost. The level mask covers the
// index and the levels outside the one that set_seq() addresses.
class asn1_context {
public:
    // If this isn't 0, a SEQUENCE OF with two element types uses the second one.
    uint32_t user = 0;

    asn1_context(const asn1_context&) = delete;

    // Addresses element i of the current SEQUENCE OF level.
    void set_seq(uint32_t i);
    // Changes the current SEQUENCE OF level, and returns the previous level mask.
    uint64_t set_mask(uint64_t level_mask);
    uint64_t level_mask() const { return level_mask_; }

    // True if there was no space for some value. Such a message is not written.
    bool overflowed() const { return overflowed_; }

    // ---- For descriptors and codecs

    struct slot {
        uint64_t key;
        uint64_t value; // a number, or where the octets are in the data area
        int length;     // length of a string in octets, words or bits
        int position;   // offset of a bit string in the packet
        int older;      // next older slot in the same hash bucket; -1 after the last
    };

    // The element's newest slot; null if it has no value.
    slot* find_slot(uint16_t element) const;
    uint8_t* octets(const slot& s) const { return &data_[s.value]; }
    byte_view view(const slot& s) const { return {octets(s), static_cast<size_t>(s.length)}; }

    // The functions that add a slot return null if there is no space left.
    slot* add_slot(uint16_t element, uint64_t value = 0);
    slot* add_string(uint16_t element, int length, int size); // characters, and octets
    // Store a short value such as an address or identifier: add_octets() in the space for strings,
    // put_octets() in a separate space.
    slot* add_octets(uint16_t element, int length, int size);
    void put_octets(uint16_t element, byte_view octets);
    // `bits` is the width of the element numbers in the keys of inner slots.
    slot* add_sequence_of(uint16_t element, uint32_t count, int bits);

protected:
    // Has space for `slots` values, and for strings of `data_size` octets in all. Each string uses
    // 20 octets more than its length.
    asn1_context(int slots, int data_size);
    ~asn1_context() = default;

private:
    slot* add_data(uint16_t element, int length, int begin, int size);
    slot* overflow();
    size_t bucket(uint64_t key) const;

    int capacity_;
    int count_ = 0;
    std::unique_ptr<slot[]> slots_;
    std::vector<int> newest_; // newest slot of each hash bucket; -1 if empty

    int data_size_;
    int data_used_ = 0;
    int octets_used_ = 0; // octets stored by put_octets(), after the space for strings
    std::unique_ptr<uint8_t[]> data_;

    uint64_t instance_ = 0; // element numbers in the key of the addressed element
    uint64_t level_mask_ = 0xffff;
    bool overflowed_ = false;
};

} // namespace tarv_os
