// The encryption types of Kerberos (RFC 3961, 3962, 4757).
#pragma once

#include "common/lib/bytes.h"

#include <array>
#include <vector>

namespace tarv_os {

using kerberos_state = std::array<uint8_t, 16>; // initialisation vector; DES uses its first half

// Encrypts and decrypts Kerberos messages with one encryption type. Results are empty on failure.
class kerberos_cipher {
public:
    virtual std::vector<uint8_t> string_to_key(std::string_view password, std::string_view salt,
                                               byte_view parameters) = 0;
    virtual std::vector<uint8_t> key_from_bytes(byte_view bytes) = 0;
    virtual std::vector<uint8_t> encrypt(byte_view message, byte_view key, kerberos_state& state,
                                         uint32_t usage) = 0;
    virtual std::vector<uint8_t> decrypt(byte_view ciphertext, byte_view key, kerberos_state& state,
                                         uint32_t usage) = 0;

protected:
    ~kerberos_cipher() = default;
};

kerberos_cipher& kerberos_aes256_cts_hmac_sha1_96();
kerberos_cipher& kerberos_rc4_hmac_md5();
kerberos_cipher& kerberos_des_cbc_md5();

} // namespace tarv_os
