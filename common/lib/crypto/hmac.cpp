#include "common/lib/crypto/hmac.h"

namespace tarv_os {

bool same_secret(byte_view a, byte_view b) {
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

std::vector<uint8_t> pbkdf2_hmac_sha1(std::string_view password, std::string_view salt,
                                      uint32_t iterations, size_t length) {
    const hmac_key<sha1> key(password);
    std::vector<uint8_t> made;
    for (uint32_t block = 1; made.size() < length; ++block) {
        auto u = key.mac(salt, network_order(block));
        auto sum = u;
        for (uint32_t i = 1; i < iterations; ++i) {
            u = key.mac(u);
            for (size_t k = 0; k < sum.size(); ++k)
                sum[k] ^= u[k];
        }
        made.insert(made.end(), sum.begin(), sum.end());
    }
    made.resize(length);
    return made;
}

} // namespace tarv_os
