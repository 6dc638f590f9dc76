#include "common/lib/asn1/context.h"

#include <bit>
#include <cstring>
#include <utility>

namespace tarv_os {

static constexpr uint64_t index_mask = 0xffff;
static constexpr int string_header = 16;
static constexpr int octets_a_slot = 32; // enough for an object identifier, an address or a GUID

asn1_context::asn1_context(int slots, int data_size)
    : capacity_(slots), slots_(std::make_unique_for_overwrite<slot[]>(slots)),
      newest_(std::bit_ceil(slots + 1u), -1), data_size_(data_size),
      data_(std::make_unique_for_overwrite<uint8_t[]>(data_size + slots * octets_a_slot)) {}

void asn1_context::set_seq(uint32_t i) {
    instance_ = (instance_ & level_mask_) | i * (level_mask_ + 1);
}

uint64_t asn1_context::set_mask(uint64_t level_mask) {
    return std::exchange(level_mask_, level_mask | index_mask);
}

size_t asn1_context::bucket(uint64_t key) const {
    return key * 0x9e3779b97f4a7c15 >> 32 & (newest_.size() - 1);
}

asn1_context::slot* asn1_context::find_slot(uint16_t element) const {
    const uint64_t key = instance_ | element;
    for (int i = newest_[bucket(key)]; i >= 0; i = slots_[i].older)
        if (slots_[i].key == key)
            return &slots_[i];
    return nullptr;
}

asn1_context::slot* asn1_context::overflow() {
    overflowed_ = true;
    return nullptr;
}

asn1_context::slot* asn1_context::add_slot(uint16_t element, uint64_t value) {
    if (overflowed_ || count_ == capacity_)
        return overflow();
    const uint64_t key = instance_ | element;
    int& newest = newest_[bucket(key)];
    slots_[count_] = {key, value, 0, 0, newest};
    newest = count_;
    return &slots_[count_++];
}

asn1_context::slot* asn1_context::add_sequence_of(uint16_t element, uint32_t count, int bits) {
    const uint64_t inner = level_mask_ << bits;
    if (count > index_mask || inner >> bits != level_mask_)
        return overflow();
    return add_slot(element, (inner & ~index_mask) | count);
}

// The last octet of the data area is never used.
asn1_context::slot* asn1_context::add_data(uint16_t element, int length, int begin, int size) {
    if (size >= data_size_ - begin)
        return overflow();
    slot* s = add_slot(element, begin);
    if (s) {
        s->length = length;
        data_used_ = begin + size;
    }
    return s;
}

asn1_context::slot* asn1_context::add_octets(uint16_t element, int length, int size) {
    return add_data(element, length, data_used_, size);
}

asn1_context::slot* asn1_context::add_string(uint16_t element, int length, int size) {
    const int begin = (data_used_ + 3) & ~3;
    slot* s = add_data(element, length, begin, string_header + size + 1);
    if (s)
        s->value += string_header;
    return s;
}

void asn1_context::put_octets(uint16_t element, byte_view from) {
    const int size = static_cast<int>(from.size());
    if (size > capacity_ * octets_a_slot - octets_used_)
        overflow();
    slot* s = add_slot(element, data_size_ + octets_used_);
    if (!s)
        return;
    octets_used_ += size;
    s->length = size;
    memcpy(octets(*s), from.data(), size);
}

} // namespace tarv_os
