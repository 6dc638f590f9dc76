// The protection of TLS and DTLS records (RFC 2246, 4346, 4347).
#pragma once

#include "common/lib/bytes.h"
#include "common/lib/crypto/cipher.h"
#include "common/lib/packet.h"

#include <memory>

namespace tarv_os {

// Suites with RSA key exchange, CBC mode and SHA-1, by their protocol numbers.
namespace tls_suite {
enum : uint16_t {
    null = 0,
    rsa_3des = 0x0a,
    rsa_aes128 = 0x2f,
    rsa_aes256 = 0x35,
};
}

namespace tls_version {
enum : uint16_t {
    ssl_3_0 = 0x300,
    tls_1_0 = 0x301,
    tls_1_1 = 0x302,
    dtls_1_0 = 0xfeff,
};
}

// Protects the records of one direction of a connection, from one ChangeCipherSpec to the next.
// Records are whole, with their header of 5 bytes, or 13 in DTLS.
class tls_session {
public:
    virtual ~tls_session() = default;

    virtual void protect_record(packet& record) = 0;
    // False if the record is forged; its contents are then useless.
    virtual bool unprotect_record(packet& record) = 0;
};

// Doesn't protect the records.
class tls_session_null final : public tls_session {
public:
    MEM_CLASS(tls_session_null, "tls_session_null")
    void protect_record(packet&) override {}
    bool unprotect_record(packet&) override { return true; }
};

struct tls_session_keys {
    byte_view key;
    byte_view mac_secret;
    byte_view iv;
};

// A platform's hardware for triple DES in CBC mode. It encrypts whole blocks in place with three
// keys of 8 bytes, and leaves the last block of ciphertext as the IV.
using tls_3des_engine = void(std::span<uint8_t> blocks, byte_view keys, uint8_t* iv, direction way);
extern tls_3des_engine* tls_3des_hardware; // null: there is none

// Creates the record sessions of all connections. The provider constructed last is used, until it
// is destroyed.
class tls {
public:
    tls();
    tls(const tls&) = delete;

    static tls& provider();

    // For an unknown suite, returns a session without protection.
    virtual std::unique_ptr<tls_session> create_session(uint16_t suite, uint16_t version,
                                                        const tls_session_keys& keys = {}) = 0;

protected:
    ~tls();

private:
    static tls* newest_;
    tls* older_; // the provider to use when this one is destroyed
};

} // namespace tarv_os
