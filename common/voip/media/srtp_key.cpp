#include "common/voip/media/srtp_key.h"

#include "common/lib/crypto/cipher_suite.h"
#include "common/lib/crypto/random.h"
#include "common/os/debug.h"

namespace tarv_os {

const std::array<srtp_term, 6> srtp_suites{{
    {srtp_suite::aes128_32, "aes128_32", "AES128/32"},
    {srtp_suite::aes128_80, "aes128_80", "AES128/80"},
    {srtp_suite::aes192_32, "aes192_32", "AES192/32"},
    {srtp_suite::aes192_80, "aes192_80", "AES192/80"},
    {srtp_suite::aes256_32, "aes256_32", "AES256/32"},
    {srtp_suite::aes256_80, "aes256_80", "AES256/80"},
}};

const std::array<srtp_term, 5> srtp_modes{{
    {srtp_keying::sdes_dtls, "sdes_dtls", "SDES-DTLS"},
    {srtp_keying::dtls_sdes, "dtls_sdes", "DTLS-SDES"},
    {srtp_keying::sdes, "sdes", "SDES"},
    {srtp_keying::dtls, "dtls", "DTLS"},
    {srtp_keying::no_srtp, "no_srtp", "No encryption"},
}};

static const char* name_of(std::span<const srtp_term> terms, uint8_t value) {
    for (const srtp_term& term : terms)
        if (term.value == value)
            return term.name;
    return "";
}

static uint8_t value_of(std::span<const srtp_term> terms, str::view name) {
    for (const srtp_term& term : terms)
        if (str::equal_nocase(term.name, name))
            return term.value;
    return terms.front().value;
}

const char* srtp_mode_name(uint8_t mode) {
    return name_of(srtp_modes, mode);
}

uint8_t srtp_mode_from_name(str::view name) {
    return value_of(srtp_modes, name);
}

const char* srtp_suite_name(uint8_t suite) {
    return name_of(srtp_suites, suite);
}

uint8_t srtp_suite_from_name(str::view name) {
    return value_of(srtp_suites, name);
}

uint8_t srtp_suite_default(uint8_t mode, uint8_t suite) {
    return suite || mode == srtp_keying::no_srtp ? suite : uint8_t{srtp_suite::aes128_32};
}

srtp_key srtp_key_generate(uint16_t tag, uint16_t suite) {
    srtp_key key{.tag = tag, .suite = suite};
    if (suite == srtp_suite::old_aes128_32)
        key.suite = srtp_suite::aes128_32;
    const size_t length = cipher_key_length(key.suite, key_part::key_and_salt);
    if (length > key.material.size())
        assertion_failed("SRTP-KEY");
    random_bytes(std::span(key.material).first(length));
    return key;
}

void srtp_key_ensure(srtp_key& key, uint16_t tag, uint16_t suite) {
    if (suite && !key.suite)
        key = srtp_key_generate(tag ? tag : 1, suite);
}

} // namespace tarv_os
