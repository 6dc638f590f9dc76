#include "common/protocol/sip/transaction/sip_password.h"

#include "common/lib/crypto/cipher.h"
#include "common/lib/crypto/random.h"

namespace tarv_os {

const std::array<uint8_t, 16>& sip_password_key() {
    static const auto key = [] {
        std::array<uint8_t, 16> drawn{};
        unpredictable_bytes(drawn);
        return drawn;
    }();
    return key;
}

sip_clear_password::sip_clear_password(byte_view hidden)
    : bytes_(rc4(hidden, sip_password_key())) {}

sip_clear_password::~sip_clear_password() {
    OPENSSL_cleanse(bytes_.data(), bytes_.size());
}

sip_password sip_password::protect(str::view clear) {
    return from_protected(rc4(clear.substr(0, max_length), sip_password_key()));
}

sip_password sip_password::from_protected(byte_view bytes) {
    const auto kept = bytes.first(std::min(bytes.size(), max_length));
    sip_password password;
    password.bytes_.assign(kept.begin(), kept.end());
    return password;
}

} // namespace tarv_os
