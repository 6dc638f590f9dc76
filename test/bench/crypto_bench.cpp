// Protects a TLS record of 1,400 bytes and an SRTP packet of 160 bytes, and compares each with the
// bare libcrypto calls for the same cipher and MAC.
#include "common/lib/crypto/cipher.h"
#include "common/os/module.h"
#include "common/protocol/tls/srtp_session.h"
#include "common/protocol/tls/tls_session.h"
#include "test/bench/ratio.h"

using namespace tarv_os;

namespace {

struct bare_cipher {
    evp_cipher key{EVP_CIPHER_CTX_new()};
    SHA_CTX inner, outer; // SHA-1 states that have already hashed the padded HMAC keys
    std::array<uint8_t, 16> iv{};
    std::array<uint8_t, 20> mac;

    explicit bare_cipher(const EVP_CIPHER* mode) {
        const std::array<uint8_t, 64> pad{};
        EVP_EncryptInit_ex2(key.get(), mode, pad.data(), iv.data(), nullptr);
        for (SHA_CTX* state : {&inner, &outer}) {
            SHA1_Init(state);
            SHA1_Update(state, pad.data(), pad.size());
        }
    }
    void encrypt(uint8_t* data, int size) {
        EVP_EncryptInit_ex2(key.get(), nullptr, nullptr, iv.data(), nullptr);
        EVP_EncryptUpdate(key.get(), data, &size, data, size);
    }
    void authenticate(const uint8_t* data, size_t size) {
        SHA_CTX state = inner;
        SHA1_Update(&state, data, size);
        SHA1_Final(mac.data(), &state);
        state = outer;
        SHA1_Update(&state, mac.data(), mac.size());
        SHA1_Final(mac.data(), &state);
    }
};

} // namespace

static void tls_record_against_bare_calls(benchmark::State& state) {
    modman::start_cmdline("tls_provider SOFT");
    const auto session =
        tls::provider().create_session(tls_suite::rsa_aes128, tls_version::tls_1_0);
    const packet plain(std::string(5 + 1400, 'x'));
    const auto protect = [&] {
        packet record = plain;
        session->protect_record(record);
        benchmark::DoNotOptimize(record);
    };
    bare_cipher cipher(EVP_aes_128_cbc());
    std::array<uint8_t, 1424> bytes{};
    const auto bare = [&] {
        cipher.authenticate(bytes.data(), 13 + 1400);
        cipher.encrypt(bytes.data(), bytes.size());
        benchmark::DoNotOptimize(bytes);
    };
    compare_costs(state, 1.3, protect, bare);
}
RATIO_BENCHMARK(tls_record_against_bare_calls);

static void srtp_packet_against_bare_calls(benchmark::State& state) {
    const srtp_key key{.suite = srtp_suite::aes128_80};
    const auto session = srtp_session_create(key, key);
    const packet plain(std::string(12 + 160, '\0'));
    const auto protect = [&] {
        packet p = plain;
        session->protect_rtp(p);
        benchmark::DoNotOptimize(p);
    };
    bare_cipher cipher(EVP_aes_128_ctr());
    std::array<uint8_t, 12 + 160 + 4> bytes{};
    const auto bare = [&] {
        cipher.encrypt(bytes.data() + 12, 160);
        cipher.authenticate(bytes.data(), bytes.size());
        benchmark::DoNotOptimize(bytes);
    };
    compare_costs(state, 1.3, protect, bare);
}
RATIO_BENCHMARK(srtp_packet_against_bare_calls);
