// RSA keys and operations (RFC 8017): encryption and signatures with the padding of PKCS #1 v1.5.
#pragma once

#include "common/lib/bytes.h"
#include "common/lib/packet.h"

#include <memory>

namespace tarv_os {

// A public key, or none. Copies share its numbers.
class rsa_public_key {
public:
    static rsa_public_key decode(byte_view der); // an RSAPublicKey; none for anything else

    explicit operator bool() const { return numbers_ != nullptr; }
    const packet& der() const;
    int modulus_length() const; // in bytes

private:
    friend class rsa_private_key;
    friend packet rsa_encrypt_packet(const packet& message, const rsa_public_key& key);
    friend bool rsa_verify(const packet& message, const packet& signature,
                           const rsa_public_key& key);

    struct numbers;
    std::shared_ptr<const numbers> numbers_;
};

// A private key, or none. Copies share its numbers.
class rsa_private_key {
public:
    static rsa_private_key decode(byte_view der); // an RSAPrivateKey of two primes

    explicit operator bool() const { return numbers_ != nullptr; }
    const packet& der() const;
    rsa_public_key public_key() const;

private:
    friend packet rsa_decrypt_packet(const packet& ciphertext, const rsa_private_key& key);
    friend packet rsa_sign(const packet& message, const rsa_private_key& key);

    struct numbers;
    std::shared_ptr<const numbers> numbers_;
};

// A long message is split into several blocks. Functions that return a packet return null on
// failure, or if the key is missing or shorter than 12 bytes.

// The length of a message after it is encrypted or signed with the key; 0 if that is impossible.
int rsa_raised_length(int message_length, const rsa_public_key& key);

packet rsa_encrypt_packet(const packet& message, const rsa_public_key& key);

// A block with invalid padding is returned whole, so it is too long for the secret of a handshake.
// The handshake then continues with a substitute secret. So neither the answer nor its timing tells
// an attacker whether a forged block had valid padding.
packet rsa_decrypt_packet(const packet& ciphertext, const rsa_private_key& key);

// Signs the message without hashing it. TLS 1.0 signs two joined digests in this way.
packet rsa_sign(const packet& message, const rsa_private_key& key);
bool rsa_verify(const packet& message, const packet& signature, const rsa_public_key& key);

} // namespace tarv_os
