#include "common/protocol/tls/tls_secrets.h"

#include "common/lib/crypto/cipher_suite.h"
#include "common/lib/crypto/hmac.h"
#include "common/lib/crypto/random.h"

#include <algorithm>

namespace tarv_os {

// Mixes the data stream of one digest into the output (RFC 2246, section 5).
template <class Digest>
static void p_hash(byte_view secret, std::string_view label, byte_view seed,
                   std::span<uint8_t> out) {
    const hmac_key<Digest> key(secret);
    auto a = key.mac(label, seed);
    for (; !out.empty(); a = key.mac(a)) {
        const auto stream = key.mac(a, label, seed);
        const size_t n = std::min(out.size(), stream.size());
        for (size_t i = 0; i < n; ++i)
            out[i] ^= stream[i];
        out = out.subspan(n);
    }
}

void tls_prf(byte_view secret, std::string_view label, byte_view seed, std::span<uint8_t> out) {
    // The halves of an odd secret share its middle byte.
    const size_t half = (secret.size() + 1) / 2;
    std::ranges::fill(out, 0);
    p_hash<md5>(secret.first(half), label, seed, out);
    p_hash<sha1>(secret.last(half), label, seed, out);
}

static std::array<uint8_t, 64> joined(const tls_random& first, const tls_random& second) {
    std::array<uint8_t, 64> both;
    std::ranges::copy(second, std::ranges::copy(first, both.begin()).out);
    return both;
}

// ---- The pre-master secret

void tls_secrets::create_pre_master(uint16_t client_version) {
    std::ranges::copy(network_order(client_version), pre_master_.begin());
    random_bytes(std::span(pre_master_).subspan(2));
}

void tls_secrets::substitute_pre_master(const packet& ciphertext, const rsa_private_key& key) {
    const auto own_secret = digest_of<sha256>(key.der());
    tls_prf(own_secret, "pre-master secret", ciphertext.str(), pre_master_);
}

bool tls_secrets::may_be_secret(const packet& ciphertext, const rsa_private_key& key) {
    return ciphertext.length() <= rsa_raised_length(sizeof(tls_secret), key.public_key());
}

void tls_secrets::set_pre_master(const packet& decrypted,
                                 std::optional<uint16_t> version_in_front) {
    tls_secret sent{};
    decrypted.look_head(sent.data(), static_cast<int>(sent.size()));
    const bool any_version = !version_in_front;
    const bool well_formed =
        (decrypted.length() == std::ssize(sent)) &
        (any_version | (sent[0] * 256 + sent[1] == version_in_front.value_or(0)));
    const uint8_t mask = static_cast<uint8_t>(-well_formed); // no branch that could be timed
    for (size_t i = 0; i < sent.size(); ++i)
        pre_master_[i] ^= (pre_master_[i] ^ sent[i]) & mask;
}

// ---- The master secret and the keys

void tls_secrets::derive_master(const tls_randoms& hellos) {
    tls_prf(pre_master_, "master secret", joined(hellos.client, hellos.server), master_);
}

void tls_secrets::derive_keys(const tls_randoms& hellos, uint16_t suite) {
    key_block_.resize(2 * (cipher_tag_length(suite) + cipher_key_length(suite, key_part::key) +
                           cipher_block_length(suite)));
    tls_prf(master_, "key expansion", joined(hellos.server, hellos.client), key_block_);
}

// The key block holds the MAC secrets, the keys and the IVs. In each pair, the one for the client's
// records comes first.
std::unique_ptr<tls_session> tls_secrets::create_session(uint16_t suite, uint16_t version,
                                                         records_of side) const {
    std::span<const uint8_t> left = key_block_;
    const auto next = [&](size_t length) {
        const std::span both = left.first(2 * length);
        left = left.subspan(2 * length);
        return side == records_of::client ? both.first(length) : both.last(length);
    };
    const std::span mac_secret = next(cipher_tag_length(suite));
    const std::span key = next(cipher_key_length(suite, key_part::key));
    const std::span iv = next(cipher_block_length(suite));
    return tls::provider().create_session(suite, version, {key, mac_secret, iv});
}

tls_verify_data tls_secrets::make_verify_data(const char* label,
                                              const tls_handshake_hash& messages) const {
    tls_verify_data signature{};
    tls_prf(master_, label, messages, signature);
    return signature;
}

void tls_secrets::export_keying_material(const char* label, const tls_randoms& hellos,
                                         std::span<uint8_t> out) const {
    tls_prf(master_, label, joined(hellos.client, hellos.server), out);
}

} // namespace tarv_os
