#include "common/protocol/ntlm/ntlm.h"

#include "common/lib/crypto/hmac.h"
#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os {

namespace {

constexpr std::array<uint8_t, 8> ntlm_signature{'N', 'T', 'L', 'M', 'S', 'S', 'P', 0};
constexpr uint32_t challenge_type = 2;
constexpr uint32_t authenticate_type = 3;

constexpr uint32_t flag_target_info = 0x00800000;
constexpr uint32_t flag_version = 0x02000000;

constexpr size_t max_target_info = 1120;

// All numbers in the messages are little-endian.
template <class T>
T number_at(byte_view message, size_t offset) {
    T number = 0;
    for (size_t i = sizeof(T); i-- > 0;)
        number = static_cast<T>(uint64_t{number} << 8 | message[offset + i]);
    return number;
}

ntlm_payload payload_at(byte_view message, size_t offset) {
    return {.length = number_at<uint16_t>(message, offset),
            .space = number_at<uint16_t>(message, offset + 2),
            .offset = number_at<uint32_t>(message, offset + 4)};
}

template <class T>
void put(std::vector<uint8_t>& out, T number) {
    for (size_t i = 0; i < sizeof(T); ++i)
        out.push_back(static_cast<uint8_t>(number >> 8 * i));
}

void put_bytes(std::vector<uint8_t>& out, byte_view bytes) {
    out.insert(out.end(), bytes.begin(), bytes.end());
}

uint64_t file_time(uint32_t date) { // counts 100 ns from 1601 on
    constexpr uint64_t seconds_from_1601_to_1970 = 11644473600;
    return (seconds_from_1601_to_1970 + date) * 10'000'000;
}

} // namespace

std::vector<uint8_t> ntlm_utf16(std::string_view text) {
    std::vector<uint8_t> bytes;
    for (const char16_t unit : str::utf8_to_ucs2(text))
        put<uint16_t>(bytes, unit);
    return bytes;
}

ntlm_challenge ntlm_decode_challenge(byte_view message) {
    ntlm_challenge challenge;
    if (message.size() < 32)
        return challenge;
    std::copy_n(message.begin(), ntlm_signature.size(), challenge.signature.begin());
    challenge.type = number_at<uint32_t>(message, 8);
    if (challenge.signature != ntlm_signature || challenge.type != challenge_type)
        return challenge;
    challenge.target_name = payload_at(message, 12);
    challenge.flags = number_at<uint32_t>(message, 20);
    std::copy_n(message.begin() + 24, 8, challenge.server_challenge.begin());
    if (message.size() < 52)
        return challenge;
    std::copy_n(message.begin() + 32, 8, challenge.context.begin());
    if (challenge.flags & flag_target_info)
        challenge.target_info = payload_at(message, 40);
    if (challenge.flags & flag_version) {
        challenge.major_version = message[48];
        challenge.minor_version = message[49];
        challenge.build = number_at<uint16_t>(message, 50);
    }
    return challenge;
}

std::vector<uint8_t> ntlm_v2_response(const ntlm_account& account, uint32_t date,
                                      const ntlm_nonce& client_challenge,
                                      byte_view server_challenge, byte_view target_info) {
    if (target_info.size() > max_target_info)
        return {};
    std::vector<uint8_t> blob{1, 1, 0, 0, 0, 0, 0, 0};
    put(blob, file_time(date));
    put_bytes(blob, client_challenge);
    put<uint32_t>(blob, 0);
    put_bytes(blob, target_info);
    put<uint32_t>(blob, 0);

    const auto password_key = digest_of<md4>(ntlm_utf16(account.password));
    const auto key = hmac_key<md5>(password_key)
                         .mac(ntlm_utf16(str::to_upper(account.user)), ntlm_utf16(account.domain));
    const auto proof = hmac_key<md5>(key).mac(server_challenge, blob);
    blob.insert(blob.begin(), proof.begin(), proof.end());
    return blob;
}

std::vector<uint8_t> ntlm_build_authenticate(const ntlm_authenticate& parts) {
    const byte_view payloads[] = {parts.lm_response, parts.nt_response, parts.domain,
                                  parts.user,        parts.workstation, parts.session_key};
    std::vector<uint8_t> message(ntlm_signature.begin(), ntlm_signature.end());
    put(message, authenticate_type);
    uint32_t offset = 64; // where the payloads begin
    for (const byte_view payload : payloads) {
        if (payload.size() > 0xffff)
            return {};
        const auto length = static_cast<uint16_t>(payload.size());
        put(message, length);
        put(message, length);
        put(message, offset);
        offset += length;
    }
    put(message, parts.flags);
    for (const byte_view payload : payloads)
        put_bytes(message, payload);
    return message;
}

} // namespace tarv_os
