// The script of "test_kerberos_encryption" compares the encryption types with published test
// vectors.
#include "common/protocol/kerberos/kerberos.h"
#include "common/protocol/kerberos/kerberos_event.h"
#include "test/unit/hex.h"
#include "test/unit/kernel_answers.h"

using namespace tarv_os;

static kerberos_cipher* const ciphers[] = {&kerberos_aes256_cts_hmac_sha1_96(),
                                           &kerberos_rc4_hmac_md5(), &kerberos_des_cbc_md5()};

TEST(kerberos, truncated_or_changed_ciphertext_gives_nothing) {
    const kernel_answers answers;
    for (kerberos_cipher* cipher : ciphers) {
        const auto key = cipher->string_to_key("password", "salt", {});
        const auto decrypted = [&](const std::vector<uint8_t>& ciphertext) {
            kerberos_state state{};
            return cipher->decrypt(ciphertext, key, state, 1);
        };
        kerberos_state state{};
        const std::vector<uint8_t> sent = cipher->encrypt("8 bytes.", key, state, 1);
        EXPECT_EQ(hex(decrypted(sent)), hex("8 bytes."));
        for (size_t i = 0; i < sent.size(); ++i) {
            EXPECT_TRUE(decrypted({sent.begin(), sent.begin() + i}).empty()) << i;
            std::vector<uint8_t> changed = sent;
            changed[i] ^= 1;
            EXPECT_TRUE(decrypted(changed).empty()) << i;
        }
    }
}

TEST(kerberos, des_encrypts_up_to_8192_bytes) {
    const kernel_answers answers;
    kerberos_state state{};
    const std::string key = "8 bytes.";
    EXPECT_EQ(kerberos_des_cbc_md5().encrypt("", key, state, 0).size(), 24u);
    EXPECT_EQ(kerberos_des_cbc_md5().encrypt(std::string(8168, 'x'), key, state, 0).size(), 8192u);
    EXPECT_TRUE(kerberos_des_cbc_md5().encrypt(std::string(8169, 'x'), key, state, 0).empty());
}

TEST(kerberos, keys_are_derived_from_bytes) {
    EXPECT_EQ(hex(kerberos_des_cbc_md5().key_from_bytes(bytes("fedcba98765432"))),
              "fe6e2f5286b35164");
    EXPECT_TRUE(kerberos_des_cbc_md5().key_from_bytes("6 byte").empty());
    EXPECT_EQ(hex(kerberos_rc4_hmac_md5().key_from_bytes("abc")),
              "a448017aaf21d8525fc10ae87aa6729d");
    EXPECT_EQ(hex(kerberos_aes256_cts_hmac_sha1_96().key_from_bytes("abc")), "616263");
}

TEST(kerberos, names_are_limited_to_allowed_characters) {
    EXPECT_TRUE(kerberos_name_valid("Realm-1.example"));
    EXPECT_TRUE(kerberos_name_valid("host/a_b@REALM", "@/_"));
    for (const char* name : {"a_b", "a b", "a@b", "\xc3\xa4"})
        EXPECT_FALSE(kerberos_name_valid(name, "/")) << name;
    EXPECT_TRUE(kerberos_name_ascii("a b\x7f"));
    EXPECT_FALSE(kerberos_name_ascii("\xc3\xa4"));
}

TEST(kerberos, a_peer_cannot_request_excessive_rounds) {
    const std::string one_too_many = bytes("00100001");
    EXPECT_TRUE(ciphers[0]->string_to_key("password", "salt", one_too_many).empty());
}
