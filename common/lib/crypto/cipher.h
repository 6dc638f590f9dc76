// Stream ciphers and block cipher modes. Each function processes one whole message.
#pragma once

#include "common/lib/bytes.h"
#include "common/lib/crypto/openssl.h"

#include <array>
#include <memory>
#include <vector>

namespace tarv_os {

using aes_block = std::array<uint8_t, 16>;
using des_block = std::array<uint8_t, 8>;

std::vector<uint8_t> rc4(byte_view message, byte_view key); // encrypts or decrypts

// AES keys have 16, 24 or 32 bytes.

// Encrypts or decrypts in counter mode. The last four bytes of the counter count the blocks.
std::vector<uint8_t> aes_ctr_crypt(byte_view message, byte_view key, const aes_block& counter);

enum class direction : uint8_t { decrypt, encrypt };

// A key in libcrypto's EVP interface, the only one that uses the processor's AES instructions.
struct evp_cipher_deleter {
    void operator()(EVP_CIPHER_CTX* context) const;
};
using evp_cipher = std::unique_ptr<EVP_CIPHER_CTX, evp_cipher_deleter>;

// A key for counter mode, prepared once for any number of messages.
class aes_ctr_key {
public:
    explicit aes_ctr_key(byte_view key);
    // Encrypts or decrypts in place.
    void crypt(std::span<uint8_t> message, aes_block counter) const;

private:
    evp_cipher cipher_;
};

// A key for one direction of CBC, prepared once for any number of messages.
class aes_cbc_key {
public:
    aes_cbc_key(byte_view key, direction way);
    // Encrypts or decrypts in place. `iv` becomes the last block of the ciphertext, with which the
    // next message continues.
    void crypt(std::span<uint8_t> whole_blocks, aes_block& iv) const;

private:
    evp_cipher cipher_;
};

// CBC with ciphertext stealing (RFC 3962). The result is as long as the message, but at least one
// block.
std::vector<uint8_t> aes_cts_encrypt(byte_view message, byte_view key, const aes_block& iv);
std::vector<uint8_t> aes_cts_decrypt(byte_view message, byte_view key, const aes_block& iv);

// A MAC: the last block of the zero-padded message, encrypted in CBC mode.
des_block des_mac(byte_view message, const des_block& key, const des_block& iv = {});

// Single DES in ECB mode with ciphertext stealing. Up to 8 bytes are returned unencrypted.
std::vector<uint8_t> des_ecb_cts_crypt(byte_view message, const des_block& key, direction way);

des_block des_key_from_password(std::string_view password);

} // namespace tarv_os
