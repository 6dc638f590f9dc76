// Reads and writes elements in the Basic Encoding Rules, as LDAP restricts them (RFC 4511, section
// 5.1). It does so step by step, because filters nest, which ASN.1 descriptors can't express.
#pragma once

#include "common/lib/asn1/ber_header.h"

#include <string>

namespace tarv_os {

namespace ldap_tag {
constexpr uint16_t boolean = 1;
constexpr uint16_t integer = 2;
constexpr uint16_t octets = 4;
constexpr uint16_t enumerated = 10;
constexpr uint16_t sequence = 16 | ber_constructed;
constexpr uint16_t set = 17 | ber_constructed;
constexpr uint16_t application = 0x4000;
constexpr uint16_t context = 0x8000;
constexpr uint16_t number_bits = 0x1fff;
} // namespace ldap_tag

// Reads the elements within an element. After an unexpected element, the stream is marked as
// failed, and all that follows reads as empty.
class ldap_ber_reader {
public:
    explicit ldap_ber_reader(packet_asn1_in& in) : in_(in), end_(in.position() + in.remaining()) {}

    bool more() const { return !in_.failed() && in_.position() < end_; }
    uint16_t next_tag() const; // 0 at the end
    void fail() { in_.fail(); }

    // Calls `read` with a reader for the content of the next element. Skips what it leaves unread.
    template <class Read>
    void within(uint16_t tag, Read read) {
        ldap_ber_reader content(in_, read_header(tag));
        read(content);
        if (!in_.failed())
            in_.skip(content.end_ - in_.position());
    }
    // The following functions read the next element, which must have that tag.
    std::string text(uint16_t tag = ldap_tag::octets);
    int32_t number(uint16_t tag = ldap_tag::integer); // a negative number fails
    bool flag();

private:
    ldap_ber_reader(packet_asn1_in& in, int length) : in_(in), end_(in.position() + length) {}
    int read_header(uint16_t tag); // returns the length of the content

    packet_asn1_in& in_;
    const int end_;
};

// Collects elements, which its destructor appends to a packet.
class ldap_ber_writer {
public:
    explicit ldap_ber_writer(packet& to) : out_(to) {}
    ldap_ber_writer(const ldap_ber_writer&) = delete;
    ~ldap_ber_writer() { out_.flush(); }

    template <class Write>
    void within(uint16_t tag, Write write_content) {
        const int begin = out_.length();
        write_content();
        ber_insert_header(out_, begin, tag);
    }
    void text(std::string_view value, uint16_t tag = ldap_tag::octets);
    void number(uint32_t value, uint16_t tag = ldap_tag::integer);
    void flag(bool value);

private:
    packet_asn1_out out_;
};

} // namespace tarv_os
