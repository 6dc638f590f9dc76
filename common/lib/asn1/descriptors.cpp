#include "common/lib/asn1/descriptors.h"

#include "common/lib/packet.h"
#include "common/os/debug.h"

#include <algorithm>

namespace tarv_os {

// ---- Building the types

static uint16_t next_index() {
    static constinit int count = 0;
    if (count > 0xffff)
        assertion_failed("asn1(index)");
    return static_cast<uint16_t>(count++);
}

asn1::asn1(asn1_place place, const char* name, asn1_type type)
    : name_(name), index_(next_index()), tag_(place.tag), type_(type), optional_(place.optional) {
    if (place.parent)
        place.parent->add(*this);
}

void asn1_composite::add(asn1& component) {
    component.position_ = static_cast<uint8_t>(root_count_ + addition_count_);
    (last_ ? last_->next_ : first_) = &component;
    last_ = &component;
    if (extensible_ && !first_addition_)
        first_addition_ = &component;
    component.optional_ |= extensible_;
    count(1);
}

void asn1_composite::count(int components) {
    uint8_t& counter = extensible_ ? addition_count_ : root_count_;
    if (counter + components > 64) // the codec has 64 presence bits
        assertion_failed("asn1(components)");
    counter += static_cast<uint8_t>(components);
}

asn1_unknown::asn1_unknown(asn1_place place, int count) : asn1(place, "", asn1_type::unknown) {
    place.parent->count(count - 1);
}

const asn1* asn1::known() const {
    if (type_ == asn1_type::shared)
        return &static_cast<const asn1_shared*>(this)->target;
    return type_ == asn1_type::unknown ? nullptr : this;
}

const asn1* asn1_composite::component_at(int position) const {
    const asn1* c = first_;
    while (c && c->position() != position)
        c = c->next();
    return c;
}

const asn1* asn1_composite::known_at(int position) const {
    const asn1* c = component_at(position);
    return c ? c->known() : nullptr;
}

// ---- Values

void asn1::put_int(asn1_context& context, int32_t value) const {
    context.add_slot(index_, static_cast<uint32_t>(value));
}

int32_t asn1::get_int(const asn1_context& context) const {
    const auto* slot = context.find_slot(index_);
    return slot ? static_cast<int32_t>(slot->value) : 0;
}

// The stored string, whose length counts units of `unit` octets.
static byte_view stored(const asn1& element, const asn1_context& context, int unit = 1) {
    const auto* slot = context.find_slot(element.index());
    return slot ? byte_view(context.octets(*slot), slot->length * unit) : byte_view();
}

static void store(const asn1& element, asn1_context& context, int length, byte_view octets) {
    const int size = static_cast<int>(octets.size());
    if (auto* slot = context.add_string(element.index(), length, size))
        std::ranges::copy(octets, context.octets(*slot));
}

void asn1_octet_array::put(asn1_context& context, byte_view octets) const {
    context.put_octets(index(), octets);
}

byte_view asn1_octet_array::get(const asn1_context& context) const {
    return stored(*this, context);
}

void asn1_object_identifier::put(asn1_context& context, const oid& value) const {
    context.put_octets(index(), value.view());
}

oid asn1_object_identifier::get(const asn1_context& context) const {
    oid value;
    value.read(stored(*this, context));
    return value;
}

void asn1_string::put(asn1_context& context, byte_view octets) const {
    store(*this, context, static_cast<int>(octets.size()), octets);
}

void asn1_string::put_packet(asn1_context& context, const packet& octets) const {
    const int size = octets.length();
    if (auto* slot = context.add_string(index(), size, size))
        octets.look_head(context.octets(*slot), size);
}

byte_view asn1_string::get(const asn1_context& context) const {
    return stored(*this, context);
}

std::string_view asn1_ia5_string::get(const asn1_context& context) const {
    return stored(*this, context).characters();
}

void asn1_word_string::put(asn1_context& context, std::u16string_view text) const {
    const int length = static_cast<int>(text.size());
    store(*this, context, length, byte_view(text.data(), text.size() * 2));
}

std::u16string_view asn1_word_string::get(const asn1_context& context) const {
    const byte_view text = stored(*this, context, 2);
    return {reinterpret_cast<const char16_t*>(text.data()), text.size() / 2};
}

void asn1_bitstring::put(asn1_context& context, const void* bits, int count) const {
    store(*this, context, count, byte_view(bits, (count + 7) / 8));
}

byte_view asn1_bitstring::get(const asn1_context& context) const {
    const auto* slot = context.find_slot(index());
    return slot ? byte_view(context.octets(*slot), (slot->length + 7) / 8) : byte_view();
}

int asn1_bitstring::get_count(const asn1_context& context) const {
    const auto* slot = context.find_slot(index());
    return slot ? slot->length : 0;
}

int asn1_bitstring::get_position(const asn1_context& context) const {
    const auto* slot = context.find_slot(index());
    return slot ? slot->position : -1;
}

void asn1_choice::put_choice(asn1_context& context, const asn1& alternative) const {
    put_int(context, alternative.position());
    const asn1* known = alternative.known();
    if (known && (known->type() == asn1_type::sequence || known->type() == asn1_type::null))
        known->put_int(context, 0);
}

bool asn1_choice::is_chosen(const asn1_context& context, const asn1& alternative) const {
    return is_present(context) && get_int(context) == alternative.position();
}

// ---- Elements of a SEQUENCE OF

// The slot of a SEQUENCE OF has the number of elements in bits 0-15 and, above them, the level mask
// for lists inside the elements.

static constexpr uint64_t count_mask = 0xffff;

void asn1_sequence_of::put(asn1_context& context, int count) const {
    context.add_sequence_of(index(), count,
                            std::max(3, static_cast<int>(std::bit_width<uint32_t>(count))));
}

int asn1_sequence_of::get_count(const asn1_context& context) const {
    const auto* slot = context.find_slot(index());
    return slot ? static_cast<int>(slot->value & count_mask) : 0;
}

uint64_t asn1_sequence_of::enter(asn1_context& context) const {
    const auto* slot = context.find_slot(index());
    return context.set_mask(slot ? slot->value : context.level_mask() << 3);
}

const asn1& asn1_sequence_of::element(const asn1_context& context) const {
    const asn1* second = context.user ? first()->next() : nullptr;
    return *(second ? second : first())->known();
}

} // namespace tarv_os
