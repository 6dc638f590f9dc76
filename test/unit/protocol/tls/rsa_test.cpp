#include "common/os/module.h"
#include "common/protocol/tls/rsa_event.h"
#include "test/unit/kernel_answers.h"
#include "test/unit/protocol/tls/rsa_key.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

// Returns 36 bytes, the length of the digests that TLS signs.
packet message() {
    std::string all;
    for (char c = 0; c < 36; ++c)
        all += c;
    return packet(all);
}

packet from_hex(const char* digits) {
    return packet(bytes(digits));
}

// RSA blocks made with the test key around this message. The last one has only 7 bytes of padding.
constexpr char signed_type_1[] =
    "9491bff162fde5075020bf7c6bd772a789a0a1a8456fba52c8f87f18484b304798448d4357a499d76c299ec02e456b"
    "bea86b44ae4474b4cb7a7ab80e3f31f128791c66abe3f00014ee78876ec05c5b368675fe5d4ea028590c8ef6b81c85"
    "289357a207b7e186366210f2978610ec5c76235b86d14b486df6362cae00766ae4d7";
constexpr char signed_type_2[] =
    "57e49e2d87d4e27c48bbdb87f1e16a5e8871584f850b90e11b2e4d3da6403491bd2c95a37a4b280b9b5b3d62c9253f"
    "49dee79ae8fbabb4b171a06d32e38e4fc7c647ad0cc7dda2220851a658884d4c54cf7b04455f992746e6fa5196a7ae"
    "032b03caf060d93e3f7e837befcc529583a8852c7b39d33dac640fd26dd9a2ec541d";
constexpr char encrypted_type_1[] =
    "b375b4c5f52fed093f3da69959563c700daae451b2e3fe3454bb52ba3f810e948ef34983da04317a664518c3657299"
    "eb4ad7cc1f609b22266a03db7aef51854084753a49b715b14f6d5c52854fad8273b87701f6b6110d2c524b400eb167"
    "f60a2b9bbf7ae8834fcc44e2672da99c5830774361ccffdd489a9a5990e6439977ef";
constexpr char encrypted_type_2[] =
    "1356ecec2ef16430f91f0aab01e2ce0a4bef73fbcc84654755bf0471d09b7ede4202ee9124b26c52ef710a4b434d8c"
    "642a2e11860562d5e11ed6e1fbff486aa68529498dd761b67ace4a28e36a203eb8d67be1c8b47ef6463efd4e0057b7"
    "a91e3e5a534aea4fe393af9e14ce38993ffd3eef772f4c1444f7b122f669639cd338";
constexpr char encrypted_short_padding[] =
    "81e1e989dc57734cd8409926e8cfc7fdfec3d097faef095dcd954a3559940cb94b5cbec4cbadedce32a8652ec0d94f"
    "db9a238386ab4b0f24986e99f0c55e9964428d8c10c0cda960c503729f55e417843e35a6cc28afe60f8eed3f334ba7"
    "0bd7fcb18946e3f3183542126b5fea69d71d7793e13eb1e9a2ce5f0dc20a490c7e7f";

} // namespace

TEST(rsa, keys_are_read_from_der) {
    const rsa_private_key key = test_rsa_key();
    ASSERT_TRUE(key);
    EXPECT_EQ(key.der().str(), rsa_key_der);
    const rsa_public_key half = key.public_key();
    EXPECT_EQ(half.modulus_length(), 128); // without the leading zero byte
    EXPECT_EQ(hex(half.der()).substr(0, 24), "30818902818100d56e5b37ad");
    EXPECT_EQ(hex(half.der()).substr(268), "850203010001");

    for (size_t cut = 0; cut < rsa_key_der.size(); ++cut)
        EXPECT_FALSE(rsa_private_key::decode(rsa_key_der.substr(0, cut))) << cut;
    std::string of_three_primes = rsa_key_der;
    of_three_primes[6] = 1; // version 1: a key with more than two primes
    EXPECT_FALSE(rsa_private_key::decode(of_three_primes));
    std::string longest = bytes("30821ffc 02821ff5") + std::string(0x1ff5, 'n') + bytes("020103");
    ASSERT_EQ(longest.size(), 8192u);
    EXPECT_TRUE(rsa_public_key::decode(longest));
    EXPECT_FALSE(rsa_public_key::decode(longest + 'n'));
}

TEST(rsa, signatures_match_the_standard) {
    const rsa_private_key key = test_rsa_key();
    const packet signature = rsa_sign(message(), key);
    EXPECT_EQ(hex(signature), signed_type_1);
    packet in_two_blocks = rsa_sign(message().copy_head(18), key);
    in_two_blocks.join(rsa_sign(packet(message().str().substr(18)), key));
    struct {
        packet message;
        packet signature;
        bool good;
    } const cases[] = {
        {message(), signature, true},
        {packet("other"), signature, false},
        {message(), signature.copy_head(127), false},
        {message(), in_two_blocks, false},
        {message(), from_hex(signed_type_2), false},
        {message(), {}, false},
        {{}, {}, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(rsa_verify(c.message, c.signature, key.public_key()), c.good);
    EXPECT_FALSE(rsa_verify(message(), signature, {}));
    EXPECT_FALSE(rsa_sign({}, key));
    EXPECT_FALSE(rsa_sign(message(), {}));
}

TEST(rsa, long_messages_take_several_blocks) {
    kernel_answers kernel;
    const rsa_private_key key = test_rsa_key();
    for (const auto& [length, encrypted] : std::map<int, int>{{48, 128}, {117, 128}, {200, 256}}) {
        const packet plain(std::string(length, 'x'));
        const packet ciphertext = rsa_encrypt_packet(plain, key.public_key());
        EXPECT_EQ(ciphertext.length(), encrypted);
        EXPECT_EQ(rsa_decrypt_packet(ciphertext, key).str(), plain.str());
        EXPECT_TRUE(rsa_verify(plain, rsa_sign(plain, key), key.public_key()));
    }
}

// Drawing random numbers for malformed blocks would take time, and so tell an attacker which blocks
// are malformed.
TEST(rsa, malformed_blocks_are_returned_whole_without_using_random_numbers) {
    kernel_answers kernel;
    const rsa_private_key key = test_rsa_key();
    const uint32_t before = kernel.random;
    EXPECT_EQ(rsa_decrypt_packet(from_hex(encrypted_type_2), key).str(), message().str());
    for (const char* malformed : {encrypted_type_1, encrypted_short_padding})
        EXPECT_EQ(rsa_decrypt_packet(from_hex(malformed), key).length(), 128);
    EXPECT_FALSE(rsa_decrypt_packet(packet("short"), key));
    EXPECT_EQ(kernel.random, before);
}

// These keys have an even modulus, a modulus that is too short, or an exponent that would take too
// long.
TEST(rsa, hostile_keys_do_no_harm) {
    const std::string long_exponent =
        bytes("3035 0210") + std::string(16, 0x7f) + bytes("0221") + std::string(33, 1);
    for (const std::string& der : {bytes("3015 020e 40000000000000000000000000 00 0203010001"),
                                   bytes("300e 0207 7fffffffffffff 0203010001"),
                                   bytes("3006 020100 020103"), long_exponent}) {
        const rsa_public_key key = rsa_public_key::decode(der);
        ASSERT_TRUE(key) << hex(der);
        kernel_answers kernel;
        EXPECT_FALSE(rsa_encrypt_packet(packet("x"), key));
        EXPECT_FALSE(rsa_verify(packet("x"), packet(std::string(key.modulus_length(), 1)), key));
    }
}

// ---- The service

namespace {

struct requester : serial {
    event answer;
    requester() : serial("REQUESTER") {}
    void serial_event(serial*, event& e) override { answer = std::move(e); }

    template <class Result>
    Result ask_for(serial& service, event request) {
        send(service, std::move(request));
        serial_queue_run();
        return answer ? std::move(*answer.as<Result>()) : Result{};
    }
};

} // namespace

TEST(rsa, the_service_answers_with_the_context) {
    modman::start_cmdline("rsa_crypt RSA0 /trace");
    serial& service = *modman::find_serial("RSA0");
    EXPECT_TRUE(service.trace);
    const rsa_private_key key = test_rsa_key();
    kernel_answers kernel;
    requester user;

    const auto signature =
        user.ask_for<rsa_event_sign_result>(service, rsa_event_sign{message(), key, 7});
    EXPECT_EQ(signature.context, 7u);
    EXPECT_EQ(hex(signature.signature), signed_type_1);
    const auto verified = user.ask_for<rsa_event_verify_result>(
        service, rsa_event_verify{packet("x"), signature.signature, key.public_key(), 8});
    EXPECT_FALSE(verified.result);
    EXPECT_EQ(verified.context, 8u);
    const auto secret = user.ask_for<rsa_event_encrypt_result>(
        service, rsa_event_encrypt{packet("secret"), key.public_key(), 9});
    const auto opened = user.ask_for<rsa_event_decrypt_result>(
        service, rsa_event_decrypt{secret.ciphertext, key, 10});
    EXPECT_EQ(opened.message.str(), "secret");
    EXPECT_EQ(kernel.debug.find("secret"), std::string::npos); // never traced
    EXPECT_NE(kernel.debug.find("RSA -> REQUESTER RSA_VERIFY_RESULT result=false context=8"),
              std::string::npos);

    user.answer = {};
    user.send(service, rsa_event_encrypt_result{});
    serial_queue_run();
    EXPECT_FALSE(user.answer);
    delete modman::find("RSA0");
}
