#include "common/protocol/tls/tls_context.h"

#include "common/lib/crypto/cipher_suite.h"
#include "common/lib/crypto/hmac.h"
#include "common/lib/crypto/random.h"
#include "common/os/debug.h"

#include <algorithm>

namespace tarv_os {

tls_context::tls_context(transport over, bool request_client_certificate)
    : dtls(over == transport::datagram),
      version(dtls ? tls_version::dtls_1_0 : tls_version::tls_1_0),
      client_certificate_requested(request_client_certificate) {}

// ---- The running digests

void tls_context::reset_handshake_hash() {
    md5_ = {};
    sha1_ = {};
}

void tls_context::hash_handshake_message(const packet& message) {
    packet_cursor at;
    for (std::string_view piece; (piece = message.next_buffer(at)).data();) {
        md5_.update(piece);
        sha1_.update(piece);
    }
}

tls_handshake_hash tls_context::handshake_hash() const {
    tls_handshake_hash both;
    const auto sha1_digest = sha1(sha1_).finish();
    std::ranges::copy(sha1_digest, std::ranges::copy(md5(md5_).finish(), both.begin()).out);
    return both;
}

// ---- Keys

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
    const size_t half = (secret.size() + 1) / 2; // those of an odd secret share its middle byte
    std::ranges::fill(out, 0);
    p_hash<md5>(secret.first(half), label, seed, out);
    p_hash<sha1>(secret.last(half), label, seed, out);
}

static std::array<uint8_t, 64> joined(const tls_random& first, const tls_random& second) {
    std::array<uint8_t, 64> both;
    std::ranges::copy(second, std::ranges::copy(first, both.begin()).out);
    return both;
}

void tls_context::create_pre_master_secret() {
    std::ranges::copy(network_order(client_version), pre_master_secret.begin());
    random_bytes(std::span(pre_master_secret).subspan(2));
}

void tls_context::substitute_pre_master_secret(const packet& ciphertext,
                                               const rsa_private_key& key) {
    const auto own_secret = digest_of<sha256>(key.der());
    tls_prf(own_secret, "pre-master secret", ciphertext.str(), pre_master_secret);
}

bool tls_context::may_hold_secret(const packet& ciphertext, const rsa_private_key& key) {
    return ciphertext.length() <= rsa_raised_length(sizeof(tls_secret), key.public_key());
}

void tls_context::take_pre_master_secret(const packet& decrypted) {
    tls_secret sent{};
    decrypted.look_head(sent.data(), static_cast<int>(sent.size()));
    // TLS 1.0 clients differ in the version that they put in front.
    const bool any_version = version < tls_version::tls_1_1;
    const bool well_formed = (decrypted.length() == std::ssize(sent)) &
                             (any_version | (sent[0] * 256 + sent[1] == client_version));
    const uint8_t mask = static_cast<uint8_t>(-well_formed); // no branch that could be timed
    for (size_t i = 0; i < sent.size(); ++i)
        pre_master_secret[i] ^= (pre_master_secret[i] ^ sent[i]) & mask;
}

bool tls_context::derive_keys() {
    if (version <= tls_version::ssl_3_0)
        return false;
    if (mode != tls_mode::resumed)
        tls_prf(pre_master_secret, "master secret", joined(client_random, server_random),
                master_secret);
    key_block_.resize(2 * (cipher_tag_length(suite) + cipher_key_length(suite, key_part::key) +
                           cipher_block_length(suite)));
    tls_prf(master_secret, "key expansion", joined(server_random, client_random), key_block_);
    return true;
}

void tls_context::compute_verify_data(const char* label) {
    tls_prf(master_secret, label, handshake_hash(), verify_data);
}

void tls_context::export_keying_material(const char* label, std::span<uint8_t> out) const {
    tls_prf(master_secret, label, joined(client_random, server_random), out);
}

// The key block holds the MAC secrets, the keys and the IVs, of each first that of the client's
// records.
std::unique_ptr<tls_session> tls_context::create_session(tls_direction direction) const {
    if (key_block_.empty() || role == tls_role::none)
        return tls::provider().create_session(tls_suite::null, version);
    const bool by_client = (role == tls_role::client) == (direction == tls_direction::write);
    std::span<const uint8_t> left = key_block_;
    const auto next = [&](size_t length) {
        const std::span both = left.first(2 * length);
        left = left.subspan(2 * length);
        return by_client ? both.first(length) : both.last(length);
    };
    const std::span mac_secret = next(cipher_tag_length(suite));
    const std::span key = next(cipher_key_length(suite, key_part::key));
    const std::span iv = next(cipher_block_length(suite));
    return tls::provider().create_session(suite, version, {key, mac_secret, iv});
}

// ---- Protection of renegotiations

// The contents of the extension: the last Finished messages behind their length.
static std::vector<uint8_t>
renegotiation_info(std::initializer_list<const std::optional<tls_verify_data>*> finished) {
    std::vector<uint8_t> info{0};
    for (const auto* verify_data : finished)
        if (*verify_data)
            info.insert(info.end(), (*verify_data)->begin(), (*verify_data)->end());
    info[0] = static_cast<uint8_t>(info.size() - 1);
    return info;
}

static void add_renegotiation_info(tls_extensions& to, const std::vector<uint8_t>& info) {
    to.push_back({tls_extension::renegotiation_info, packet(info)});
}

static tls_renegotiation check(const packet& extension, const std::vector<uint8_t>& info) {
    return same_secret(extension.str(), info) ? tls_renegotiation::secure
                                              : tls_renegotiation::failure;
}

void tls_context::add_client_renegotiation_info() {
    renegotiation_scsv = !client_verify_data;
    if (client_verify_data)
        add_renegotiation_info(client_hello_extensions, renegotiation_info({&client_verify_data}));
}

void tls_context::add_server_renegotiation_info() {
    if (client_verify_data.has_value() != server_verify_data.has_value())
        assertion_failed("TLS_VERIFY_DATA_LENGTH");
    add_renegotiation_info(server_hello_extensions,
                           renegotiation_info({&client_verify_data, &server_verify_data}));
}

tls_renegotiation tls_context::check_client_renegotiation_info() const {
    const packet* extension =
        tls_extension_find(client_hello_extensions, tls_extension::renegotiation_info);
    if (extension)
        return check(*extension, renegotiation_info({&client_verify_data}));
    if (renegotiation_scsv) // only for a first handshake
        return client_verify_data ? tls_renegotiation::failure : tls_renegotiation::secure;
    return secure_renegotiation ? tls_renegotiation::failure : tls_renegotiation::legacy;
}

tls_renegotiation tls_context::check_server_renegotiation_info() const {
    if (client_verify_data.has_value() != server_verify_data.has_value())
        assertion_failed("TLS_VERIFY_DATA_LENGTH");
    const packet* extension =
        tls_extension_find(server_hello_extensions, tls_extension::renegotiation_info);
    if (extension)
        return check(*extension, renegotiation_info({&client_verify_data, &server_verify_data}));
    return secure_renegotiation ? tls_renegotiation::failure : tls_renegotiation::legacy;
}

} // namespace tarv_os
