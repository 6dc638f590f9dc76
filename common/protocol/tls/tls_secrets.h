// The secrets of a connection, from the client's pre-master secret to the keys of both directions.
#pragma once

#include "common/protocol/tls/certificate_manager.h"
#include "common/protocol/tls/tls_session.h"

#include <optional>

namespace tarv_os {

using tls_secret = std::array<uint8_t, 48>;
using tls_random = std::array<uint8_t, 32>;
using tls_verify_data = std::array<uint8_t, 12>;
using tls_handshake_hash = std::array<uint8_t, 36>; // MD5, then SHA-1

struct tls_randoms { // random values of the two hellos
    tls_random client{}, server{};
};

class tls_secrets {
public:
    // ---- The pre-master secret, which the client sends encrypted

    void create_pre_master(uint16_t client_version);
    const tls_secret& pre_master() const { return pre_master_; }
    // Sets a substitute that only the owner of the private key can compute. The client's secret
    // replaces it after the decryption, unless that secret is malformed. So a forged message fails
    // no sooner than the client's Finished, and an attacker can't decrypt a captured secret by
    // trial (RFC 4346, 7.4.7.1).
    void substitute_pre_master(const packet& ciphertext, const rsa_private_key& key);
    void set_pre_master(const packet& decrypted, std::optional<uint16_t> version_in_front);
    // False if the ciphertext is too long for a secret. Decrypting it would only keep the processor
    // busy.
    static bool may_be_secret(const packet& ciphertext, const rsa_private_key& key);

    // ---- The master secret, which a resumed session already has

    void derive_master(const tls_randoms& hellos);
    void resume(const tls_secret& master) { master_ = master; }
    const tls_secret& master() const { return master_; }

    // ---- Keys and signatures

    void derive_keys(const tls_randoms& hellos, uint16_t suite);
    bool has_keys() const { return !key_block_.empty(); }
    enum class records_of : uint8_t { client, server };
    std::unique_ptr<tls_session> create_session(uint16_t suite, uint16_t version,
                                                records_of side) const;
    tls_verify_data make_verify_data(const char* label, const tls_handshake_hash& messages) const;
    void export_keying_material(const char* label, const tls_randoms& hellos,
                                std::span<uint8_t> out) const; // RFC 5705

private:
    tls_secret pre_master_{};
    tls_secret master_{};
    std::vector<uint8_t> key_block_;
};

// The pseudo-random function of TLS 1.0.
void tls_prf(byte_view secret, std::string_view label, byte_view seed, std::span<uint8_t> out);

} // namespace tarv_os
