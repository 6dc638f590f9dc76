#include "common/lib/asn1/ber.h"

#include <algorithm>
#include <array>

namespace tarv_os {

// ---- Reading

void asn1_context_ber::read(const asn1& type, packet_asn1_in& in) {
    begin_trace("asn1-read");
    read_element(type, ber_read_header(in), in);
}

void asn1_context_ber::read_element(const asn1& type, ber_header h, packet_asn1_in& in) {
    if (in.failed())
        return;
    const int end = in.position() + h.length;
    read_value(type, h, in);
    if (h.length != ber_indefinite)
        in.seek(end);
}

void asn1_context_ber::read_value(const asn1& type, ber_header h, packet_asn1_in& in) {
    switch (type.type()) {
    case asn1_type::sequence:
        return read_sequence(as<asn1_sequence>(type), h.length, in);
    case asn1_type::sequence_of:
    case asn1_type::set_of:
        return read_list(as<asn1_sequence_of>(type), h.length, in);
    case asn1_type::choice:
        return read_choice(as<asn1_choice>(type), h, in);
    case asn1_type::any:
        if (const asn1* known = as<asn1_any>(type).get_type(*this))
            return read_element(*known, h, in);
        trace_line("%tany:unknown op, len=%i", h.length);
        return ber_skip(h.length, in);
    case asn1_type::null:
        trace_line("%tnull: %s", type.name());
        return ber_skip(h.length, in);
    case asn1_type::octet_string:
        if (h.tag & ber_constructed)
            return read_fragments(type, h.length, in);
        return read_octets(type, h.length, in);
    case asn1_type::boolean:
    case asn1_type::integer:
    case asn1_type::int16:
    case asn1_type::enumerated:
        return read_number(type, h.length, in);
    case asn1_type::bit_string:
        if (h.tag & ber_constructed)
            trace_line("%twarn: constructed bitstringstring");
        return read_bits(type, h.length, in);
    case asn1_type::ia5_string:
        if (h.tag & ber_constructed)
            trace_line("%twarn: constructed ia5-string");
        return read_octets(type, h.length, in);
    case asn1_type::numeric_string:
        if (h.tag & ber_constructed)
            trace_line("%twarn: constructed numeric-string");
        return read_octets(type, h.length, in);
    case asn1_type::raw:
    case asn1_type::object_identifier:
        return read_octets(type, h.length, in);
    case asn1_type::signed_integer:
    case asn1_type::extensible_integer:
    case asn1_type::int8:
    case asn1_type::octet_array:
    case asn1_type::word_string:
    case asn1_type::shared:
    case asn1_type::unknown:
        return ber_skip(h.length, in); // BER messages have none of these types
    }
}

void asn1_context_ber::read_number(const asn1& type, int length, packet_asn1_in& in) {
    if (length < 1)
        return in.fail();
    if (type.type() != asn1_type::boolean)
        return accept_number(type, in.get_signed(length), in);
    const bool value = in.get_byte();
    if (!add_slot(type.index(), value))
        return in.fail();
    trace_line("%tboolean: %s = %s", type.name(), value ? "true" : "false");
}

void asn1_context_ber::read_octets(const asn1& type, int length, packet_asn1_in& in) {
    if (length == ber_indefinite)
        return in.fail();
    accept_octets(type, length, in);
}

void asn1_context_ber::read_bits(const asn1& type, int length, packet_asn1_in& in) {
    const int unused = in.get_byte();
    if (length < 2 || unused > 7)
        return in.fail();
    const int size = length - 1;
    if (slot* bits = accept(type, add_string(type.index(), 8 * size - unused, size), in))
        in.get_bytes(octets(*bits), size);
}

// Reads a string sent in fragments, each an OCTET STRING with a definite length.
void asn1_context_ber::read_fragments(const asn1& type, int length, packet_asn1_in& in) {
    std::array<uint8_t, 8191> whole;
    int size = 0;
    ber_for_each(length, in, [&](ber_header h) {
        if (h.tag != 4 || h.length < 0 || h.length > static_cast<int>(whole.size()) - size) {
            trace_line("%tinvalid constructed octet_string fragment: %s(0x%04x,%i)", type.name(),
                       h.tag, h.length);
            return in.fail();
        }
        trace_line("%tconstructed octet_string fragment: %s(%i)", type.name(), h.length);
        in.get_bytes(whole.data() + size, h.length);
        size += h.length;
    });
    if (in.failed())
        return;
    trace_line("%tconstructed octet_string: %s(%i)", type.name(), size);
    if (slot* s = add_string(type.index(), size, size))
        std::copy_n(whole.data(), size, octets(*s));
    else
        in.fail();
}

// Components are told apart by the tags given in the type. A component without a tag accepts any
// element.
void asn1_context_ber::read_sequence(const asn1_sequence& type, int length, packet_asn1_in& in) {
    if (!accept(type, add_slot(type.index()), in))
        return;
    const indentation inside(indent_);
    const asn1* next = type.first();
    const auto pass_over = [&] {
        if (!next->is_optional()) {
            trace_line("%tsequence(%s): %s not found!", type.name(), next->name());
            in.fail();
        }
        next = next->next();
    };
    ber_for_each(length, in, [&](ber_header h) {
        while (next && next->tag() && !ber_same_tag(next->tag(), h.tag) && !in.failed())
            pass_over();
        const asn1* known = next ? next->known() : nullptr;
        next = next ? next->next() : nullptr;
        if (known)
            read_element(*known, h, in);
        else
            ber_skip(h.length, in);
    });
    while (next && !in.failed())
        pass_over();
}

void asn1_context_ber::read_choice(const asn1_choice& type, ber_header h, packet_asn1_in& in) {
    const asn1* chosen = type.first();
    while (chosen != type.first_addition() &&
           !(chosen->known() && ber_same_tag(ber_tag_of(*chosen), h.tag)))
        chosen = chosen->next();
    if (chosen != type.first_addition()) {
        if (!accept(type, add_slot(type.index(), chosen->position()), in))
            return;
        const indentation inside(indent_);
        return read_element(*chosen->known(), h, in);
    }
    if (type.is_extensible())
        return ber_skip(h.length, in);
    trace_("choice(0x%x) %s not found", h.tag & ~ber_constructed, type.name());
    in.fail();
}

// Counts the elements before reading them.
void asn1_context_ber::read_list(const asn1_sequence_of& type, int length, packet_asn1_in& in) {
    packet_asn1_in after = in;
    uint32_t count = 0;
    ber_for_each(length, after, [&](ber_header h) {
        ber_skip(h.length, after);
        ++count;
    });
    if (after.failed())
        return in.fail();
    read_elements(type, count, in, [&] {
        const ber_header h = ber_read_header(in);
        read_element(type.element(*this), h, in);
    });
    if (!in.failed())
        in = after;
}

// ---- Writing

void asn1_context_ber::write(const asn1& type, packet_asn1_out& out) {
    begin_trace("asn1-write");
    if (!overflowed())
        write_element(type, 0, out);
    out.flush();
}

// `tag` is the component's tag in the enclosing type; 0 selects the default tag of its own type.
void asn1_context_ber::write_element(const asn1& type, uint16_t tag, packet_asn1_out& out) {
    if (type.type() == asn1_type::any) {
        const asn1* known = as<asn1_any>(type).get_type(*this);
        return known ? write_element(*known, tag, out) : trace_line("%tany:unknown op");
    }
    const uint16_t own_tag = ber_default_tag(type.type());
    const uint16_t written_tag = (tag ? tag : ber_tag_of(type)) | (own_tag & ber_constructed);
    if (type.type() == asn1_type::null) { // a NULL is written even without a slot
        trace_line("%tnull: %s", type.name());
        return ber_insert_header(out, out.length(), written_tag);
    }
    const slot* s = find_slot(type.index());
    if (!s)
        return;
    if (type.type() == asn1_type::choice)
        return write_choice(as<asn1_choice>(type), *s, out);
    if (!own_tag)
        return;
    const int begin = out.length();
    write_value(type, *s, out);
    ber_insert_header(out, begin, written_tag);
}

void asn1_context_ber::write_choice(const asn1_choice& type, const slot& s, packet_asn1_out& out) {
    trace(type, s);
    const indentation inside(indent_);
    const asn1* chosen = type.component_at(static_cast<int>(s.value));
    if (chosen && chosen->known())
        write_element(*chosen->known(), chosen->tag(), out);
}

void asn1_context_ber::write_value(const asn1& type, const slot& s, packet_asn1_out& out) {
    const auto value = static_cast<int32_t>(s.value);
    if (type.type() == asn1_type::boolean) {
        trace_line("%tbool: %s = %s", type.name(), value ? "true" : "false");
        return out.put_byte(value ? 0xff : 0);
    }
    trace(type, s);
    const indentation inside(indent_);
    switch (type.type()) {
    case asn1_type::integer:
    case asn1_type::int16:
    case asn1_type::enumerated:
        return out.put_number(value, out.octets_in_signed(value));
    case asn1_type::bit_string:
        out.put_byte(static_cast<uint8_t>(-s.length & 7)); // number of unused bits
        return out.put_bytes({octets(s), (s.length + 7) / 8u});
    case asn1_type::octet_string:
    case asn1_type::ia5_string:
    case asn1_type::numeric_string:
    case asn1_type::raw:
    case asn1_type::object_identifier:
        return out.put_bytes(view(s));
    case asn1_type::sequence: {
        const auto& sequence = as<asn1_sequence>(type);
        for (const asn1* c = sequence.first(); c != sequence.first_addition(); c = c->next())
            if (c->known())
                write_element(*c->known(), c->tag(), out);
        return;
    }
    case asn1_type::sequence_of:
    case asn1_type::set_of: {
        const auto& list = as<asn1_sequence_of>(type);
        return list.for_each(*this, [&](int) { write_element(list.element(*this), 0, out); });
    }
    case asn1_type::null:
    case asn1_type::boolean:
    case asn1_type::signed_integer:
    case asn1_type::extensible_integer:
    case asn1_type::int8:
    case asn1_type::octet_array:
    case asn1_type::word_string:
    case asn1_type::choice:
    case asn1_type::any:
    case asn1_type::shared:
    case asn1_type::unknown:
        return;
    }
}

} // namespace tarv_os
