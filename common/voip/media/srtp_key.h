// The master key of an SRTP stream, and the names of the cipher suites and key exchange methods.
#pragma once

#include "common/lib/str.h"

namespace tarv_os {

// The high half names the AES key size, the low half the length of the authentication tag.
namespace srtp_suite {
enum : uint8_t {
    none = 0,
    old_aes128_32 = 1, // found only in old settings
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

// The names of a cipher suite or key exchange method.
struct srtp_term {
    uint8_t value;
    const char* name;  // name used in settings
    const char* title; // name shown in forms
};
extern const std::array<srtp_term, 6> srtp_suites;
extern const std::array<srtp_term, 5> srtp_modes;

// Unknown values have empty names. Reading ignores case; an unknown name gives the first value.
const char* srtp_mode_name(uint8_t mode);
uint8_t srtp_mode_from_name(str::view name);
const char* srtp_suite_name(uint8_t suite);
uint8_t srtp_suite_from_name(str::view name);

uint8_t srtp_suite_default(uint8_t mode, uint8_t suite); // a default if no suite is set

srtp_key srtp_key_generate(uint16_t tag, uint16_t suite);
// Creates a random key if `key` has none.
void srtp_key_ensure(srtp_key& key, uint16_t tag, uint16_t suite);

} // namespace tarv_os
