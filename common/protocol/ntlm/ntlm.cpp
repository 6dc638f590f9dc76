#include "common/protocol/ntlm/ntlm.h"

#include "common/lib/codec/utf16.h"
#include "common/lib/crypto/hmac.h"
#include "common/lib/str.h"

namespace tarv_os {

namespace {

constexpr std::array<uint8_t, 8> ntlm_signature{'N', 'T', 'L', 'M', 'S', 'S', 'P', 0};
constexpr uint32_t challenge_type = 2;
constexpr uint32_t authenticate_type = 3;

constexpr uint32_t flag_target_info = 0x00800000;
constexpr uint32_t flag_version = 0x02000000;

// Length of a message that ends after the server challenge.
constexpr size_t short_challenge_size = 32;
constexpr size_t long_challenge_size = 52; // length of a message that ends after the version
constexpr size_t max_target_info = 1120;

bool read_payload(little_endian_reader& in, ntlm_payload& out) {
    return in.u16(out.length) && in.u16(out.space) && in.u32(out.offset);
}

uint64_t file_time(uint32_t date) { // converts seconds since 1970 to units of 100 ns since 1601
    constexpr uint64_t seconds_from_1601_to_1970 = 11644473600;
    return (seconds_from_1601_to_1970 + date) * 10'000'000;
}

} // namespace

std::vector<uint8_t> ntlm_utf16(std::string_view text) {
    const std::string bytes = utf16le_encode(str::utf8_to_ucs2(text));
    return {bytes.begin(), bytes.end()};
}

ntlm_challenge ntlm_decode_challenge(byte_view message) {
    ntlm_challenge challenge;
    if (message.size() < short_challenge_size)
        return challenge;
    little_endian_reader in(message);
    in.copy(challenge.signature);
    in.u32(challenge.type);
    if (challenge.signature != ntlm_signature || challenge.type != challenge_type)
        return challenge;
    read_payload(in, challenge.target_name);
    in.u32(challenge.flags);
    in.copy(challenge.server_challenge);
    if (message.size() < long_challenge_size)
        return challenge;
    in.copy(challenge.context);
    if (ntlm_payload info; read_payload(in, info) && challenge.flags & flag_target_info)
        challenge.target_info = info;
    if (challenge.flags & flag_version) {
        in.u8(challenge.major_version);
        in.u8(challenge.minor_version);
        in.u16(challenge.build);
    }
    return challenge;
}

std::vector<uint8_t> ntlm_v2_response(const ntlm_account& account, uint32_t date,
                                      const ntlm_nonce& client_challenge,
                                      byte_view server_challenge, byte_view target_info) {
    if (target_info.size() > max_target_info)
        return {};
    std::vector<uint8_t> blob{1, 1, 0, 0, 0, 0, 0, 0};
    little_endian_writer(blob)
        .u64(file_time(date))
        .bytes(client_challenge)
        .u32(0)
        .bytes(target_info)
        .u32(0);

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
    std::vector<uint8_t> message;
    little_endian_writer out(message);
    out.bytes(ntlm_signature).u32(authenticate_type);
    uint32_t offset = 64; // offset at which the payloads begin
    for (const byte_view payload : payloads) {
        if (payload.size() > 0xffff)
            return {};
        const auto length = static_cast<uint16_t>(payload.size());
        out.u16(length).u16(length).u32(offset);
        offset += length;
    }
    out.u32(parts.flags);
    for (const byte_view payload : payloads)
        out.bytes(payload);
    return message;
}

} // namespace tarv_os
