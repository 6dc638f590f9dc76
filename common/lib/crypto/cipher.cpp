#include "common/lib/crypto/cipher.h"

#include "common/lib/crypto/digest.h"
#include "common/lib/crypto/md5.h"
#include "common/os/debug.h"

#include <algorithm>

namespace tarv_os {

std::vector<uint8_t> rc4(byte_view message, byte_view key) {
    static constexpr uint8_t no_key[] = {0}; // libcrypto reads past a key without bytes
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

using set_key_function = int (*)(const unsigned char*, int, AES_KEY*);

AES_KEY aes_key(byte_view key, set_key_function set_key) {
    AES_KEY made;
    if (set_key(key.data(), static_cast<int>(8 * key.size()), &made) != 0)
        assertion_failed("AES key length");
    return made;
}

constexpr size_t aes_size = std::tuple_size_v<aes_block>;

} // namespace

aes_ctr_key::aes_ctr_key(byte_view key) : schedule_(aes_key(key, AES_set_encrypt_key)) {}

void aes_ctr_key::crypt(std::span<uint8_t> message, aes_block counter) const {
    aes_block stream;
    const auto next_block = [&] {
        AES_encrypt(counter.data(), stream.data(), &schedule_);
        for (size_t digit = aes_size; digit-- > aes_size - 4 && ++counter[digit] == 0;)
            ;
    };
    for (; message.size() >= aes_size; message = message.subspan(aes_size)) {
        next_block();
        for (size_t i = 0; i < aes_size; ++i) // a whole block in few steps
            message[i] ^= stream[i];
    }
    if (message.empty())
        return;
    next_block();
    for (size_t i = 0; i < message.size(); ++i)
        message[i] ^= stream[i];
}

std::vector<uint8_t> aes_ctr_crypt(byte_view message, byte_view key, const aes_block& counter) {
    std::vector<uint8_t> out(message.begin(), message.end());
    aes_ctr_key(key).crypt(out, counter);
    return out;
}

std::vector<uint8_t> aes_cts_encrypt(byte_view message, byte_view key, const aes_block& iv) {
    const AES_KEY schedule = aes_key(key, AES_set_encrypt_key);
    const size_t length = std::max(message.size(), aes_size);
    std::vector<uint8_t> out(message.begin(), message.end());
    out.resize(rounded_up(length, aes_size));
    aes_block chained = iv;
    AES_cbc_encrypt(out.data(), out.data(), out.size(), &schedule, chained.data(), AES_ENCRYPT);
    if (out.size() > aes_size)
        std::swap_ranges(out.end() - aes_size, out.end(), out.end() - 2 * aes_size);
    out.resize(length);
    return out;
}

std::vector<uint8_t> aes_cts_decrypt(byte_view message, byte_view key, const aes_block& iv) {
    const AES_KEY schedule = aes_key(key, AES_set_decrypt_key);
    const size_t length = std::max(message.size(), aes_size);
    std::vector<uint8_t> out(message.begin(), message.end());
    out.resize(rounded_up(length, aes_size));
    if (out.size() > aes_size) {
        const size_t last = length - (out.size() - aes_size);
        // The block before the last was made with the end of its predecessor, which was cut off.
        aes_block opened;
        AES_decrypt(&out[out.size() - 2 * aes_size], opened.data(), &schedule);
        std::copy(opened.begin() + last, opened.end(), out.end() - aes_size + last);
        std::swap_ranges(out.end() - aes_size, out.end(), out.end() - 2 * aes_size);
    }
    aes_block chained = iv;
    AES_cbc_encrypt(out.data(), out.data(), out.size(), &schedule, chained.data(), AES_DECRYPT);
    out.resize(length);
    return out;
}

// ---- DES

namespace {

constexpr size_t des_size = std::tuple_size_v<des_block>;

DES_key_schedule des_key(des_block key) { // libcrypto takes no constant one
    DES_key_schedule made;
    DES_set_key_unchecked(reinterpret_cast<DES_cblock*>(key.data()), &made);
    return made;
}

} // namespace

des_block des_mac(byte_view message, const des_block& key, const des_block& iv) {
    DES_key_schedule schedule = des_key(key);
    std::vector<uint8_t> padded(message.begin(), message.end());
    padded.resize(rounded_up(padded.size(), des_size));
    des_block chained = iv; // holds the last block in the end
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
