// The master key of a protected media stream, and the names of its suites and of the ways to agree
// on a key.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace tarv_os {

// The high half names the AES key size, the low half the length of the authentication tag.
namespace srtp_suite {
enum : uint8_t {
    none = 0,
    aes128_32 = 0x21,
    aes128_80 = 0x22,
    aes192_32 = 0x31,
    aes192_80 = 0x32,
    aes256_32 = 0x41,
    aes256_80 = 0x42,
};
}

namespace srtp_keying {
enum : uint8_t { none, sdes_dtls, dtls_sdes, sdes, dtls, no_srtp };
}

struct srtp_key {
    uint16_t tag = 0;
    uint16_t suite = srtp_suite::none;
    uint16_t mki = 0;
    uint16_t mki_length = 0;
    std::array<uint8_t, 46> material{}; // master key, then master salt; the suite gives the length

    friend bool operator==(const srtp_key&, const srtp_key&) = default;
};

const char* srtp_mode_name(uint8_t mode);           // for people; empty when unknown
uint8_t srtp_mode_from_name(std::string_view name); // sdes_dtls for an unknown one
const char* srtp_suite_name(uint8_t suite);
uint8_t srtp_suite_from_name(std::string_view name); // aes128_32 for an unknown one
uint8_t srtp_suite_default(uint8_t mode, uint8_t suite);

// A new key for a suite; the tag 0 becomes 1.
srtp_key srtp_key_generate(uint16_t tag, uint16_t suite);
void srtp_key_ensure(srtp_key& key, uint16_t tag, uint16_t suite); // unless there is one

} // namespace tarv_os
