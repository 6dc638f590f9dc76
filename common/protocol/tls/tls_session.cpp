#include "common/protocol/tls/tls_session.h"

#include "common/lib/crypto/cipher.h"
#include "common/lib/crypto/cipher_suite.h"
#include "common/lib/crypto/hmac.h"
#include "common/lib/crypto/random.h"
#include "common/os/debug.h"
#include "common/os/module.h"

#include <algorithm>

namespace tarv_os {

constinit tls_3des_engine* tls_3des_hardware = nullptr;

// ---- Records with a block cipher in CBC mode and HMAC-SHA1

namespace {

// Cuts a key to the length, or fills it up with zeros.
template <size_t n>
std::array<uint8_t, n> fitted(byte_view key) {
    std::array<uint8_t, n> made{};
    std::copy_n(key.begin(), std::min(key.size(), n), made.begin());
    return made;
}

class tls_session_cbc : public tls_session {
public:
    void protect_record(packet& record) override;
    bool unprotect_record(packet& record) override;

protected:
    using block = std::array<uint8_t, 16>; // DES uses its first half

    tls_session_cbc(uint16_t suite, uint16_t version, const tls_session_keys& keys)
        : dtls_(version == tls_version::dtls_1_0), header_length_(dtls_ ? 13 : 5),
          block_length_(cipher_block_length(suite)),
          iv_length_(version > tls_version::tls_1_0 ? block_length_ : 0), mac_key_(keys.mac_secret),
          iv_(fitted<16>(keys.iv)) {}

private:
    // Process whole blocks in place. `iv` becomes the last block of ciphertext.
    virtual void encrypt(std::span<uint8_t> blocks, block& iv) = 0;
    virtual void decrypt(std::span<uint8_t> blocks, block& iv) = 0;

    using mac = std::array<uint8_t, sha1::size>;
    mac mac_of(std::span<uint8_t> header, std::span<const uint8_t> plaintext);

    const bool dtls_;
    const size_t header_length_;
    const size_t block_length_;
    const size_t iv_length_; // the IV in each record; 0: the previous record provides the IV
    const hmac_key<sha1> mac_key_;
    block iv_;
    uint64_t sequence_ = 0; // only for TLS, whose records don't contain it
};

void put_length(std::span<uint8_t> header, size_t length) {
    std::ranges::copy(network_order(static_cast<uint16_t>(length)), header.last(2).begin());
}

// Writes the length of the plaintext to the header, since the MAC covers it.
tls_session_cbc::mac tls_session_cbc::mac_of(std::span<uint8_t> header,
                                             std::span<const uint8_t> plaintext) {
    std::array<uint8_t, 8> sequence;
    if (dtls_)
        std::copy_n(header.begin() + 3, sequence.size(), sequence.begin());
    else
        sequence = network_order(sequence_++);
    put_length(header, plaintext.size());
    return mac_key_.mac(sequence, header.first(3), header.last(2), plaintext);
}

void tls_session_cbc::protect_record(packet& record) {
    const size_t length = record.length() - header_length_;
    const size_t padding = block_length_ - (length + sha1::size) % block_length_;
    std::vector<uint8_t> out(header_length_ + iv_length_ + length + sha1::size + padding);
    const std::span header = std::span(out).first(header_length_);
    const std::span blocks = std::span(out).subspan(header_length_ + iv_length_);
    record.get_head(header.data(), static_cast<int>(header.size()));
    record.get_head(blocks.data(), static_cast<int>(length));

    const mac made = mac_of(header, blocks.first(length));
    const auto after = std::copy(made.begin(), made.end(), blocks.begin() + length);
    std::fill(after, blocks.end(), static_cast<uint8_t>(padding - 1));
    if (iv_length_) {
        random_bytes(std::span(iv_).first(iv_length_));
        std::copy_n(iv_.begin(), iv_length_, out.begin() + header_length_);
    }
    encrypt(blocks, iv_);
    put_length(header, out.size() - header_length_);
    record.put_tail(out);
}

bool refuse(const char* fault) {
    debug::printf("%s", fault);
    return false;
}

bool tls_session_cbc::unprotect_record(packet& record) {
    std::vector<uint8_t> in(record.length());
    record.get_head(in.data(), static_cast<int>(in.size()));
    const size_t in_front = header_length_ + iv_length_;
    if (in.size() <= in_front || (in.size() - in_front) % block_length_ ||
        in[header_length_ - 2] * 256u + in[header_length_ - 1] != in.size() - header_length_)
        return refuse("TLS DECODE ERROR! (invalid length field)");

    const std::span header = std::span(in).first(header_length_);
    const std::span blocks = std::span(in).subspan(in_front);
    if (iv_length_)
        std::copy_n(in.begin() + header_length_, iv_length_, iv_.begin());
    decrypt(blocks, iv_);
    if (blocks.size() <= sha1::size)
        return refuse("TLS DECODE ERROR! (invalid padding length field)");

    // A record with bad padding is handled like one with a bad MAC: an attacker who could tell them
    // apart would learn the plaintext byte by byte (RFC 4346, 6.2.3.2).
    const char* fault = nullptr;
    const size_t room = blocks.size() - sha1::size;
    size_t padding = blocks.back() + 1u;
    if (padding > room)
        fault = "TLS DECODE ERROR! (invalid padding length field)";
    else if (std::ranges::count(blocks.last(padding), blocks.back()) !=
             std::ssize(blocks.last(padding)))
        fault = "TLS DECODE ERROR! (invalid padding)";
    if (fault)
        padding = 0;
    const std::span plaintext = blocks.first(room - padding);
    const bool authentic =
        same_secret(mac_of(header, plaintext), blocks.subspan(plaintext.size(), sha1::size));
    if (fault)
        return refuse(fault);
    if (!authentic)
        return refuse("TLS MESSAGE AUTHENTICATION FAILED! (invalid HMAC)");
    record.put_tail(header);
    record.put_tail(plaintext);
    return true;
}

// ---- The ciphers

class tls_session_aes_software final : public tls_session_cbc {
public:
    MEM_CLASS(tls_session_aes_software, "tls_session_aes_software")

    tls_session_aes_software(uint16_t suite, uint16_t version, const tls_session_keys& keys)
        : tls_session_cbc(suite, version, keys),
          encrypting_(prepared(suite, keys, direction::encrypt)),
          decrypting_(prepared(suite, keys, direction::decrypt)) {}

private:
    static aes_cbc_key prepared(uint16_t suite, const tls_session_keys& keys, direction way) {
        const auto key = fitted<32>(keys.key);
        return {std::span(key).first(cipher_key_length(suite, key_part::key)), way};
    }
    void encrypt(std::span<uint8_t> blocks, block& iv) override { encrypting_.crypt(blocks, iv); }
    void decrypt(std::span<uint8_t> blocks, block& iv) override { decrypting_.crypt(blocks, iv); }

    const aes_cbc_key encrypting_;
    const aes_cbc_key decrypting_;
};

class tls_session_3des_software final : public tls_session_cbc {
public:
    MEM_CLASS(tls_session_3des_software, "tls_session_3des_software")

    tls_session_3des_software(uint16_t version, const tls_session_keys& keys)
        : tls_session_cbc(tls_suite::rsa_3des, version, keys) {
        auto key = fitted<24>(keys.key);
        for (size_t i = 0; i < keys_.size(); ++i)
            DES_set_key_unchecked(reinterpret_cast<DES_cblock*>(&key[8 * i]), &keys_[i]);
    }

private:
    void encrypt(std::span<uint8_t> blocks, block& iv) override { crypt(blocks, iv, DES_ENCRYPT); }
    void decrypt(std::span<uint8_t> blocks, block& iv) override { crypt(blocks, iv, DES_DECRYPT); }
    void crypt(std::span<uint8_t> blocks, block& iv, int way) {
        DES_ede3_cbc_encrypt(blocks.data(), blocks.data(), static_cast<long>(blocks.size()),
                             &keys_[0], &keys_[1], &keys_[2],
                             reinterpret_cast<DES_cblock*>(iv.data()), way);
    }

    std::array<DES_key_schedule, 3> keys_;
};

class tls_session_3des_hardware final : public tls_session_cbc {
public:
    MEM_CLASS(tls_session_3des_hardware, "tls_session_3des_hardware")

    tls_session_3des_hardware(uint16_t version, const tls_session_keys& keys)
        : tls_session_cbc(tls_suite::rsa_3des, version, keys), key_(fitted<24>(keys.key)) {}

private:
    void encrypt(std::span<uint8_t> blocks, block& iv) override {
        tls_3des_hardware(blocks, key_, iv.data(), direction::encrypt);
    }
    void decrypt(std::span<uint8_t> blocks, block& iv) override {
        tls_3des_hardware(blocks, key_, iv.data(), direction::decrypt);
    }

    const std::array<uint8_t, 24> key_;
};

} // namespace

// ---- Providers

constinit tls* tls::newest_ = nullptr;

tls::tls() : older_(std::exchange(newest_, this)) {}

tls::~tls() {
    tls** link = &newest_;
    while (*link != this)
        link = &(*link)->older_;
    *link = older_;
}

tls& tls::provider() {
    if (!newest_)
        assertion_failed("TLS provider");
    return *newest_;
}

namespace {

// The module "tls_provider", which uses special hardware only if the platform has it.
class tls_provider final : public module_entity, public serial, public tls {
public:
    MEM_CLASS(tls_provider, "tls_provider")

    explicit tls_provider(arguments args) : module_entity(args[0]), serial("TLS_SOFT", *this) {}

    serial* get_serial() override { return this; }
    void serial_event(serial* sender, event& e) override { answer(*sender, e); }

    std::unique_ptr<tls_session> create_session(uint16_t suite, uint16_t version,
                                                const tls_session_keys& keys) override {
        switch (suite) {
        case tls_suite::rsa_3des:
            if (tls_3des_hardware)
                return std::make_unique<tls_session_3des_hardware>(version, keys);
            return std::make_unique<tls_session_3des_software>(version, keys);
        case tls_suite::rsa_aes128:
        case tls_suite::rsa_aes256:
            return std::make_unique<tls_session_aes_software>(suite, version, keys);
        }
        return std::make_unique<tls_session_null>();
    }
};

module_of<tls_provider> tls_provider_kind("tls_provider");

} // namespace
} // namespace tarv_os
