// Protecting a TLS record of 1,400 bytes and an SRTP packet of 160, each beside the bare calls of
// libcrypto for the same cipher and MAC.
#include "common/lib/crypto/openssl.h"
#include "common/os/module.h"
#include "common/protocol/tls/srtp_session.h"
#include "common/protocol/tls/tls_session.h"
#include "test/bench/ratio.h"

using namespace tarv_os;

namespace {

struct bare_cipher {
    AES_KEY key;
    SHA_CTX inner, outer; // with the padded keys taken in
    std::array<uint8_t, 16> iv{};
    std::array<uint8_t, 20> mac;

    bare_cipher() {
        const std::array<uint8_t, 64> pad{};
        AES_set_encrypt_key(pad.data(), 128, &key);
        for (SHA_CTX* state : {&inner, &outer}) {
            SHA1_Init(state);
            SHA1_Update(state, pad.data(), pad.size());
        }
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
    bare_cipher cipher;
    std::array<uint8_t, 1424> bytes{};
    const auto bare = [&] {
        cipher.authenticate(bytes.data(), 13 + 1400);
        AES_cbc_encrypt(bytes.data(), bytes.data(), bytes.size(), &cipher.key, cipher.iv.data(),
                        AES_ENCRYPT);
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
    bare_cipher cipher;
    std::array<uint8_t, 12 + 160 + 4> bytes{};
    const auto bare = [&] {
        std::array<uint8_t, 16> counter{}, stream;
        for (size_t at = 12; at < bytes.size() - 4; at += 16) {
            AES_encrypt(counter.data(), stream.data(), &cipher.key);
            for (size_t i = 0; i < 16; ++i)
                bytes[at + i] ^= stream[i];
            ++counter[15];
        }
        cipher.authenticate(bytes.data(), bytes.size());
        benchmark::DoNotOptimize(bytes);
    };
    compare_costs(state, 1.3, protect, bare);
}
RATIO_BENCHMARK(srtp_packet_against_bare_calls);
