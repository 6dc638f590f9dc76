#include "common/lib/asn1/per.h"
#include "common/lib/asn1/per_numbers.h"

#include <algorithm>
#include <cstring>

namespace tarv_os {

void asn1_context_per::read_bits(const asn1_bitstring& type, packet_asn1_in& in) {
    const int count = per_get_length(type, in);
    slot* bits = accept(type, add_string(type.index(), count, count / 8 + 1), in);
    if (!bits)
        return;
    in.align();
    bits->position = in.position();
    in.get_bytes(octets(*bits), count / 8);
    const int rest = count % 8;
    octets(*bits)[count / 8] = static_cast<uint8_t>(in.get_bits(rest) << (8 - rest));
}

void asn1_context_per::write_bits(const asn1_bitstring& type, slot& bits, packet_asn1_out& out) {
    per_put_length(type, bits.length, out);
    out.align();
    out.track_length(bits.position);
    const uint8_t* from = octets(bits);
    out.put_bytes({from, bits.length / 8u});
    if (const int rest = bits.length % 8)
        out.put_bits(from[bits.length / 8] >> (8 - rest), rest);
}

// Characters are aligned to octets unless the longest text fits into two octets.
static bool is_aligned(const asn1_ia5_string& type) {
    const int most = type.upper * type.character_bits;
    return type.has_fixed_size() ? most > 16 : most >= 16;
}

// A character that isn't in the alphabet is encoded as the first unused index. Such an index is
// read as a zero character.
void asn1_context_per::read_characters(const asn1_ia5_string& type, packet_asn1_in& in) {
    const int length = per_get_length(type, in);
    slot* text = accept(type, add_string(type.index(), length, length), in);
    if (!text)
        return;
    if (is_aligned(type))
        in.align();
    const auto letters = static_cast<uint32_t>(strlen(type.alphabet));
    for (uint8_t& c : std::span(octets(*text), length)) {
        const uint32_t code = in.get_bits(type.character_bits);
        c = static_cast<uint8_t>(letters ? type.alphabet[std::min(code, letters)] : code);
        if (letters && code > letters)
            in.fail();
    }
}

void asn1_context_per::write_characters(const asn1_ia5_string& type, const slot& text,
                                        packet_asn1_out& out) {
    per_put_length(type, text.length, out);
    if (is_aligned(type))
        out.align();
    const std::string_view alphabet = type.alphabet;
    for (const uint8_t c : view(text)) {
        const size_t place = std::min(alphabet.find(static_cast<char>(c)), alphabet.size());
        out.put_bits(alphabet.empty() ? c : static_cast<uint32_t>(place), type.character_bits);
    }
}

void asn1_context_per::read_words(const asn1_word_string& type, packet_asn1_in& in) {
    const int length = per_get_length(type, in);
    slot* text = accept(type, add_string(type.index(), length, length * 2), in);
    if (!text)
        return;
    in.align();
    for (char16_t& c : std::span(reinterpret_cast<char16_t*>(octets(*text)), length))
        c = static_cast<char16_t>(in.get_number(2));
}

void asn1_context_per::write_words(const asn1_word_string& type, packet_asn1_out& out) {
    const std::u16string_view text = type.get(*this);
    per_put_length(type, static_cast<int>(text.size()), out);
    out.align();
    for (const char16_t c : text)
        out.put_number(c, 2);
}

} // namespace tarv_os
