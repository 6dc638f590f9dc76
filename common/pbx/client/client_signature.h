// How a client and the PBX prove to each other that they know the user's password.
#pragma once

#include "common/lib/crypto/sha.h"
#include "common/lib/packet.h"

#include <string>

namespace tarv_os {

// Each side signs its messages with the other side's nonce and an increasing number.
struct client_signature {
    std::string realm;
    uint32_t session = 0;
    std::string user;
    std::string password;
    uint32_t server_nonce = 0;
    uint32_t client_nonce = 0;

    // "REALM:SESSION:USER:PASSWORD:NONCE:NUMBER", which is also the key that encrypts secrets.
    std::string secret(uint32_t nonce, uint32_t number) const;

    std::array<uint8_t, sha1::size> of_reply(uint32_t number, std::string_view words) const;
    std::array<uint8_t, sha1::size> of_update(uint32_t number, const packet& notifications) const;
    // `digest` is hexadecimal.
    bool verify(std::string_view digest, uint32_t number, std::string_view words) const;
};

} // namespace tarv_os
