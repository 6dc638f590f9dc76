// Descriptors of ASN.1 types. Each component of a type is a member of the type's struct, so values
// are put and read by path:
//
//     struct gatekeeper : asn1_sequence {
//         using asn1_sequence::asn1_sequence;
//         asn1_int16 port{this, "port"};
//         asn1_octet_string label{optional(), "label", 1, 128, 7};
//         asn1_extension_marker more{this};
//         asn1_boolean secure{this, "secure"};
//         asn1_unknown unused{this, 2}; // two additions that this system doesn't use
//     };
//     const gatekeeper the_gatekeeper{asn1_root, "gatekeeper"};
//
//     the_gatekeeper.port.put_int(context, 1719);
//
// The elements of a SEQUENCE OF are addressed one after the other:
//
//     message.aliases.put_all(context, names, [&](auto& alias, auto& name) {
//         alias.choose(context, alias.name).put(context, name);
//     });
//
// Descriptors hold no values. They are built once and live as long as the program. A type must not
// contain itself, not even indirectly: read and write such types by hand, with a limited depth.
#pragma once

#include "common/lib/asn1/context.h"
#include "common/lib/oid.h"

#include <bit>

namespace tarv_os {

class asn1_composite;
class packet;

enum class asn1_type : uint8_t {
    null,
    boolean,
    integer,
    signed_integer,
    extensible_integer,
    int8,
    int16,
    bit_string,
    enumerated,
    octet_array,
    ia5_string,
    numeric_string,
    octet_string,
    word_string,
    object_identifier,
    sequence,
    choice,
    sequence_of,
    set_of,
    any,
    raw,
    shared,
    unknown,
};

// The place of a descriptor: on its own, or as a component in an enclosing type.
struct asn1_place {
    constexpr asn1_place() = default;
    constexpr asn1_place(asn1_composite* parent, bool optional = false, uint16_t tag = 0)
        : parent(parent), tag(tag), optional(optional) {}

    asn1_composite* parent = nullptr;
    uint16_t tag = 0; // in BER: class in bits 14-15, number in bits 0-12; 0 for the default
    bool optional = false;
};
inline constexpr asn1_place asn1_root;

class asn1 {
public:
    enum extensibility : bool { fixed, extensible };

    asn1(const asn1&) = delete;

    // put_int() and get_int() are for all integer types, ENUMERATED, and the chosen alternative of
    // a CHOICE. Root alternatives are numbered from 0, extensions after them. Integers are stored
    // as PER encodes them, minus their lower bound.
    void put_int(asn1_context& context, int32_t value) const;
    int32_t get_int(const asn1_context& context) const; // 0 if the element is absent
    bool is_present(const asn1_context& context) const { return context.find_slot(index_); }

    const char* name() const { return name_; }
    asn1_type type() const { return type_; }
    uint16_t index() const { return index_; } // unique among all descriptors
    uint16_t tag() const { return tag_; }
    bool is_optional() const { return optional_; }

    // next() is the next component of the enclosing type, position() the index of this component.
    const asn1* next() const { return next_; }
    int position() const { return position_; }
    // The descriptor that encodes this component; null if the system has none.
    const asn1* known() const;

protected:
    asn1(asn1_place place, const char* name, asn1_type type);
    ~asn1() = default;

private:
    friend class asn1_composite;

    const char* name_;
    const asn1* next_ = nullptr;
    uint16_t index_;
    uint16_t tag_;
    asn1_type type_;
    uint8_t position_ = 0;
    bool optional_;
};

// ---- Simple types

template <asn1_type Type>
struct asn1_simple : asn1 {
    asn1_simple(asn1_place place, const char* name) : asn1(place, name, Type) {}
};
using asn1_ints = asn1_simple<asn1_type::signed_integer>; // signed integers of any size
using asn1_int8 = asn1_simple<asn1_type::int8>;
using asn1_int16 = asn1_simple<asn1_type::int16>;

struct asn1_null : asn1_simple<asn1_type::null> {
    using asn1_simple::asn1_simple;
    void put(asn1_context& context) const { put_int(context, 0); }
};

struct asn1_boolean : asn1_simple<asn1_type::boolean> {
    using asn1_simple::asn1_simple;
    void put(asn1_context& context, bool value) const { put_int(context, value); }
    // False if the element is absent.
    bool get(const asn1_context& context) const { return get_int(context); }
};

// An INTEGER. Its width selects the PER encoding. 0: one octet with the number of octets, then the
// value's octets. 1 to 8: that many bits. 9 to 16: two octets. Above 16: two bits with the number
// of octets minus one, then the value's octets.
struct asn1_int : asn1 {
    asn1_int(asn1_place place, const char* name, uint8_t width = 0)
        : asn1(place, name, asn1_type::integer), width(width) {}
    const uint8_t width;
};

// An extensible integer. Values up to `upper` are encoded like asn1_int, greater ones with width 0.
struct asn1_inte : asn1 {
    asn1_inte(asn1_place place, const char* name, uint8_t width, uint32_t upper)
        : asn1(place, name, asn1_type::extensible_integer), width(width), upper(upper) {}
    const uint8_t width;
    const uint32_t upper;
};

struct asn1_enumerated : asn1 {
    asn1_enumerated(asn1_place place, const char* name, uint8_t root_count,
                    extensibility more = fixed)
        : asn1_enumerated(place, name, root_count, more, std::bit_width(root_count - 1u)) {}
    asn1_enumerated(asn1_place place, const char* name, uint8_t root_count, extensibility more,
                    int width)
        : asn1(place, name, asn1_type::enumerated), root_count(root_count),
          width(static_cast<uint8_t>(width)), is_extensible(more) {}
    const uint8_t root_count;
    const uint8_t width; // width in bits of a value up to `upper`
    const bool is_extensible;
};

// ---- Strings: `get` returns views into the context, with null data for absent values

struct asn1_octet_array : asn1 { // a string of fixed size
    asn1_octet_array(asn1_place place, const char* name, uint16_t size)
        : asn1(place, name, asn1_type::octet_array), size(size) {}
    void put(asn1_context& context, byte_view octets) const;
    byte_view get(const asn1_context& context) const;
    const uint16_t size;
};

struct asn1_object_identifier : asn1_simple<asn1_type::object_identifier> {
    using asn1_simple::asn1_simple;
    void put(asn1_context& context, const oid& value) const;
    oid get(const asn1_context& context) const; // empty when absent or longer than an oid
};

// Common base of strings. PER encodes the length minus `lower` in one of these forms. 0: one octet,
// or two octets from 128 on. 1 to 8: that many bits. 9: one octet. 16: two octets.
struct asn1_string : asn1 {
    void put(asn1_context& context, byte_view octets) const;
    void put_packet(asn1_context& context, const packet& octets) const;
    byte_view get(const asn1_context& context) const;

    bool has_fixed_size() const { return lower && lower == upper; }
    const uint16_t lower;
    const uint16_t upper;
    const uint8_t length_form;

protected:
    asn1_string(asn1_place place, const char* name, asn1_type type, uint16_t lower, uint16_t upper,
                uint8_t length_form)
        : asn1(place, name, type), lower(lower), upper(upper), length_form(length_form) {}
};

template <asn1_type Type>
struct asn1_simple_string : asn1_string {
    asn1_simple_string(asn1_place place, const char* name, uint16_t lower = 0, uint16_t upper = 0,
                       uint8_t length_form = 0)
        : asn1_string(place, name, Type, lower, upper, length_form) {}
};
using asn1_octet_string = asn1_simple_string<asn1_type::octet_string>;
// A type that only BER messages have.
using asn1_numeric_string = asn1_simple_string<asn1_type::numeric_string>;
using asn1_raw = asn1_simple_string<asn1_type::raw>; // a type that only BER messages have

// IA5String and similar types. If the type has an alphabet, each character is encoded as its index
// in the alphabet.
struct asn1_ia5_string : asn1_string {
    asn1_ia5_string(asn1_place place, const char* name, uint16_t lower = 0, uint16_t upper = 0,
                    uint8_t length_form = 0, uint8_t character_bits = 8, const char* alphabet = "")
        : asn1_string(place, name, asn1_type::ia5_string, lower, upper, length_form),
          character_bits(character_bits), alphabet(alphabet) {}
    std::string_view get(const asn1_context& context) const;

    const uint8_t character_bits;
    const char* const alphabet;
};

struct asn1_word_string : asn1_simple_string<asn1_type::word_string> { // a BMPString
    using asn1_simple_string::asn1_simple_string;
    void put(asn1_context& context, std::u16string_view text) const;
    std::u16string_view get(const asn1_context& context) const;
};

struct asn1_bitstring : asn1_simple_string<asn1_type::bit_string> {
    using asn1_simple_string::asn1_simple_string;
    void put(asn1_context& context, const void* bits, int count) const;
    byte_view get(const asn1_context& context) const;
    int get_count(const asn1_context& context) const; // number of bits in the string
    // Offset of the bits in the packet that was read or written; -1 if absent.
    int get_position(const asn1_context& context) const;
};

// ---- Types with components

class asn1_composite : public asn1 {
public:
    const asn1* first() const { return first_; }
    // First component after the extension marker.
    const asn1* first_addition() const { return first_addition_; }
    int root_count() const { return root_count_; }
    int addition_count() const { return addition_count_; }
    bool is_extensible() const { return extensible_; }
    const asn1* component_at(int position) const;
    const asn1* known_at(int position) const; // null if the system has no descriptor for it

protected:
    using asn1::asn1;
    ~asn1_composite() = default;
    asn1_place tagged(uint16_t tag) { return {this, false, tag}; }

    void count(int components); // `components` includes those without descriptors
    void extend() { extensible_ = true; }

private:
    friend class asn1;
    friend struct asn1_extension_marker;
    friend struct asn1_unknown;
    void add(asn1& component);

    const asn1* first_ = nullptr;
    const asn1* first_addition_ = nullptr;
    asn1* last_ = nullptr;
    uint8_t root_count_ = 0;
    uint8_t addition_count_ = 0;
    bool extensible_ = false;
};

// The "..." of a type. Components declared after it are extension additions.
struct asn1_extension_marker {
    explicit asn1_extension_marker(asn1_composite* in) { in->extend(); }
};

class asn1_sequence : public asn1_composite {
public:
    asn1_sequence(asn1_place place, const char* name)
        : asn1_composite(place, name, asn1_type::sequence) {}
    void put(asn1_context& context) const { put_int(context, 0); }
    bool get_extended(const asn1_context& context) const { return get_int(context); }

protected:
    asn1_place optional(uint16_t tag = 0) { return {this, true, tag}; }
};

// A CHOICE. If the constructor gets the number of root alternatives, these have no contents: only
// the number of the chosen one is encoded.
class asn1_choice : public asn1_composite {
public:
    asn1_choice(asn1_place place, const char* name)
        : asn1_composite(place, name, asn1_type::choice) {}
    asn1_choice(asn1_place place, const char* name, int root_count, extensibility more = fixed)
        : asn1_choice(place, name) {
        count(root_count);
        if (more)
            extend();
    }

    // Chooses an alternative and returns it to be filled. A SEQUENCE or NULL needs no put() of its
    // own afterwards.
    template <class Alternative>
    const Alternative& choose(asn1_context& context, const Alternative& alternative) const {
        put_choice(context, alternative);
        return alternative;
    }
    bool is_chosen(const asn1_context& context, const asn1& alternative) const;

private:
    void put_choice(asn1_context& context, const asn1& alternative) const;
};

// A SEQUENCE OF. The number of its elements minus `lower` is encoded like the length of a string.
// The first component describes the elements; a second one replaces it in contexts whose `user`
// isn't 0.
class asn1_sequence_of : public asn1_composite {
public:
    asn1_sequence_of(asn1_place place, const char* name, uint8_t count_form = 0, uint8_t lower = 0)
        : asn1_sequence_of(place, name, asn1_type::sequence_of, count_form, lower) {}
    void put(asn1_context& context, int count) const;
    int get_count(const asn1_context& context) const; // 0 if the list is absent

    // Addresses the elements one after the other and calls do_element(i) for each.
    template <class Do>
    void for_each(asn1_context& context, Do do_element) const;
    // Makes the lists inside the elements of this list the current level. Pass the result to
    // set_mask() to return to the previous level.
    uint64_t enter(asn1_context& context) const;

    const asn1& element(const asn1_context& context) const;
    uint8_t count_form() const { return count_form_; }
    uint8_t lower() const { return lower_; }

protected:
    asn1_sequence_of(asn1_place place, const char* name, asn1_type type, uint8_t count_form,
                     uint8_t lower)
        : asn1_composite(place, name, type), count_form_(count_form), lower_(lower) {}

private:
    uint8_t count_form_;
    uint8_t lower_;
};

// Selects how the number of elements in a list is encoded.
struct asn1_count {
    uint8_t form = 0;
    uint8_t lower = 0;
};

// A SEQUENCE OF one type. The arguments of its element follow the element's name:
//     asn1_list<asn1_octet_string> keys{this, "keys", asn1_count{9, 1}, "key", 1, 128, 7};
template <class Item>
struct asn1_list : asn1_sequence_of {
    template <class... Arguments>
    asn1_list(asn1_place place, const char* name, asn1_count count, const char* item_name,
              Arguments... arguments)
        : asn1_sequence_of(place, name, count.form, count.lower),
          item(this, item_name, arguments...) {}
    template <class... Arguments>
    asn1_list(asn1_place place, const char* name, const char* item_name = "seq",
              Arguments... arguments)
        : asn1_list(place, name, asn1_count{}, item_name, arguments...) {}

    // Adds an element for each value, and calls put_item(item, value) to fill it.
    template <class Values, class Put>
    void put_all(asn1_context& context, const Values& values, Put put_item) const {
        put(context, static_cast<int>(std::size(values)));
        auto value = std::begin(values);
        for_each(context, [&](int) { put_item(item, *value++); });
    }
    // Calls get_item(item) for each element.
    template <class Get>
    void get_all(asn1_context& context, Get get_item) const {
        for_each(context, [&](int) { get_item(item); });
    }

    Item item;
};

class asn1_set_of : public asn1_sequence_of { // a type that only BER messages have
public:
    asn1_set_of(asn1_place place, const char* name)
        : asn1_sequence_of(place, name, asn1_type::set_of, 0, 0) {}
};

// ---- Open, shared and unknown components

// An open type. Derived classes, which must be final, determine the type of the contents. It may
// depend on values read before.
class asn1_any : public asn1 {
public:
    asn1_any(asn1_place place, const char* name) : asn1(place, name, asn1_type::any) {}
    // Only needed if this component is OPTIONAL.
    void put(asn1_context& context) const { put_int(context, 0); }
    // Null if the type of the contents is unknown.
    virtual const asn1* get_type(const asn1_context&) const { return nullptr; }

protected:
    ~asn1_any() = default;
};

// A component whose value is read and written by another descriptor.
struct asn1_shared : asn1 {
    asn1_shared(asn1_place place, const asn1& target)
        : asn1(place, "", asn1_type::shared), target(target) {}
    const asn1& target;
};

// Components of the type that this system doesn't use.
struct asn1_unknown : asn1 {
    explicit asn1_unknown(asn1_place place, int count = 1);
};

template <class Do>
void asn1_sequence_of::for_each(asn1_context& context, Do do_element) const {
    const int count = get_count(context);
    const uint64_t outer = enter(context);
    const uint64_t inner = context.set_mask(outer);
    for (int i = 0; i < count; ++i) {
        context.set_seq(i);
        context.set_mask(inner);
        do_element(i);
        context.set_mask(outer);
    }
    context.set_seq(0);
}

} // namespace tarv_os
