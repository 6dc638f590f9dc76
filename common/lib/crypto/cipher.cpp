#include "common/lib/crypto/cipher.h"

#include "common/lib/crypto/digest.h"
#include "common/lib/crypto/md5.h"
#include "common/os/debug.h"

#include <algorithm>

namespace tarv_os {

std::vector<uint8_t> rc4(byte_view message, byte_view key) {
    static constexpr uint8_t no_key[] = {0}; // libcrypto would read past the end of an empty key
    if (key.empty())
        key = no_key;
    RC4_KEY state;
    RC4_set_key(&state, static_cast<int>(key.size()), key.data());
    std::vector<uint8_t> out(message.size());
    RC4(&state, message.size(), message.data(), out.data());
    return out;
}

// ---- AES

namespace {

constexpr size_t aes_size = std::tuple_size_v<aes_block>;

enum class aes_mode { ecb, cbc };

// Returns a cipher of libcrypto. Each is looked up only once, because that takes longer than
// setting a key.
const EVP_CIPHER* aes_cipher(size_t key_length, aes_mode mode) {
    static const auto fetch = [](const char* name) { return EVP_CIPHER_fetch(nullptr, name, ""); };
    static const EVP_CIPHER* const ciphers[][2] = {{fetch("AES-128-ECB"), fetch("AES-128-CBC")},
                                                   {fetch("AES-192-ECB"), fetch("AES-192-CBC")},
                                                   {fetch("AES-256-ECB"), fetch("AES-256-CBC")}};
    if (key_length != 16 && key_length != 24 && key_length != 32)
        assertion_failed("AES key length");
    return ciphers[key_length / 8 - 2][mode == aes_mode::cbc];
}

evp_cipher prepared(byte_view key, aes_mode mode, direction way) {
    evp_cipher made(EVP_CIPHER_CTX_new());
    if (!made || !EVP_CipherInit_ex2(made.get(), aes_cipher(key.size(), mode), key.data(), nullptr,
                                     way == direction::encrypt, nullptr))
        assertion_failed("AES");
    return made;
}

void crypt_blocks(const evp_cipher& cipher, std::span<uint8_t> blocks) {
    if (!blocks.empty() && EVP_Cipher(cipher.get(), blocks.data(), blocks.data(),
                                      static_cast<unsigned>(blocks.size())) <= 0)
        assertion_failed("AES");
}

} // namespace

void evp_cipher_deleter::operator()(EVP_CIPHER_CTX* context) const {
    EVP_CIPHER_CTX_free(context);
}

// Setting a new counter in libcrypto's counter mode takes longer than encrypting an audio packet.
// So the counter blocks are made here, and encrypted many at a time.
aes_ctr_key::aes_ctr_key(byte_view key)
    : cipher_(prepared(key, aes_mode::ecb, direction::encrypt)) {}

void aes_ctr_key::crypt(std::span<uint8_t> message, aes_block counter) const {
    constexpr size_t fixed = aes_size - 4;
    uint32_t count = 0;
    byte_reader(std::span(counter).subspan(fixed)).u32(count);
    std::array<uint8_t, 32 * aes_size> stream;
    while (!message.empty()) {
        const size_t length = std::min(message.size(), stream.size());
        const size_t whole = rounded_up(length, aes_size);
        for (size_t at = 0; at < whole; at += aes_size) {
            std::copy(counter.begin(), counter.end(), &stream[at]);
            for (size_t i = 0; i < 4; ++i)
                stream[at + fixed + i] = static_cast<uint8_t>(count >> (24 - 8 * i));
            ++count;
        }
        crypt_blocks(cipher_, std::span(stream).first(whole));
        size_t at = 0;
        for (uint8_t* const bytes = message.data(); at + aes_size <= length; at += aes_size)
            for (size_t i = 0; i < aes_size; ++i) // whole blocks, which the compiler can vectorise
                bytes[at + i] ^= stream[at + i];
        for (; at < length; ++at)
            message[at] ^= stream[at];
        message = message.subspan(length);
    }
}

aes_cbc_key::aes_cbc_key(byte_view key, direction way)
    : cipher_(prepared(key, aes_mode::cbc, way)) {}

void aes_cbc_key::crypt(std::span<uint8_t> whole_blocks, aes_block& iv) const {
    if (whole_blocks.empty())
        return;
    EVP_CipherInit_ex2(cipher_.get(), nullptr, nullptr, iv.data(), -1, nullptr);
    const std::span last = whole_blocks.last(aes_size);
    std::ranges::copy(last, iv.begin());
    crypt_blocks(cipher_, whole_blocks);
    if (EVP_CIPHER_CTX_is_encrypting(cipher_.get()))
        std::ranges::copy(last, iv.begin());
}

std::vector<uint8_t> aes_ctr_crypt(byte_view message, byte_view key, const aes_block& counter) {
    std::vector<uint8_t> out(message.begin(), message.end());
    aes_ctr_key(key).crypt(out, counter);
    return out;
}

std::vector<uint8_t> aes_cts_encrypt(byte_view message, byte_view key, const aes_block& iv) {
    const size_t length = std::max(message.size(), aes_size);
    std::vector<uint8_t> out(message.begin(), message.end());
    out.resize(rounded_up(length, aes_size));
    aes_block chained = iv;
    aes_cbc_key(key, direction::encrypt).crypt(out, chained);
    if (out.size() > aes_size)
        std::swap_ranges(out.end() - aes_size, out.end(), out.end() - 2 * aes_size);
    out.resize(length);
    return out;
}

std::vector<uint8_t> aes_cts_decrypt(byte_view message, byte_view key, const aes_block& iv) {
    const aes_cbc_key cipher(key, direction::decrypt);
    const size_t length = std::max(message.size(), aes_size);
    std::vector<uint8_t> out(message.begin(), message.end());
    out.resize(rounded_up(length, aes_size));
    if (out.size() > aes_size) {
        const size_t last = length - (out.size() - aes_size);
        // The end of the last ciphertext block was cut off. The block before it, once decrypted,
        // contains the missing bytes.
        aes_block opened, unchained{};
        std::copy_n(out.end() - 2 * aes_size, aes_size, opened.begin());
        cipher.crypt(opened, unchained);
        std::copy(opened.begin() + last, opened.end(), out.end() - aes_size + last);
        std::swap_ranges(out.end() - aes_size, out.end(), out.end() - 2 * aes_size);
    }
    aes_block chained = iv;
    cipher.crypt(out, chained);
    out.resize(length);
    return out;
}

// ---- DES

namespace {

constexpr size_t des_size = std::tuple_size_v<des_block>;

DES_key_schedule des_key(des_block key) { // libcrypto doesn't accept a const key
    DES_key_schedule made;
    DES_set_key_unchecked(reinterpret_cast<DES_cblock*>(key.data()), &made);
    return made;
}

} // namespace

des_block des_mac(byte_view message, const des_block& key, const des_block& iv) {
    DES_key_schedule schedule = des_key(key);
    std::vector<uint8_t> padded(message.begin(), message.end());
    padded.resize(rounded_up(padded.size(), des_size));
    des_block chained = iv; // holds the last block afterwards
    DES_ncbc_encrypt(padded.data(), padded.data(), static_cast<long>(padded.size()), &schedule,
                     reinterpret_cast<DES_cblock*>(chained.data()), DES_ENCRYPT);
    return chained;
}

std::vector<uint8_t> des_ecb_cts_crypt(byte_view message, const des_block& key, direction way) {
    std::vector<uint8_t> out(message.begin(), message.end());
    if (out.size() <= des_size)
        return out;
    DES_key_schedule schedule = des_key(key);
    const auto process = [&](uint8_t* block) {
        auto* bytes = reinterpret_cast<DES_cblock*>(block);
        DES_ecb_encrypt(bytes, bytes, &schedule,
                        way == direction::encrypt ? DES_ENCRYPT : DES_DECRYPT);
    };
    const size_t tail = out.size() % des_size;
    const size_t whole = out.size() - tail;
    for (size_t at = 0; at < whole; at += des_size)
        process(&out[at]);
    if (tail) {
        std::swap_ranges(out.begin() + whole, out.end(), out.begin() + whole - des_size);
        process(&out[whole - des_size]);
    }
    return out;
}

des_block des_key_from_password(std::string_view password) {
    const auto digest = digest_of<md5>(password);
    des_block key;
    std::transform(digest.begin(), digest.begin() + des_size, key.begin(),
                   [](uint8_t byte) { return static_cast<uint8_t>(byte << 1); });
    return key;
}

} // namespace tarv_os
