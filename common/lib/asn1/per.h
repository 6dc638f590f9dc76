// The Packed Encoding Rules, aligned variant (X.691), as H.225, H.245, H.450 and T.38 need them.
#pragma once

#include "common/lib/asn1/codec.h"

namespace tarv_os {

// Lengths stay below 16384, integers within 32 bits, extensions below 64: no message of these
// protocols has more. One that does is malformed when read, and not written.
class asn1_context_per : public asn1_codec {
public:
    // Room for so many values, and for so many octets of strings, each of which takes 16 more.
    asn1_context_per(int slots, int data_size, bool trace = false)
        : asn1_codec(slots, data_size, trace) {}

    void read(const asn1& type, packet_asn1_in& in);    // malformed: `in` has failed
    void write(const asn1& type, packet_asn1_out& out); // nothing after an overflow

    // With room for a message of about so many octets, to be read or written.
    static asn1_context_per for_message(int octets, bool trace = false) {
        return {2 * octets + 128, 8 * octets + 1024, trace};
    }
    // How many octets are left behind the message; negative when it is malformed.
    int decode(const asn1& type, const packet& message);
    packet encode(const asn1& type); // none when it can't be written

private:
    void read_element(const asn1& type, packet_asn1_in& in);
    void read_enumerated(const asn1_enumerated& type, packet_asn1_in& in);
    void read_bits(const asn1_bitstring& type, packet_asn1_in& in);
    void read_characters(const asn1_ia5_string& type, packet_asn1_in& in);
    void read_words(const asn1_word_string& type, packet_asn1_in& in);
    void read_sequence(const asn1_sequence& type, packet_asn1_in& in);
    void read_additions(const asn1_sequence& type, packet_asn1_in& in);
    void read_choice(const asn1_choice& type, packet_asn1_in& in);
    void read_any(const asn1_any& type, packet_asn1_in& in);
    void read_contents(const asn1* type, int length, packet_asn1_in& in);

    void write_element(const asn1& type, packet_asn1_out& out);
    void write_enumerated(const asn1_enumerated& type, const slot& value, packet_asn1_out& out);
    void write_bits(const asn1_bitstring& type, slot& bits, packet_asn1_out& out);
    void write_characters(const asn1_ia5_string& type, const slot& text, packet_asn1_out& out);
    void write_words(const asn1_word_string& type, packet_asn1_out& out);
    void write_sequence(const asn1_sequence& type, packet_asn1_out& out);
    void write_choice(const asn1_choice& type, const slot& value, packet_asn1_out& out);
    void write_any(const asn1_any& type, packet_asn1_out& out);
    void write_contents(const asn1& type, int least, packet_asn1_out& out);
    bool has(const asn1& component) const;
};

} // namespace tarv_os
