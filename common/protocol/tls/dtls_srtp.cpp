// The keys of SRTP from a DTLS handshake (RFC 5764).
#include "common/protocol/tls/dtls.h"

#include "common/lib/crypto/cipher_suite.h"

#include <algorithm>

namespace tarv_os {

static constexpr struct srtp_profile {
    uint16_t number;
    uint8_t suite;
    const char* name;
} srtp_profiles[] = {
    // the best first
    {1, srtp_suite::aes128_80, "AES_CM_128_HMAC_SHA1_80"},
    {2, srtp_suite::aes128_32, "AES_CM_128_HMAC_SHA1_32"},
};

// The best profile in a list behind its length; null for none.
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

// The number in front of each packet's authentication tag, behind its length. False when it is
// longer than two bytes.
static bool read_mki(byte_reader& in, srtp_key& key) {
    uint8_t length = 0;
    in.u8(length); // may be missing
    if (length > 2 || !in.number(length, key.mki))
        return false;
    key.mki_length = length;
    return true;
}

void dtls::offer_use_srtp() {
    if (!use_srtp_pending_)
        return;
    trace("Add ClientHello extension \"use_srtp\" (AES_CM_128_HMAC_SHA1_80, "
          "AES_CM_128_HMAC_SHA1_32, no MKI)");
    constexpr uint8_t offer[] = {0, 4, 0, 1, 0, 2, 0};
    context_->client_hello.extensions.push_back(
        {tls_extension::use_srtp, packet(offer, sizeof offer)});
}

void dtls::select_use_srtp() {
    const packet* offer =
        tls_extension_find(context_->client_hello.extensions, tls_extension::use_srtp);
    if (!use_srtp_pending_ || !offer)
        return;
    trace("Read ClientHello extension \"use_srtp\"");
    const std::string bytes = offer->str();
    byte_reader in(bytes);
    const srtp_profile* profile = read_profiles(in);
    if (!profile)
        return trace("Could not negotiate DTLS-SRTP (cipher suite)");
    if (!read_mki(in, remote_key_))
        return trace("Could not negotiate DTLS-SRTP (mki)");
    local_key_.suite = profile->suite;
    trace("Add ServerHello extension \"use_srtp\" (%s, no MKI)", profile->name);
    const uint8_t answer[] = {0, 2, 0, static_cast<uint8_t>(profile->number), 0};
    context_->server_hello.extensions.push_back(
        {tls_extension::use_srtp, packet(answer, sizeof answer)});
}

bool dtls::read_use_srtp_answer() {
    const packet* answer =
        tls_extension_find(context_->server_hello.extensions, tls_extension::use_srtp);
    if (!use_srtp_pending_ || !answer)
        return true;
    trace("Read ServerHello extension \"use_srtp\"");
    const std::string bytes = answer->str();
    byte_reader in(bytes);
    const srtp_profile* profile = read_profiles(in);
    const bool one_profile = bytes.size() >= 5 && bytes.starts_with(std::string_view("\0\2", 2));
    if (!one_profile || !profile || !read_mki(in, remote_key_)) {
        trace("Read ServerHello extension \"use_srtp\" FAILED");
        // The exact text, which has two blanks without a CertificateRequest.
        const bool certificate_requested = has(2, tls_message::certificate_request);
        trace("DTLS-SRTP FAILED %s(invalid response from server)",
              certificate_requested ? "" : " ");
        close(dtls_error::use_srtp);
        return false;
    }
    local_key_.suite = profile->suite;
    return true;
}

void dtls::report_use_srtp() {
    if (!std::exchange(use_srtp_pending_, false))
        return;
    const auto profile = std::ranges::find(srtp_profiles, local_key_.suite, &srtp_profile::suite);
    if (profile == std::end(srtp_profiles)) {
        trace("Use SRTP failed");
        return user_.use_srtp_result(user_context_, nullptr, nullptr);
    }
    trace("Use SRTP \"%s\"", profile->name);
    remote_key_.suite = local_key_.suite;

    // The client's key, the server's, then their salts.
    const size_t key = cipher_key_length(profile->suite, key_part::key);
    const size_t salt = cipher_key_length(profile->suite, key_part::salt);
    std::vector<uint8_t> keys(2 * (key + salt));
    context_->secrets.export_keying_material("EXTRACTOR-dtls_srtp", context_->randoms(), keys);
    const bool is_client = context_->role() == tls_role::client;
    size_t number = 0;
    for (srtp_key* by :
         {is_client ? &local_key_ : &remote_key_, is_client ? &remote_key_ : &local_key_}) {
        const auto at = std::copy_n(&keys[number * key], key, by->material.begin());
        std::copy_n(&keys[2 * key + number * salt], salt, at);
        ++number;
    }
    user_.use_srtp_result(user_context_, &local_key_, &remote_key_);
}

} // namespace tarv_os
