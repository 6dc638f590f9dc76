#include "common/lib/asn1/codec.h"

namespace tarv_os {

asn1_context::slot* asn1_codec::accept(const asn1& type, slot* made, packet_asn1_in& in) {
    if (made)
        trace(type, *made);
    else
        in.fail();
    return made;
}

void asn1_codec::accept_number(const asn1& type, int32_t value, packet_asn1_in& in) {
    accept(type, add_slot(type.index(), static_cast<uint32_t>(value)), in);
}

void asn1_codec::accept_octets(const asn1& type, int size, packet_asn1_in& in) {
    slot* made = nullptr;
    if (type.type() == asn1_type::octet_array)
        made = add_octets(type.index(), size, size);
    else if (type.type() == asn1_type::object_identifier)
        made = add_octets(type.index(), size, size + 1);
    else
        made = add_string(type.index(), size, size);
    if (accept(type, made, in))
        in.get_bytes(octets(*made), size);
}

void asn1_codec::trace(const asn1& type, const slot& s) {
    if (!trace_)
        return;
    const auto value = static_cast<int32_t>(s.value);
    switch (type.type()) {
    case asn1_type::null:
        return trace_line("%tnull: %s", type.name());
    case asn1_type::boolean:
        return trace_line("%tbool: %s = %i", type.name(), value);
    case asn1_type::integer:
    case asn1_type::signed_integer:
    case asn1_type::extensible_integer:
        return trace_line("%tint: %s = %i", type.name(), value);
    case asn1_type::int8:
        return trace_line("%tint8: %s = %i", type.name(), value);
    case asn1_type::int16:
        return trace_line("%tint16: %s = %i", type.name(), value);
    case asn1_type::enumerated:
        return trace_outer("%tenumerated: %s = %i", type.name(), value);
    case asn1_type::bit_string:
        return trace_line("%tbitstring: %s(%i)", type.name(), s.length);
    case asn1_type::octet_array:
        return trace_line("%toctet_array: %s(%i)", type.name(), s.length);
    case asn1_type::ia5_string:
        return trace_line("%tia5_string: %s(%i)", type.name(), s.length);
    case asn1_type::numeric_string:
        return trace_line("%tnumeric_string: %s(%i)", type.name(), s.length);
    case asn1_type::octet_string:
        return trace_line("%toctet_string: %s(%i)", type.name(), s.length);
    case asn1_type::word_string:
        return trace_line("%tword_string: %s(%i)", type.name(), s.length);
    case asn1_type::object_identifier:
        return trace_line("%tobject_id: %s(%i)", type.name(), s.length);
    case asn1_type::raw:
        return trace_line("%ttarv_dummy: %s(%i)", type.name(), s.length);
    case asn1_type::sequence:
        return trace_outer("%tsequence: %s", type.name());
    case asn1_type::choice:
        return trace_outer("%tchoice: %s = %i", type.name(), value);
    case asn1_type::sequence_of:
        return trace_outer("%tsequence_of: %s(%i)", type.name(), value & 0xffff);
    case asn1_type::set_of:
        return trace_outer("%tset_of: %s(%i)", type.name(), value & 0xffff);
    case asn1_type::any:
    case asn1_type::shared:
    case asn1_type::unknown:
        return; // values of these types aren't stored
    }
}

} // namespace tarv_os
