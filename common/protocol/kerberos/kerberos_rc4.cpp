// The encryption type rc4-hmac (RFC 4757).

#include "common/lib/crypto/cipher.h"
#include "common/lib/crypto/hmac.h"
#include "common/lib/crypto/random.h"
#include "common/protocol/kerberos/kerberos.h"

namespace tarv_os {

namespace {

hmac_key<md5> key_for(byte_view key, uint32_t usage) {
    if (usage == 3) // RFC 4757, section 3, has another number for the AS-REP
        usage = 8;
    const uint8_t number[] = {usage <= 15 ? static_cast<uint8_t>(usage) : uint8_t{0}, 0, 0, 0};
    return hmac_key<md5>(hmac_md5(number, key));
}

std::vector<uint8_t> digest_key(byte_view bytes) {
    const auto digest = digest_of<md4>(bytes);
    return {digest.begin(), digest.end()};
}

class rc4_hmac_md5 final : public kerberos_cipher {
public:
    std::vector<uint8_t> string_to_key(std::string_view password, std::string_view,
                                       byte_view) override {
        std::string wide; // the password, with each byte as a 16-bit unit
        for (const char c : password)
            wide.append({c, '\0'});
        return digest_key(wide);
    }

    std::vector<uint8_t> key_from_bytes(byte_view bytes) override { return digest_key(bytes); }

    std::vector<uint8_t> encrypt(byte_view message, byte_view key, kerberos_state&,
                                 uint32_t usage) override {
        std::vector<uint8_t> plain(confounder_size);
        random_bytes(plain);
        plain.insert(plain.end(), message.begin(), message.end());
        const hmac_key<md5> usage_key = key_for(key, usage);
        const auto checksum = usage_key.mac(plain);
        std::vector<uint8_t> out = rc4(plain, usage_key.mac(checksum));
        out.insert(out.begin(), checksum.begin(), checksum.end());
        return out;
    }

    std::vector<uint8_t> decrypt(byte_view ciphertext, byte_view key, kerberos_state&,
                                 uint32_t usage) override {
        if (ciphertext.size() < checksum_size + confounder_size)
            return {};
        const byte_view checksum = ciphertext.first(checksum_size);
        const hmac_key<md5> usage_key = key_for(key, usage);
        std::vector<uint8_t> plain =
            rc4(ciphertext.subspan(checksum_size), usage_key.mac(checksum));
        if (!same_secret(usage_key.mac(plain), checksum))
            return {};
        plain.erase(plain.begin(), plain.begin() + confounder_size);
        return plain;
    }

private:
    static constexpr size_t checksum_size = 16;
    static constexpr size_t confounder_size = 8;
};

} // namespace

kerberos_cipher& kerberos_rc4_hmac_md5() {
    static rc4_hmac_md5 cipher;
    return cipher;
}

} // namespace tarv_os
