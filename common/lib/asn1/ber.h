// The Basic Encoding Rules (X.690) for LDAP controls, RSA keys and digests. Writes definite
// lengths.
#pragma once

#include "common/lib/asn1/ber_header.h"
#include "common/lib/asn1/codec.h"

namespace tarv_os {

class asn1_context_ber : public asn1_codec {
public:
    // Has space for `slots` values, and for strings of `data_size` octets in all. Each string uses
    // 20 octets more than its length.
    asn1_context_ber(int slots, int data_size, bool trace = false)
        : asn1_codec(slots, data_size, trace) {}

    void read(const asn1& type, packet_asn1_in& in);    // `in` fails if the message is malformed
    void write(const asn1& type, packet_asn1_out& out); // writes nothing after an overflow

private:
    void read_element(const asn1& type, ber_header h, packet_asn1_in& in);
    void read_value(const asn1& type, ber_header h, packet_asn1_in& in);
    void read_number(const asn1& type, int length, packet_asn1_in& in);
    void read_octets(const asn1& type, int length, packet_asn1_in& in);
    void read_bits(const asn1& type, int length, packet_asn1_in& in);
    void read_fragments(const asn1& type, int length, packet_asn1_in& in);
    void read_sequence(const asn1_sequence& type, int length, packet_asn1_in& in);
    void read_choice(const asn1_choice& type, ber_header h, packet_asn1_in& in);
    void read_list(const asn1_sequence_of& type, int length, packet_asn1_in& in);

    void write_element(const asn1& type, uint16_t tag, packet_asn1_out& out);
    void write_choice(const asn1_choice& type, const slot& s, packet_asn1_out& out);
    void write_value(const asn1& type, const slot& s, packet_asn1_out& out);
};

} // namespace tarv_os
