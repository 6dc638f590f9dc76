// Connectionless NTLM (MS-SIPAE). The first challenge only names the scheme, and the second one
// contains the server's CHALLENGE message.
#include "common/lib/codec/base64.h"
#include "common/lib/codec/utf16.h"
#include "common/lib/crypto/random.h"
#include "common/protocol/ntlm/ntlm.h"
#include "common/protocol/sip/interface/sip_auth.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

namespace {

constexpr size_t shortest_ntlm_challenge = 52;
constexpr size_t longest_target_info = 975; // limit, so that the response stays below 1024 bytes
constexpr size_t longest_ntlm_name = 128;   // in UTF-16 units
constexpr size_t longest_dns_domain = 255;
constexpr uint16_t dns_domain_tag = 4;

enum ntlm_flag : uint32_t {
    ntlm_always_sign = 0x8000,
    ntlm_extended_security = 0x80000,
    ntlm_128_bit = 0x20000000,
    ntlm_key_exchange = 0x40000000,
    ntlm_56_bit = 0x80000000,
};
// Flags: Unicode, sign, datagram, extended session security, identify, 128 bits and key exchange.
constexpr uint32_t authenticate_flags = 0x60180051;

std::vector<uint8_t> ntlm_name(std::string_view name) {
    std::vector<uint8_t> bytes = ntlm_utf16(name);
    bytes.resize(std::min(bytes.size(), 2 * longest_ntlm_name));
    return bytes;
}

std::optional<byte_view> ntlm_part(byte_view message, const ntlm_payload& place) {
    if (!place.length)
        return byte_view();
    if (place.offset > message.size() || place.length > message.size() - place.offset)
        return {};
    return message.subspan(place.offset, place.length);
}

void print_ntlm_challenge(const ntlm_challenge& challenge) {
    debug::printf("DEBUG NTLM id=%.*s type=%x flags=%x", 8, text_in(challenge.signature),
                  challenge.type, challenge.flags);
    debug::printf("DEBUG NTLM challenge=%.*H", 8, byte_view(challenge.server_challenge));
    debug::printf("DEBUG NTLM context=%.*H", 8, byte_view(challenge.context));
    const ntlm_payload &name = challenge.target_name, &info = challenge.target_info;
    debug::printf("DEBUG NTLM target_length=%u target_space=%u target_offset=%u", name.length,
                  name.space, name.offset);
    debug::printf("DEBUG NTLM targetinfo_length=%u targetinfo_space=%u targetinfo_offset=%u",
                  info.length, info.space, info.offset);
}

void print_ntlm_flags(uint32_t flags) {
    if (flags & ntlm_always_sign)
        debug::print("DEBUG NTLM_FLAG_ALWAYS_SIGN");
    if (!(flags & ntlm_extended_security))
        return;
    debug::print("DEBUG NTLM_FLAG_NTLM2_KEY");
    if (flags & ntlm_key_exchange)
        debug::print("DEBUG NTLM_FLAG_KEY_EXCHANGE");
    if (flags & ntlm_128_bit)
        debug::print("DEBUG NTLM_FLAG_128BIT");
    if (flags & ntlm_56_bit)
        debug::print("DEBUG NTLM_FLAG_56BIT");
}

// Returns an empty text if there is no DNS domain, and none if the target info is malformed.
std::optional<std::string> ntlm_dns_domain(byte_view target_info) {
    std::string domain;
    for (little_endian_reader in(target_info); !in.left().empty();) {
        uint16_t tag = 0, length = 0;
        byte_view value;
        if (!in.u16(tag) || !in.u16(length) || !in.bytes(length, value))
            return {};
        const std::u16string units = utf16le_decode(value);
        debug::printf("DEBUG NTLM   tag=%u len=%u value=%.*S", tag, length, units.size(), units);
        if (tag == dns_domain_tag)
            domain = str::ucs2_to_utf8(units, longest_dns_domain);
    }
    return domain;
}

ntlm_nonce draw_client_challenge() {
    ntlm_nonce nonce{};
    unpredictable_bytes(nonce);
    return nonce;
}

// Returns the AUTHENTICATE message, or nothing if the CHALLENGE is malformed.
std::vector<uint8_t> answer_ntlm_challenge(byte_view message, const sip_account& account) {
    const ntlm_challenge challenge = ntlm_decode_challenge(message);
    print_ntlm_challenge(challenge);
    const std::optional<byte_view> target_name = ntlm_part(message, challenge.target_name);
    const std::optional<byte_view> target_info = ntlm_part(message, challenge.target_info);
    if (!target_name || !target_info || target_info->size() > longest_target_info)
        return {};
    const std::optional<std::string> dns_domain = ntlm_dns_domain(*target_info);
    if (!dns_domain)
        return {};
    print_ntlm_flags(challenge.flags);

    const std::vector<uint8_t> response =
        ntlm_v2_response({.user = account.user,
                          .password = account.password.reveal().view(),
                          .domain = str::ucs2_to_utf8(utf16le_decode(*target_name))},
                         static_cast<uint32_t>(kernel::get_date()), draw_client_challenge(),
                         challenge.server_challenge, *target_info);
    debug::printf("DEBUG NTLM ntlmssp_target_dns_domain=%s", *dns_domain);
    debug::printf("DEBUG NTLM response_len=%u", response.size());

    constexpr std::array<uint8_t, 16> no_session_key{};
    std::vector<uint8_t> answer = ntlm_build_authenticate({.flags = authenticate_flags,
                                                           .nt_response = response,
                                                           .domain = ntlm_name(*dns_domain),
                                                           .user = ntlm_name(account.user),
                                                           .session_key = no_session_key});
    debug::printf("DEBUG NTLM msg3_len=%u", answer.size());
    return answer;
}

} // namespace

bool calc_auth_data(sip_provider& provider, unsigned status, const SIP_NTLM_Authenticate& challenge,
                    const sip_account& account, sip_auth_data& record) {
    provider.note("sip::calc_auth_data(%u) NTLM gssapi_data_len=%u ...", status,
                  challenge.gssapi_data.size());
    if (!challenge.gssapi_data.empty())
        provider.note("sip::calc_auth_data(%u) calculate NTLM response ...", status);

    std::string answer;
    if (challenge.decoded_data.size() >= shortest_ntlm_challenge) {
        answer = base64_encode(answer_ntlm_challenge(challenge.decoded_data, account));
        if (answer.empty())
            return false;
        debug::printf("DEBUG base64_len=%u", answer.size());
    }
    record = {.status = status,
              .scheme = sip_auth_scheme::ntlm,
              .realm = challenge.realm,
              .qop = "auth",
              .opaque = challenge.opaque,
              .target_name = challenge.targetname,
              .gssapi_data = std::move(answer),
              .version = challenge.version};
    return true;
}

} // namespace tarv_os
