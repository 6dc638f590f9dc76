#include "common/lib/asn1/per.h"

#include "common/lib/asn1/per_numbers.h"

#include <bit>

namespace tarv_os {

// ---- Extensions and open types, which are preceded by their length

void asn1_context_per::read_contents(const asn1* type, int length, packet_asn1_in& in) {
    const int end = in.position() + length;
    if (type)
        read_element(*type, in);
    in.seek(end); // a newer peer may have sent more than we know
}

void asn1_context_per::write_contents(const asn1& type, int least, packet_asn1_out& out) {
    out.align();
    const int begin = out.length();
    write_element(type, out);
    out.align();
    if (out.length() - begin < least)
        out.put_byte(0);
    per_put_length(out, begin, out.length() - begin);
}

// An open type has no value of its own. Its slot only marks an OPTIONAL component as present.
void asn1_context_per::read_any(const asn1_any& type, packet_asn1_in& in) {
    const int length = per_get_length(in);
    const asn1* known = type.get_type(*this);
    if (!known)
        trace_line("%tunknown op, len=%i", length);
    read_contents(length ? known : nullptr, length, in);
}

void asn1_context_per::write_any(const asn1_any& type, packet_asn1_out& out) {
    const asn1* known = type.get_type(*this);
    if (known && known->is_present(*this))
        return write_contents(*known, 0, out);
    out.put_number(0, 1);
}

// ---- Choices

void asn1_context_per::read_enumerated(const asn1_enumerated& type, packet_asn1_in& in) {
    if (!type.is_extensible || !in.get_bit())
        return accept_number(type, static_cast<int>(in.get_bits(type.width)), in);
    const int extension = per_get_extension(in);
    if (add_slot(type.index(), type.root_count + extension))
        return trace_outer("%tchoice: %s = %iExt", type.name(), extension);
    in.fail();
}

void asn1_context_per::write_enumerated(const asn1_enumerated& type, const slot& value,
                                        packet_asn1_out& out) {
    const bool extended = type.is_extensible && value.value >= type.root_count;
    if (type.is_extensible)
        out.put_bit(extended);
    if (!extended) {
        trace(type, value);
        return out.put_bits(static_cast<uint32_t>(value.value), type.width);
    }
    const auto extension = static_cast<uint32_t>(value.value) - type.root_count;
    trace_outer("%tenumerated: %s = %iExt", type.name(), extension);
    per_put_extension(out, extension);
}

static int index_width(const asn1_choice& type) {
    return static_cast<int>(std::bit_width(type.root_count() - 1u));
}

void asn1_context_per::read_choice(const asn1_choice& type, packet_asn1_in& in) {
    const int root_count = type.root_count();
    if (type.is_extensible() && in.get_bit()) {
        const int extension = per_get_extension(in);
        const int length = per_get_length(in);
        if (!add_slot(type.index(), root_count + extension))
            return in.fail();
        trace_outer("%tchoice: %s = %iExt", type.name(), extension);
        const indentation inside(indent_);
        return read_contents(type.known_at(root_count + extension), length, in);
    }
    const int index = static_cast<int>(in.get_bits(index_width(type)));
    if (index >= root_count) {
        debug::printf("%s:choice-error %i>=%i", type.name(), index, root_count);
        return in.fail();
    }
    if (!accept(type, add_slot(type.index(), index), in))
        return;
    const indentation inside(indent_);
    if (const asn1* known = type.known_at(index))
        read_element(*known, in);
}

void asn1_context_per::write_choice(const asn1_choice& type, const slot& value,
                                    packet_asn1_out& out) {
    const int index = static_cast<int>(value.value);
    const int extension = index - type.root_count();
    const asn1* known = type.known_at(index);
    if (type.is_extensible())
        out.put_bit(extension >= 0);
    if (extension < 0) {
        trace(type, value);
        const indentation inside(indent_);
        out.put_bits(index, index_width(type));
        if (known)
            write_element(*known, out);
        return;
    }
    if (!type.is_extensible())
        return out.fail();
    trace_outer("%tchoice: %s = %iE", type.name(), extension);
    const indentation inside(indent_);
    per_put_extension(out, extension);
    if (known)
        return write_contents(*known, 0, out);
    out.put_number(0, 1);
}

// ---- Sequences

void asn1_context_per::read_sequence(const asn1_sequence& type, packet_asn1_in& in) {
    const bool extended = type.is_extensible() && in.get_bit();
    if (!accept(type, add_slot(type.index(), extended), in))
        return;
    const indentation inside(indent_);
    uint64_t present = 0; // bit n: component n is present
    for (const asn1* c = type.first(); c != type.first_addition(); c = c->next())
        present |= uint64_t{!c->is_optional() || in.get_bit()} << c->position();
    for (const asn1* c = type.first(); c != type.first_addition() && !in.failed(); c = c->next()) {
        if (!(present >> c->position() & 1))
            continue;
        if (!c->known())
            return in.fail();
        read_element(*c->known(), in);
    }
    if (extended && !in.failed())
        read_additions(type, in);
}

void asn1_context_per::read_additions(const asn1_sequence& type, packet_asn1_in& in) {
    trace_("%text", indent_ - 4); // indented like the SEQUENCE's own line
    const int count = per_get_extension(in) + 1;
    uint64_t present = 0;
    for (int i = 0; i < count; ++i)
        present |= uint64_t{in.get_bit()} << i;
    for (int i = 0; i < count && !in.failed(); ++i) {
        if (!(present >> i & 1))
            continue;
        const int length = per_get_length(in);
        const asn1* known = type.known_at(type.root_count() + i);
        if (!known)
            trace_line("%tunknown ext=%i, len=%i", i, length);
        read_contents(known, length, in);
    }
}

// True if the component is known and has a value.
bool asn1_context_per::has(const asn1& component) const {
    return component.known() && component.known()->is_present(*this);
}

void asn1_context_per::write_sequence(const asn1_sequence& type, packet_asn1_out& out) {
    const indentation inside(indent_);
    uint64_t additions = 0; // bit n: the extension addition n is present
    for (const asn1* c = type.first_addition(); c; c = c->next())
        additions |= uint64_t{has(*c)} << (c->position() - type.root_count());
    if (type.is_extensible())
        out.put_bit(additions);
    for (const asn1* c = type.first(); c != type.first_addition(); c = c->next())
        if (c->is_optional())
            out.put_bit(has(*c));
    for (const asn1* c = type.first(); c != type.first_addition(); c = c->next())
        if (has(*c) || (!c->is_optional() && c->type() == asn1_type::any))
            write_element(*c->known(), out);
    if (!additions)
        return;
    trace_line("%text");
    out.put_bits(type.addition_count() - 1, 7);
    for (int i = 0; i < type.addition_count(); ++i)
        out.put_bit(additions >> i & 1);
    for (const asn1* c = type.first_addition(); c; c = c->next())
        if (has(*c))
            write_contents(*c->known(), 1, out);
}

// ---- Elements

void asn1_context_per::read(const asn1& type, packet_asn1_in& in) {
    begin_trace("asn1-read");
    read_element(type, in);
}

void asn1_context_per::write(const asn1& type, packet_asn1_out& out) {
    begin_trace("asn1-write");
    if (!overflowed())
        write_element(type, out);
    out.flush();
}

int asn1_context_per::decode(const asn1& type, const packet& message) {
    packet_asn1_in in(message);
    read(type, in);
    return in.remaining();
}

packet asn1_context_per::encode(const asn1& type) {
    packet message;
    packet_asn1_out out(message);
    write(type, out);
    return message.empty() ? packet() : std::move(message);
}

void asn1_context_per::read_element(const asn1& type, packet_asn1_in& in) {
    const auto number = [&](uint32_t value) {
        accept_number(type, static_cast<int32_t>(value), in);
    };
    switch (type.type()) {
    case asn1_type::null:
        return number(0);
    case asn1_type::boolean:
        return number(in.get_bit());
    case asn1_type::integer:
        return number(per_get_integer(in, as<asn1_int>(type).width));
    case asn1_type::signed_integer:
        return number(in.get_signed(static_cast<int>(in.get_number(1))));
    case asn1_type::extensible_integer:
        return number(per_get_integer(in, in.get_bit() ? 0 : as<asn1_inte>(type).width));
    case asn1_type::int8:
        return number(in.get_number(1));
    case asn1_type::int16:
        return number(in.get_number(2));
    case asn1_type::enumerated:
        return read_enumerated(as<asn1_enumerated>(type), in);
    case asn1_type::octet_array:
        return accept_octets(type, as<asn1_octet_array>(type).size, in);
    case asn1_type::object_identifier:
        return accept_octets(type, static_cast<int>(in.get_number(1)), in);
    case asn1_type::octet_string:
        return accept_octets(type, per_get_length(as<asn1_string>(type), in), in);
    case asn1_type::bit_string:
        return read_bits(as<asn1_bitstring>(type), in);
    case asn1_type::ia5_string:
        return read_characters(as<asn1_ia5_string>(type), in);
    case asn1_type::word_string:
        return read_words(as<asn1_word_string>(type), in);
    case asn1_type::sequence:
        return read_sequence(as<asn1_sequence>(type), in);
    case asn1_type::choice:
        return read_choice(as<asn1_choice>(type), in);
    case asn1_type::sequence_of: {
        const auto& list = as<asn1_sequence_of>(type);
        const uint32_t count = list.lower() + per_get_number(in, list.count_form());
        return read_elements(list, count, in, [&] { read_element(list.element(*this), in); });
    }
    case asn1_type::any:
        return read_any(as<asn1_any>(type), in);
    case asn1_type::numeric_string:
    case asn1_type::set_of:
    case asn1_type::raw:
    case asn1_type::shared:
    case asn1_type::unknown:
        return; // PER messages have none of these types
    }
}

void asn1_context_per::write_element(const asn1& type, packet_asn1_out& out) {
    if (type.type() == asn1_type::any)
        return write_any(as<asn1_any>(type), out);
    slot* s = find_slot(type.index());
    if (!s)
        return;
    if (type.type() == asn1_type::choice)
        return write_choice(as<asn1_choice>(type), *s, out);
    if (type.type() == asn1_type::enumerated)
        return write_enumerated(as<asn1_enumerated>(type), *s, out);
    trace(type, *s);
    const auto value = static_cast<uint32_t>(s->value);
    switch (type.type()) {
    case asn1_type::boolean:
        return out.put_bit(value);
    case asn1_type::integer:
        return per_put_integer(out, as<asn1_int>(type).width, value);
    case asn1_type::signed_integer: {
        const int n = out.octets_in_signed(static_cast<int32_t>(value));
        out.put_number(n, 1);
        return out.put_number(value, n);
    }
    case asn1_type::extensible_integer: {
        const bool extended = value > as<asn1_inte>(type).upper;
        out.put_bit(extended);
        return per_put_integer(out, extended ? 0 : as<asn1_inte>(type).width, value);
    }
    case asn1_type::int8:
        return out.put_number(value, 1);
    case asn1_type::int16:
        return out.put_number(value, 2);
    case asn1_type::octet_array:
        if (s->length != as<asn1_octet_array>(type).size)
            return out.fail();
        return out.put_bytes(view(*s));
    case asn1_type::object_identifier:
        out.put_number(s->length, 1);
        return out.put_bytes(view(*s));
    case asn1_type::octet_string:
        per_put_length(as<asn1_string>(type), s->length, out);
        return out.put_bytes(view(*s));
    case asn1_type::bit_string:
        return write_bits(as<asn1_bitstring>(type), *s, out);
    case asn1_type::ia5_string:
        return write_characters(as<asn1_ia5_string>(type), *s, out);
    case asn1_type::word_string:
        return write_words(as<asn1_word_string>(type), out);
    case asn1_type::sequence:
        return write_sequence(as<asn1_sequence>(type), out);
    case asn1_type::sequence_of: {
        const auto& list = as<asn1_sequence_of>(type);
        const indentation inside(indent_);
        per_put_number(out, list.count_form(), (value & 0xffff) - list.lower());
        return list.for_each(*this, [&](int) { write_element(list.element(*this), out); });
    }
    case asn1_type::null:
    case asn1_type::enumerated:
    case asn1_type::choice:
    case asn1_type::any:
    case asn1_type::numeric_string:
    case asn1_type::set_of:
    case asn1_type::raw:
    case asn1_type::shared:
    case asn1_type::unknown:
        return;
    }
}

} // namespace tarv_os
