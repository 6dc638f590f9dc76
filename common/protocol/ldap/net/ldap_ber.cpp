#include "common/protocol/ldap/net/ldap_ber.h"

namespace tarv_os {

// ---- Reading

uint16_t ldap_ber_reader::next_tag() const {
    packet_asn1_in ahead = in_;
    return more() ? ber_read_header(ahead).tag : 0;
}

int ldap_ber_reader::read_header(uint16_t tag) {
    if (more()) {
        const ber_header header = ber_read_header(in_);
        if (header.tag == tag && header.length != ber_indefinite &&
            header.length <= end_ - in_.position())
            return header.length;
    }
    fail();
    return 0;
}

std::string ldap_ber_reader::text(uint16_t tag) {
    const int length = read_header(tag);
    std::string value(length, 0);
    in_.get_bytes(reinterpret_cast<uint8_t*>(value.data()), length);
    return value;
}

int32_t ldap_ber_reader::number(uint16_t tag) {
    const int length = read_header(tag);
    const int32_t value = length >= 1 && length <= 4 ? in_.get_signed(length) : -1;
    if (value < 0)
        fail();
    return std::max(value, 0);
}

bool ldap_ber_reader::flag() {
    if (read_header(ldap_tag::boolean) != 1)
        fail();
    return in_.get_byte();
}

// ---- Writing

void ldap_ber_writer::text(std::string_view value, uint16_t tag) {
    within(tag, [&] { out_.put_bytes(value); });
}

void ldap_ber_writer::number(uint32_t value, uint16_t tag) {
    const auto bounded = static_cast<int32_t>(std::min<uint32_t>(value, INT32_MAX));
    within(tag, [&] { out_.put_number(bounded, out_.octets_in_signed(bounded)); });
}

void ldap_ber_writer::flag(bool value) {
    within(ldap_tag::boolean, [&] { out_.put_byte(value ? 0xff : 0); });
}

} // namespace tarv_os
