#include "common/pbx/client/client_signature.h"

#include "common/lib/bytes.h"
#include "common/lib/crypto/digest.h"
#include "common/lib/crypto/hmac.h"
#include "common/lib/format.h"
#include "common/lib/str.h"

namespace tarv_os {

std::string client_signature::secret(uint32_t nonce, uint32_t number) const {
    return lib_string("%s:%u:%s:%s:%u:%u", realm, session, user, password, nonce, number);
}

std::array<uint8_t, sha1::size> client_signature::of_reply(uint32_t number,
                                                           std::string_view words) const {
    return digest_of<sha1>(secret(client_nonce, number).append(":").append(words));
}

std::array<uint8_t, sha1::size> client_signature::of_update(uint32_t number,
                                                            const packet& notifications) const {
    packet whole(secret(client_nonce, number) + ":update:");
    whole.join(notifications);
    return digest_of<sha1>(whole);
}

bool client_signature::verify(std::string_view digest, uint32_t number,
                              std::string_view words) const {
    std::array<uint8_t, sha1::size> given{};
    str::hex_to_bytes(digest, given);
    return same_secret(given,
                       digest_of<sha1>(secret(server_nonce, number).append(":").append(words)));
}

} // namespace tarv_os
