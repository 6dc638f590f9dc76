#include "common/media/sdp/sdp_names.h"

namespace tarv_os::sdp {

namespace {

struct term {
    uint16_t value;
    const char* name;
};

// If a codec has several names, the first one is written. If a name has several codecs, the first
// one is read.
constexpr term encodings[] = {
    {coder::g711a, "PCMA"},
    {coder::g711u, "PCMU"},
    {coder::g723_53, "G723"},
    {coder::g723_63, "G723"},
    {coder::g729, "G729"},
    {coder::g729, "G.729"},
    {coder::g729a, "G729"},
    {coder::g729a, "G729a"},
    {coder::g729b, "G729"},
    {coder::g729ab, "G729"},
    {coder::g726_40, "G726-40"},
    {coder::g726_32, "G726-32"},
    {coder::g726_24, "G726-24"},
    {coder::g726_16, "G726-16"},
    {coder::gsm, "GSM"},
    {coder::l16, "L16"},
    {coder::ilbc, "iLBC"},
    {coder::speex, "speex"},
    {coder::dtmf, "telephone-event"},
    {coder::cn, "CN"},
    {coder::red, "RED"},
    {coder::g722, "G722"},
    {coder::g7221, "G7221"},
    {coder::xparent, "CLEARMODE"},
    {coder::h264, "H264"},
    {coder::h263, "H263"},
    {coder::h263_1998, "H263-1998"},
    {coder::h261, "H261"},
    {coder::ms_rta, "x-msrta"},
    {coder::ms_rtv, "x-rtvc1"},
};

// Names that are read but never written.
constexpr term foreign_encodings[] = {
    {coder::unknown_audio, "L8"},    {coder::unknown_audio, "LPC"}, {coder::unknown_audio, "opus"},
    {coder::unknown_audio, "SIREN"}, {coder::unknown_video, "VP8"},
};

constexpr term suites[] = {
    {srtp_suite::aes128_32, "AES_CM_128_HMAC_SHA1_32"},
    {srtp_suite::aes128_80, "AES_CM_128_HMAC_SHA1_80"},
    {srtp_suite::aes192_32, "AES_CM_192_HMAC_SHA1_32"},
    {srtp_suite::aes192_80, "AES_CM_192_HMAC_SHA1_80"},
    {srtp_suite::aes256_32, "AES_CM_256_HMAC_SHA1_32"},
    {srtp_suite::aes256_80, "AES_CM_256_HMAC_SHA1_80"},
};

constexpr term rfc6188_suites[] = {
    {srtp_suite::aes192_32, "AES_192_CM_HMAC_SHA1_32"},
    {srtp_suite::aes192_80, "AES_192_CM_HMAC_SHA1_80"},
    {srtp_suite::aes256_32, "AES_256_CM_HMAC_SHA1_32"},
    {srtp_suite::aes256_80, "AES_256_CM_HMAC_SHA1_80"},
};

constexpr term hashes[] = {
    // The number is the length of the digest.
    {16, "md5"}, {20, "sha-1"}, {28, "sha-224"}, {32, "sha-256"}, {48, "sha-384"}, {64, "sha-512"},
};

constexpr term candidate_types[] = {{0, "host"}, {1, "srflx"}, {2, "prflx"}, {3, "relay"}};

const char* name_in(std::span<const term> terms, size_t value, const char* otherwise = nullptr) {
    const auto found = std::ranges::find(terms, value, &term::value);
    return found == terms.end() ? otherwise : found->name;
}

uint16_t value_in(std::span<const term> terms, std::string_view name) {
    const auto found = std::ranges::find(terms, name, &term::name);
    return found == terms.end() ? 0 : found->value;
}

uint16_t value_in_any_case(std::span<const term> terms, std::string_view name) {
    const auto found =
        std::ranges::find_if(terms, [&](const term& t) { return str::equal_nocase(t.name, name); });
    return found == terms.end() ? 0 : found->value;
}

} // namespace

const char* direction_name(direction which) {
    switch (which) {
    case direction::inactive:
        return "inactive";
    case direction::recvonly:
        return "recvonly";
    case direction::sendonly:
        return "sendonly";
    case direction::sendrecv:
        break;
    }
    return "sendrecv";
}

const char* address_type(const ip_addr& addr) {
    return ip_addr_is_v4_mapped(addr) || ip_addr_is_any(addr) ? "IP4" : "IP6";
}

media_type media_type_from_name(std::string_view name) {
    static constexpr std::pair<const char*, media_type> beginnings[] = {
        {"au", media_type::audio}, {"a", media_type::application}, {"c", media_type::control},
        {"d", media_type::data},   {"i", media_type::image},       {"m", media_type::message},
        {"v", media_type::video},
    };
    for (const auto& [beginning, type] : beginnings)
        if (name.starts_with(beginning))
            return type;
    return str::equal_nocase(name, "x-ms-message") ? media_type::x_ms_message : media_type::unknown;
}

media_type media_type_of_coder(uint16_t number) {
    constexpr uint64_t audio_payloads =
        audio_coders | coder_bits(coder::dtmf, coder::red) | coder_bit(coder::xparent);
    const uint64_t bit = coder_bit(number);
    return bit & audio_payloads         ? media_type::audio
           : bit & video_coders         ? media_type::video
           : bit & t38_coders           ? media_type::image
           : bit & collaboration_coders ? media_type::application
                                        : media_type::unknown;
}

const candidate_section* candidates_for(media_type type, const channels& media) {
    return type == media_type::audio         ? &media.audio
           : type == media_type::video       ? &media.video
           : type == media_type::image       ? &media.t38
           : type == media_type::application ? &media.collab
                                             : nullptr;
}

candidate_section* candidates_for(media_type type, channels& media) {
    return const_cast<candidate_section*>(candidates_for(type, std::as_const(media)));
}

const char* encoding_name(uint16_t number) {
    return name_in(encodings, number);
}

uint16_t coder_from_encoding_name(std::string_view name) {
    const uint16_t own = value_in_any_case(encodings, name);
    return own ? own : value_in_any_case(foreign_encodings, name);
}

uint16_t coder_from_static_payload_type(uint32_t type) { // RFC 3551, section 6
    static constexpr std::pair<uint32_t, uint16_t> types[] = {
        {0, coder::g711u}, {3, coder::gsm},   {4, coder::g723_53}, {5, coder::dvi4},
        {6, coder::dvi4},  {7, coder::lpc},   {8, coder::g711a},   {9, coder::g722},
        {10, coder::l16},  {11, coder::l16},  {13, coder::cn},     {16, coder::dvi4},
        {17, coder::dvi4}, {18, coder::g729},
    };
    for (const auto& [known, number] : types)
        if (known == type)
            return number;
    return coder::undefined;
}

const char* suite_name(uint16_t suite, bool by_rfc6188) {
    const char* own = name_in(suites, suite, "UNKNOWN");
    return by_rfc6188 ? name_in(rfc6188_suites, suite, own) : own;
}

uint16_t suite_from_name(std::string_view name) {
    const uint16_t own = value_in(suites, name);
    return own ? own : value_in(rfc6188_suites, name);
}

const char* hash_name(size_t digest_length) {
    return name_in(hashes, digest_length);
}

bool is_hash_name(std::string_view name) {
    return value_in_any_case(hashes, name) != 0;
}

const char* candidate_type_name(candidate_type type) {
    return name_in(candidate_types, static_cast<size_t>(type), "host");
}

candidate_type candidate_type_from_name(std::string_view name) {
    return static_cast<candidate_type>(value_in(candidate_types, name));
}

} // namespace tarv_os::sdp
