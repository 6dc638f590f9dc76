// The encryption type aes256-cts-hmac-sha1-96 (RFC 3962).

#include "common/lib/crypto/cipher.h"
#include "common/lib/crypto/hmac.h"
#include "common/lib/crypto/nfold.h"
#include "common/lib/crypto/random.h"
#include "common/protocol/kerberos/kerberos.h"

#include <deque>

namespace tarv_os {

namespace {

// A key for one purpose (RFC 3961, section 5.1).
std::vector<uint8_t> derived_key(byte_view key, byte_view purpose) {
    std::vector<uint8_t> made = aes_cts_encrypt(nfold(purpose, sizeof(aes_block)), key, {});
    const std::vector<uint8_t> second = aes_cts_encrypt(made, key, {});
    made.insert(made.end(), second.begin(), second.end());
    return made;
}

// The last byte of a key's purpose, which follows the key usage number.
constexpr uint8_t for_encryption = 0xaa;
constexpr uint8_t for_integrity = 0x55;

std::vector<uint8_t> usage_key(byte_view key, uint32_t usage, uint8_t what_for) {
    std::vector<uint8_t> purpose;
    byte_writer(purpose).u32(usage).u8(what_for);
    return derived_key(key, purpose);
}

class aes256_cts_hmac_sha1_96 final : public kerberos_cipher {
public:
    std::vector<uint8_t> string_to_key(std::string_view password, std::string_view salt,
                                       byte_view parameters) override {
        uint32_t iterations = 4096;
        byte_reader(parameters).u32(iterations);
        if (iterations > max_iterations)
            return {};
        for (const known_key& known : known_)
            if (known.iterations == iterations && known.password == password && known.salt == salt)
                return known.key;
        std::vector<uint8_t> key =
            derived_key(pbkdf2_hmac_sha1(password, salt, iterations, key_size), "kerberos");
        if (known_.size() == max_known)
            known_.pop_front();
        known_.push_back({iterations, std::string(password), std::string(salt), key});
        return key;
    }

    std::vector<uint8_t> key_from_bytes(byte_view bytes) override {
        return {bytes.begin(), bytes.end()};
    }

    std::vector<uint8_t> encrypt(byte_view message, byte_view key, kerberos_state& state,
                                 uint32_t usage) override {
        if (key.size() != key_size)
            return {};
        std::vector<uint8_t> plain(confounder_size);
        random_bytes(plain);
        plain.insert(plain.end(), message.begin(), message.end());
        std::vector<uint8_t> out =
            aes_cts_encrypt(plain, usage_key(key, usage, for_encryption), state);
        const auto checksum = hmac_sha1(plain, usage_key(key, usage, for_integrity));
        out.insert(out.end(), checksum.begin(), checksum.begin() + checksum_size);
        return out;
    }

    std::vector<uint8_t> decrypt(byte_view ciphertext, byte_view key, kerberos_state& state,
                                 uint32_t usage) override {
        if (ciphertext.size() <= confounder_size + checksum_size || key.size() != key_size)
            return {};
        const size_t length = ciphertext.size() - checksum_size;
        std::vector<uint8_t> plain =
            aes_cts_decrypt(ciphertext.first(length), usage_key(key, usage, for_encryption), state);
        const auto checksum = hmac_sha1(plain, usage_key(key, usage, for_integrity));
        if (!same_secret({checksum.data(), checksum_size}, ciphertext.subspan(length)))
            return {};
        plain.erase(plain.begin(), plain.begin() + confounder_size);
        return plain;
    }

private:
    // Limits the iterations of the key derivation, because the peer chooses their number (RFC 3962,
    // section 4).
    static constexpr uint32_t max_iterations = 1 << 20;
    static constexpr size_t key_size = 32;
    static constexpr size_t confounder_size = 16;
    static constexpr size_t checksum_size = 12;

    struct known_key {
        uint32_t iterations;
        std::string password;
        std::string salt;
        std::vector<uint8_t> key;
    };
    static constexpr size_t max_known = 8;

    // Deriving a key takes thousands of digests, so the latest keys are kept, the newest at the
    // end.
    std::deque<known_key> known_;
};

} // namespace

kerberos_cipher& kerberos_aes256_cts_hmac_sha1_96() {
    static aes256_cts_hmac_sha1_96 cipher;
    return cipher;
}

} // namespace tarv_os
