#include "common/protocol/tls/dtls/dtls_srtp.h"

#include "common/lib/crypto/cipher_suite.h"

#include <algorithm>

namespace tarv_os {

static constexpr struct srtp_profile {
    uint16_t number;
    uint8_t suite;
    const char* name;
} srtp_profiles[] = {
    // The profiles in order of preference.
    {1, srtp_suite::aes128_80, "AES_CM_128_HMAC_SHA1_80"},
    {2, srtp_suite::aes128_32, "AES_CM_128_HMAC_SHA1_32"},
};

// Reads a list of profiles after its length, and returns the best one; null for none.
static const srtp_profile* read_profiles(byte_reader& in) {
    uint16_t length;
    byte_view list;
    if (!in.u16(length) || !in.bytes(length, list))
        return nullptr;
    for (const srtp_profile& own : srtp_profiles) {
        uint16_t number;
        for (byte_reader at(list); at.u16(number);)
            if (number == own.number)
                return &own;
    }
    return nullptr;
}

// Reads the master key identifier after its length. It precedes the authentication tag of each
// packet. False if it is longer than two bytes.
static bool read_mki(byte_reader& in, srtp_key& key) {
    uint8_t length = 0;
    in.u8(length); // the length may be missing
    if (length > 2 || !in.number(length, key.mki))
        return false;
    key.mki_length = length;
    return true;
}

void dtls_srtp::add_use_srtp_offer(tls_extensions& client_hello) const {
    trace_("Add ClientHello extension \"use_srtp\" (AES_CM_128_HMAC_SHA1_80, "
           "AES_CM_128_HMAC_SHA1_32, no MKI)");
    constexpr uint8_t offer[] = {0, 4, 0, 1, 0, 2, 0};
    client_hello.push_back({tls_extension::use_srtp, packet(offer, sizeof offer)});
}

void dtls_srtp::select_use_srtp(const tls_extensions& client_hello, tls_extensions& server_hello) {
    const packet* offer = tls_extension_find(client_hello, tls_extension::use_srtp);
    if (!offer)
        return;
    trace_("Read ClientHello extension \"use_srtp\"");
    const std::string bytes = offer->str();
    byte_reader in(bytes);
    const srtp_profile* profile = read_profiles(in);
    if (!profile)
        return trace_("Could not negotiate DTLS-SRTP (cipher suite)");
    if (!read_mki(in, keys_.remote))
        return trace_("Could not negotiate DTLS-SRTP (mki)");
    keys_.local.suite = profile->suite;
    trace_("Add ServerHello extension \"use_srtp\" (%s, no MKI)", profile->name);
    const uint8_t answer[] = {0, 2, 0, static_cast<uint8_t>(profile->number), 0};
    server_hello.push_back({tls_extension::use_srtp, packet(answer, sizeof answer)});
}

bool dtls_srtp::read_use_srtp_answer(const tls_extensions& server_hello) {
    const packet* answer = tls_extension_find(server_hello, tls_extension::use_srtp);
    if (!answer)
        return true;
    trace_("Read ServerHello extension \"use_srtp\"");
    const std::string bytes = answer->str();
    byte_reader in(bytes);
    const srtp_profile* profile = read_profiles(in);
    const bool one_profile = bytes.size() >= 5 && bytes.starts_with(std::string_view("\0\2", 2));
    if (!one_profile || !profile || !read_mki(in, keys_.remote)) {
        trace_("Read ServerHello extension \"use_srtp\" FAILED");
        return false;
    }
    keys_.local.suite = profile->suite;
    return true;
}

std::optional<dtls_srtp_keys> dtls_srtp::derive_keys(const tls_context& handshake) const {
    const auto profile = std::ranges::find(srtp_profiles, keys_.local.suite, &srtp_profile::suite);
    if (profile == std::end(srtp_profiles)) {
        trace_("Use SRTP failed");
        return {};
    }
    trace_("Use SRTP \"%s\"", profile->name);
    dtls_srtp_keys keys = keys_;
    keys.remote.suite = keys.local.suite;

    // The material consists of the client's key, the server's key, and their salts.
    const size_t key = cipher_key_length(profile->suite, key_part::key);
    const size_t salt = cipher_key_length(profile->suite, key_part::salt);
    std::vector<uint8_t> material(2 * (key + salt));
    handshake.secrets.export_keying_material("EXTRACTOR-dtls_srtp", handshake.randoms(), material);
    const bool is_client = handshake.role() == tls_role::client;
    size_t number = 0;
    for (srtp_key* by :
         {is_client ? &keys.local : &keys.remote, is_client ? &keys.remote : &keys.local}) {
        const auto at = std::copy_n(&material[number * key], key, by->material.begin());
        std::copy_n(&material[2 * key + number * salt], salt, at);
        ++number;
    }
    return keys;
}

} // namespace tarv_os
