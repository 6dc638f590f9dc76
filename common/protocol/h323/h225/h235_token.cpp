#include "common/protocol/h323/h225/h235_token.h"

#include "common/lib/crypto/hmac.h"

namespace tarv_os {

void h235_sign(std::span<uint8_t> message, size_t hash_position, byte_view key) {
    const auto digest = hmac_sha1(message, key);
    std::copy_n(digest.begin(), sizeof(h235_hash), &message[hash_position]);
}

bool h235_tokens::prove(const packet& message, byte_view key) const {
    return count ? !proof(message, key).empty() : key.empty();
}

std::string h235_tokens::proof(const packet& message, byte_view key) const {
    std::string copy = message.str(); // the packet may share its bytes with others
    for (const int position : hash_positions) {
        std::string hash = copy.substr(position, sizeof(h235_hash));
        std::fill_n(&copy[position], hash.size(), '\0');
        if (same_secret(byte_view(hmac_sha1(copy, key)).first(sizeof(h235_hash)), hash))
            return hash;
    }
    return {};
}

} // namespace tarv_os
