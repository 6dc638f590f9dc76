// NTLM messages and the NTLMv2 response (MS-NLMP).
#pragma once

#include "common/lib/bytes.h"

#include <array>
#include <vector>

namespace tarv_os {

using ntlm_nonce = std::array<uint8_t, 8>;

// The position of a part within a message.
struct ntlm_payload {
    uint16_t length = 0;
    uint16_t space = 0;
    uint32_t offset = 0;
};

// The CHALLENGE message of a server. Missing fields are zero. Of other messages, only the signature
// and the type are read.
struct ntlm_challenge {
    std::array<uint8_t, 8> signature{};
    uint32_t type = 0;
    ntlm_payload target_name;
    uint32_t flags = 0;
    ntlm_nonce server_challenge{};
    std::array<uint8_t, 8> context{};
    ntlm_payload target_info;
    uint8_t major_version = 0;
    uint8_t minor_version = 0;
    uint16_t build = 0;
};

ntlm_challenge ntlm_decode_challenge(byte_view message);

struct ntlm_account {
    std::string_view user;
    std::string_view password;
    std::string_view domain;
};

// Computes the NTLMv2 response. `date` is in seconds since 1970. The result is empty if the target
// info has more than 1120 bytes.
std::vector<uint8_t> ntlm_v2_response(const ntlm_account& account, uint32_t date,
                                      const ntlm_nonce& client_challenge,
                                      byte_view server_challenge, byte_view target_info);

std::vector<uint8_t> ntlm_utf16(std::string_view text); // converts UTF-8 to little-endian UTF-16

// The AUTHENTICATE message of a client. Texts are in UTF-16.
struct ntlm_authenticate {
    uint32_t flags = 0;
    byte_view lm_response;
    byte_view nt_response;
    byte_view domain;
    byte_view user;
    byte_view workstation;
    byte_view session_key;
};

// Builds an AUTHENTICATE message. The result is empty if a part is too long for its length field.
std::vector<uint8_t> ntlm_build_authenticate(const ntlm_authenticate& parts);

} // namespace tarv_os
