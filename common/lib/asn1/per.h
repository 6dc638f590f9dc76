// The Packed Encoding Rules, aligned variant (X.691), as H.225, H.245, H.450 and T.38 need them.
#pragma once

#include "common/lib/asn1/codec.h"

namespace tarv_os {

// Reads and writes messages in PER. Supports lengths below 16384, integers of 32 bits and extension
// numbers below 64, which is enough for these protocols. A message that exceeds this is malformed
// when read, and isn't written.
class asn1_context_per : public asn1_codec {
public:
    // Has space for `slots` values, and for strings of `data_size` octets in all. Each string uses
    // 20 octets more than its length.
    asn1_context_per(int slots, int data_size, bool trace = false)
        : asn1_codec(slots, data_size, trace) {}

    void read(const asn1& type, packet_asn1_in& in);    // `in` fails if the message is malformed
    void write(const asn1& type, packet_asn1_out& out); // writes nothing after an overflow

    // Creates a context with enough space for a message of about that many octets.
    static asn1_context_per for_message(int octets, bool trace = false) {
        return {2 * octets + 128, 8 * octets + 1024, trace};
    }
    // Returns the number of octets left after the message; negative if it is malformed.
    int decode(const asn1& type, const packet& message);
    packet encode(const asn1& type); // none if a value can't be encoded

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
