// The encryption type des-cbc-md5 (RFC 3961, section 6.2).

#include "common/lib/crypto/cipher.h"
#include "common/lib/crypto/hmac.h"
#include "common/lib/crypto/random.h"
#include "common/protocol/kerberos/kerberos.h"

#include <algorithm>

namespace tarv_os {

namespace {

constexpr size_t block_size = sizeof(des_block);

// On return, `state` holds the last block of ciphertext.
std::vector<uint8_t> des_cbc(byte_view message, byte_view key, kerberos_state& state,
                             direction way) {
    des_block own_key; // libcrypto needs a non-constant key
    std::copy_n(key.begin(), block_size, own_key.begin());
    DES_key_schedule schedule;
    DES_set_key_unchecked(reinterpret_cast<DES_cblock*>(own_key.data()), &schedule);
    std::vector<uint8_t> out(message.size());
    DES_ncbc_encrypt(message.data(), out.data(), static_cast<long>(message.size()), &schedule,
                     reinterpret_cast<DES_cblock*>(state.data()),
                     way == direction::encrypt ? DES_ENCRYPT : DES_DECRYPT);
    return out;
}

// Makes a key from its 56 bits by adding the parity bits.
des_block with_parity(uint64_t bits) {
    des_block key;
    for (size_t i = block_size; i-- > 0; bits >>= 7)
        key[i] = static_cast<uint8_t>(bits << 1);
    DES_set_odd_parity(reinterpret_cast<DES_cblock*>(key.data()));
    return key;
}

uint64_t reversed(uint64_t bits) {
    uint64_t turned = 0;
    for (int i = 0; i < 56; ++i)
        turned |= (bits >> i & 1) << (55 - i);
    return turned;
}

// Combines seven bits of each character by XOR, with every second block reversed.
uint64_t fan_fold(std::string_view text) {
    uint64_t folded = 0;
    for (size_t at = 0; at < text.size(); at += block_size) {
        uint64_t bits = 0;
        for (const char c : text.substr(at, block_size))
            bits = bits << 7 | (c & 0x7f);
        folded ^= at / block_size % 2 ? reversed(bits) : bits;
    }
    return folded;
}

class des_cbc_md5 final : public kerberos_cipher {
public:
    // The parity bits of the result aren't corrected: DES ignores them.
    std::vector<uint8_t> string_to_key(std::string_view password, std::string_view salt,
                                       byte_view) override {
        std::string text(password);
        text += salt;
        text.resize(rounded_up(text.size(), block_size));
        des_block key = with_parity(fan_fold(text));
        if (DES_is_weak_key(reinterpret_cast<DES_cblock*>(key.data())))
            key.back() ^= 0xf0;
        const des_block made = des_mac(text, key, key);
        return {made.begin(), made.end()};
    }

    std::vector<uint8_t> key_from_bytes(byte_view bytes) override {
        if (bytes.size() < 7)
            return {};
        uint64_t bits = 0;
        for (const uint8_t byte : bytes.first(7))
            bits = bits << 8 | byte;
        const des_block key = with_parity(bits);
        return {key.begin(), key.end()};
    }

    std::vector<uint8_t> encrypt(byte_view message, byte_view key, kerberos_state& state,
                                 uint32_t) override {
        std::vector<uint8_t> plain(header_size + rounded_up(message.size(), block_size));
        if (plain.size() > max_size || key.size() != block_size)
            return {};
        const std::span all(plain);
        random_bytes(all.first(confounder_size));
        std::ranges::copy(message, plain.begin() + header_size);
        random_bytes(all.subspan(header_size + message.size()));
        std::ranges::copy(digest_of<md5>(plain), plain.begin() + confounder_size);
        return des_cbc(plain, key, state, direction::encrypt);
    }

    std::vector<uint8_t> decrypt(byte_view ciphertext, byte_view key, kerberos_state& state,
                                 uint32_t) override {
        if (ciphertext.size() <= header_size || ciphertext.size() % block_size != 0 ||
            key.size() != block_size)
            return {};
        std::vector<uint8_t> plain = des_cbc(ciphertext, key, state, direction::decrypt);
        const auto checksum = plain.begin() + confounder_size;
        const std::vector<uint8_t> sent(checksum, checksum + md5::size);
        std::fill_n(checksum, md5::size, uint8_t{0});
        if (!same_secret(digest_of<md5>(plain), sent))
            return {};
        plain.erase(plain.begin(), plain.begin() + header_size);
        return plain;
    }

private:
    static constexpr size_t confounder_size = 8;
    static constexpr size_t header_size = confounder_size + md5::size;
    static constexpr size_t max_size = 8192;
};

} // namespace

kerberos_cipher& kerberos_des_cbc_md5() {
    static des_cbc_md5 cipher;
    return cipher;
}

} // namespace tarv_os
