#include "common/media/sdp/sdp_security.h"

#include "common/lib/codec/base64.h"
#include "common/lib/crypto/cipher_suite.h"
#include "common/media/sdp/sdp_lines.h"
#include "common/media/sdp/sdp_names.h"

namespace tarv_os::sdp {

// ---- Keys: "1 AES_CM_128_HMAC_SHA1_80 inline:KEY|LIFETIME|MKI:LENGTH" (RFC 4568, section 9)

static void read_key_info(std::string_view info, srtp_key& key) {
    tokenizer fields(info);
    const std::string material = base64_decode(fields.next('|'), key.material.size());
    std::ranges::copy(material, key.material.begin());
    fields.next('|'); // skips the lifetime
    key.mki = decimal16(fields.next(':'));
    key.mki_length = decimal16(fields.next());
}

std::optional<srtp_key> read_crypto(std::string_view value) {
    constexpr int max_key_parameters = 5;
    tokenizer line(value);
    srtp_key key{.tag = decimal16(line.next()), .suite = suite_from_name(line.next())};
    for (int i = 0; i < max_key_parameters; ++i) {
        tokenizer parameter(line.next(';'));
        if (parameter.next(':') != "inline")
            continue;
        read_key_info(parameter.next(), key); // session parameters may follow
        return key;
    }
    return {};
}

std::string write_crypto(const srtp_key& key, bool by_rfc6188) {
    constexpr size_t salt_length = 14;
    constexpr uint16_t longest_mki = 4;
    const size_t length = cipher_key_length(key.suite, key_part::key) + salt_length;
    std::string value =
        lib_string("%u %s inline:%s|2^31", key.tag, suite_name(key.suite, by_rfc6188),
                   base64_encode(std::span(key.material).first(length)));
    if (key.mki_length && key.mki_length <= longest_mki)
        value += lib_string("|%u:%u", key.mki, key.mki_length);
    return value;
}

// ---- Fingerprints: "sha-1 4A:AD:..." (RFC 4572, section 5)

std::optional<fingerprint> read_fingerprint(std::string_view value) {
    tokenizer line(value);
    if (!is_hash_name(line.next()))
        return {};
    fingerprint digest;
    while (!line.at_end() && digest.length < digest.octets.size())
        digest.octets[digest.length++] = static_cast<uint8_t>(str::to_unsigned(line.next(':'), 16));
    return digest;
}

std::optional<std::string> write_fingerprint(const fingerprint& digest) {
    const char* hash = hash_name(digest.length);
    if (!hash)
        return {};
    std::string value = hash;
    char separator = ' ';
    for (const uint8_t octet : digest.view())
        value += lib_string("%c%02X", std::exchange(separator, ':'), octet);
    return value;
}

// ---- Candidates: "h 1 UDP 99 192.0.2.1 5004 typ srflx raddr 10.0.0.1 rport 5004" (RFC 5245)

namespace {

// The members of `candidate` that belong to one component: RTP or RTCP.
struct component {
    uint32_t number;
    uint16_t candidate::*port;
    uint16_t candidate::*related_port;
    uint32_t candidate::*priority;
};
constexpr component components[] = {
    {1, &candidate::rtp_port, &candidate::related_rtp_port, &candidate::rtp_priority},
    {2, &candidate::rtcp_port, &candidate::related_rtcp_port, &candidate::rtcp_priority},
};

struct candidate_line {
    decltype(candidate::foundation) foundation;
    uint32_t component = 0;
    bool udp = false;
    uint32_t priority = 0;
    str::ip_text addr;
    std::optional<uint32_t> port;
    candidate_type type = candidate_type::host;
    ip_addr related_addr;
    uint16_t related_port = 0;
};

candidate_line read_candidate_line(std::string_view value) {
    tokenizer words(value);
    candidate_line line{.foundation = words.next(),
                        .component = decimal16(words.next()),
                        .udp = str::equal_nocase(words.next(), "UDP"),
                        .priority = str::to_decimal(words.next()).value_or(0),
                        .addr = str::to_ip(words.next()),
                        .port = str::to_decimal(words.next())};
    while (!words.at_end()) {
        const std::string_view keyword = words.next();
        const std::string_view word = words.next();
        if (keyword == "typ")
            line.type = candidate_type_from_name(word);
        else if (keyword == "raddr")
            line.related_addr = str::to_ip(word).address;
        else if (keyword == "rport")
            line.related_port = decimal16(word);
        else if (keyword == "tcptype" && (word == "active" || word == "passive" || word == "so"))
            line.udp = false;
    }
    return line;
}

// Finds or creates the candidate with that foundation. Returns null if there are too many.
candidate* candidate_of(std::string_view foundation, candidate_section& section) {
    for (candidate& known : section.candidates)
        if (known.foundation.view() == foundation)
            return &known;
    if (section.candidates.size() >= candidate_section::max_candidates)
        return nullptr;
    return &section.candidates.emplace_back(candidate{.foundation = foundation});
}

std::string write_component(const candidate& way, std::string_view foundation,
                            const component& which) {
    std::string value =
        lib_string("%s %u UDP %u %a %u typ %s", foundation, which.number, way.*which.priority,
                   way.addr, way.*which.port, candidate_type_name(way.type));
    if (way.*which.related_port)
        value += lib_string(" raddr %a rport %u", way.related_addr, way.*which.related_port);
    return value;
}

} // namespace

bool read_candidate(std::string_view value, candidate_section& into) {
    const candidate_line line = read_candidate_line(value);
    candidate* way =
        line.udp && line.addr && line.port ? candidate_of(line.foundation, into) : nullptr;
    if (!way)
        return false;
    way->type = line.type;
    way->addr = line.addr.address;
    for (const component& which : components) {
        if (which.number != line.component)
            continue;
        way->*which.port = static_cast<uint16_t>(*line.port);
        way->*which.priority = line.priority;
        if (line.related_port) {
            way->*which.related_port = line.related_port;
            way->related_addr = line.related_addr;
        }
    }
    return true;
}

std::vector<std::string> write_candidates(const candidate_section& from) {
    std::vector<std::string> values;
    unsigned number = 0;
    for (const candidate& way : from.candidates) {
        const std::string ordinal = std::to_string(++number);
        for (const component& which : components)
            if (way.*which.priority)
                values.push_back(write_component(
                    way, way.foundation.empty() ? ordinal : way.foundation.view(), which));
    }
    return values;
}

} // namespace tarv_os::sdp
