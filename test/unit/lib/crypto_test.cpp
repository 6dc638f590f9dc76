#include "common/lib/crypto/cipher.h"
#include "common/lib/crypto/cipher_suite.h"
#include "common/lib/crypto/digest.h"
#include "common/lib/crypto/hmac.h"
#include "common/lib/crypto/nfold.h"
#include "common/lib/crypto/replay_guard.h"
#include "test/unit/hex.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

template <size_t n>
std::array<uint8_t, n> counting() {
    std::array<uint8_t, n> made;
    for (size_t i = 0; i < n; ++i)
        made[i] = static_cast<uint8_t>(i);
    return made;
}

const std::string
    digits("12345678901234567890123456789012345678901234567890123456789012345678901234567890");

template <class Digest>
std::string digest_byte_by_byte(std::string_view message) {
    Digest digest;
    for (const char& byte : message)
        digest.update({&byte, 1});
    return hex(digest.finish());
}

} // namespace

TEST(crypto, digests_match_the_standards) {
    struct {
        std::string_view message;
        const char* md4;
        const char* md5;
    } const cases[] = {
        {"", "31d6cfe0d16ae931b73c59d7e0c089c0", "d41d8cd98f00b204e9800998ecf8427e"},
        {"abc", "a448017aaf21d8525fc10ae87aa6729d", "900150983cd24fb0d6963f7d28e17f72"},
        {digits, "e33b4ddc9c38f2199c3e7b164fcc0536", "57edf4a22be3c955ac49da2e2107b67a"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(hex(digest_of<md4>(c.message)), c.md4);
        EXPECT_EQ(hex(digest_of<md5>(c.message)), c.md5);
        EXPECT_EQ(digest_byte_by_byte<md4>(c.message), c.md4);
        EXPECT_EQ(digest_byte_by_byte<md5>(c.message), c.md5);
    }
    EXPECT_EQ(hex(digest_of<sha1>("abc")), "a9993e364706816aba3e25717850c26c9cd0d89d");
    EXPECT_EQ(hex(digest_of<sha224>("abc")),
              "23097d223405d8228642a477bda255b32aadbce4bda0b3f7e36c9da7");
    EXPECT_EQ(hex(digest_of<sha256>("abc")),
              "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(hex(digest_of<sha384>("abc")).substr(0, 32), "cb00753f45a35e8bb5a03d699ac65007");
    EXPECT_EQ(hex(digest_of<sha512>("abc")).substr(0, 32), "ddaf35a193617abacc417349ae204131");
}

TEST(crypto, a_proof_counts_only_from_the_host_that_showed_it_first) {
    using enum replay_guard::shown;
    constexpr ip_addr phone = ip_addr::v4(192, 0, 2, 1), intruder = ip_addr::v4(192, 0, 2, 66);
    replay_guard proofs;
    EXPECT_FALSE(proofs.is_of_another("0", intruder));
    EXPECT_EQ(proofs.record("0", phone), first);
    EXPECT_EQ(proofs.record("0", phone), again);
    EXPECT_EQ(proofs.record("0", intruder), elsewhere);
    EXPECT_TRUE(proofs.is_of_another("0", intruder));
    EXPECT_FALSE(proofs.is_of_another("0", phone));

    int count = 1;
    for (; !proofs.is_full(); ++count)
        proofs.record(std::to_string(count), phone);
    proofs.record("the next", phone);
    EXPECT_EQ(proofs.record("1", intruder), elsewhere);
    EXPECT_EQ(proofs.record("0", intruder), first); // the oldest proof is forgotten
    proofs.clear();
    EXPECT_EQ(proofs.record("the next", intruder), first);
}

TEST(crypto, digest_pads_messages_of_every_length_and_restarts) {
    // Computes one digest over the digests of messages of every length up to two blocks.
    md5 all, one;
    for (size_t length = 0; length <= 128; ++length) {
        one.update(std::string(length, 'x'));
        all.update(one.finish());
    }
    EXPECT_EQ(hex(all.finish()), "23af046ab1fc7e20f0089b56595feb9f");
}

TEST(crypto, digest_of_a_packet_covers_all_its_buffers) {
    packet message("a");
    message.join(packet("b"));
    message.put_tail("c");
    EXPECT_EQ(digest_of<md5>(message), digest_of<md5>("abc"));
    EXPECT_EQ(digest_of<sha1>(packet()), digest_of<sha1>(""));
}

TEST(crypto, hmac_accepts_keys_of_any_length_and_messages_in_parts) {
    const std::string long_key(80, '\xaa');
    const std::string_view message = "Test Using Larger Than Block-Size Key - Hash Key First";
    EXPECT_EQ(hex(hmac_md5(message, long_key)), "6b1ab7fe4bd7bf8f0b62e6ce61b9d0cd");
    EXPECT_EQ(hex(hmac_sha1(message, long_key)), "aa4ae5e15272d00e95705637ce8a3b55ed402112");
    const hmac_key<md5> jefe("Jefe");
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(hex(jefe.mac("what do ya want ", "for nothing?")),
                  "750c783e6ab0b503eaa86e310a5db738");
}

TEST(crypto, pbkdf2_cuts_its_blocks_to_the_length) {
    EXPECT_EQ(hex(pbkdf2_hmac_sha1("passwordPASSWORDpassword",
                                   "saltSALTsaltSALTsaltSALTsaltSALTsalt", 4096, 25)),
              "3d2eec4fe41c849b80c8d83662c0e44a8b291a964cf2f07038");
    EXPECT_EQ(hex(pbkdf2_hmac_sha1("password", "salt", 1, 20)),
              "0c60c80f961f0e71f3a9b524af6012062fe037a6");
}

TEST(crypto, rc4_accepts_the_empty_key) {
    EXPECT_EQ(hex(rc4("Plaintext", "Key")), "bbf316e8d940af0ad3");
    EXPECT_EQ(rc4("text", ""), rc4("text", std::string(1, '\0')));
}

TEST(crypto, aes_counts_blocks_in_the_last_four_bytes_of_the_counter) {
    const auto key = counting<16>();
    aes_block counter{};
    std::fill(counter.begin() + 8, counter.end(), 0xff);
    const auto stream = aes_ctr_crypt(std::string(40, '\0'), key, counter);
    aes_block wrapped = counter;
    std::fill(wrapped.begin() + 12, wrapped.end(), 0);
    const auto behind = aes_ctr_crypt(std::string(24, '\0'), key, wrapped);
    EXPECT_EQ(hex({&stream[16], 24}), hex(behind));
    EXPECT_EQ(aes_ctr_crypt(stream, key, counter), std::vector<uint8_t>(40));
}

TEST(crypto, aes_uses_ciphertext_stealing_for_the_last_block) {
    const std::string_view key = "chicken teriyaki",
                           text = "I would like the General Gau's Chicken";
    const std::map<size_t, const char*> cases{
        {5, "d1ea78b7d084c528efc7b8cb9a8b8bd1"},
        {17, "c6353568f2bf8cb4d8a580362da7ff7f97"},
        {32, "39312523a78662d5be7fcbcc98ebf5a897687268d6ecccc0c07b25e25ecfe584"},
    };
    for (const auto& [length, encrypted] : cases) {
        const auto made = aes_cts_encrypt(text.substr(0, length), key, {});
        EXPECT_EQ(hex(made), encrypted);
        std::string padded(text.substr(0, length));
        padded.resize(made.size());
        EXPECT_EQ(hex(aes_cts_decrypt(made, key, {})), hex(padded));
    }
}

TEST(crypto, des_uses_ciphertext_stealing_and_leaves_short_messages) {
    const des_block key = des_key_from_password("secret");
    EXPECT_EQ(hex(key), "bc7c4428d8a0c0e0");
    const std::map<size_t, const char*> cases{
        {8, "0001020304050607"},
        {13, "1fbb7a1360d64a9eec4dcdff50"},
        {16, "ec4dcdff50ca3316112f6a625f6aa42c"},
    };
    const auto message = counting<16>();
    for (const auto& [length, encrypted] : cases) {
        const auto made = des_ecb_cts_crypt({message.data(), length}, key, direction::encrypt);
        EXPECT_EQ(hex(made), encrypted);
        EXPECT_EQ(hex(des_ecb_cts_crypt(made, key, direction::decrypt)),
                  hex({message.data(), length}));
    }
}

TEST(crypto, des_mac_is_the_last_block_of_the_padded_message) {
    const des_block key{0x01, 0x23, 0x45, 0x67, 0x89, 0xab, 0xcd, 0xef};
    EXPECT_EQ(hex(des_mac("7654321 Now is the time for ", key,
                          {0xfe, 0xdc, 0xba, 0x98, 0x76, 0x54, 0x32, 0x10})),
              "1d269397f7fe62b4");
}

TEST(crypto, nfold_stretches_and_shrinks) {
    EXPECT_EQ(hex(nfold("012345", 8)), "be072631276b1955");
    EXPECT_EQ(hex(nfold("password", 21)), "59e4a8ca7c0385c3c37b3f6d2000247cb6e6bd5b3e");
    EXPECT_EQ(hex(nfold("kerberos", 16)), "6b65726265726f737b9b5b2b93132b93");
    EXPECT_EQ(hex(nfold("Rough Consensus, and Running Code", 8)), "bb6ed30870b7f0e0");
}

TEST(crypto, suites_know_their_lengths) {
    EXPECT_EQ(cipher_key_length(0x22, key_part::key_and_salt), 30u);
    EXPECT_EQ(cipher_key_length(0x41, key_part::salt), 14u);
    EXPECT_EQ(cipher_key_length(0x0a, key_part::key_and_salt), 24u);
    EXPECT_EQ(cipher_tag_length(0x31), 4u);
    EXPECT_EQ(cipher_block_length(0x0b), 0u);
}
