#include "common/protocol/tls/tls_context.h"

#include <algorithm>

namespace tarv_os {

tls_context::tls_context(transport over, bool request_client_certificate)
    : dtls(over == transport::datagram),
      version(dtls ? tls_version::dtls_1_0 : tls_version::tls_1_0),
      client_certificate_requested(request_client_certificate) {}

// ---- The running digests

void tls_transcript::restart() {
    md5_ = {};
    sha1_ = {};
}

void tls_transcript::add(const packet& message) {
    packet_cursor at;
    for (std::string_view piece; (piece = message.next_buffer(at)).data();) {
        md5_.update(piece);
        sha1_.update(piece);
    }
}

tls_handshake_hash tls_transcript::hash() const {
    tls_handshake_hash both;
    const auto sha1_digest = sha1(sha1_).finish();
    std::ranges::copy(sha1_digest, std::ranges::copy(md5(md5_).finish(), both.begin()).out);
    return both;
}

// ---- Keys

void tls_context::take_pre_master_secret(const packet& decrypted) {
    // TLS 1.0 clients differ in the version that they put in front.
    const bool any_version = version < tls_version::tls_1_1;
    secrets.take_pre_master(decrypted, any_version ? std::nullopt : std::optional(client_version));
}

bool tls_context::derive_keys() {
    if (version <= tls_version::ssl_3_0)
        return false;
    if (mode != tls_mode::resumed)
        secrets.derive_master(randoms);
    secrets.derive_keys(randoms, suite);
    return true;
}

void tls_context::compute_verify_data(const char* label) {
    verify_data_ = secrets.sign(label, transcript.hash());
}

std::unique_ptr<tls_session> tls_context::create_session(tls_direction direction) const {
    if (!secrets.has_keys() || role == tls_role::none)
        return tls::provider().create_session(tls_suite::null, version);
    const bool by_client = (role == tls_role::client) == (direction == tls_direction::write);
    return secrets.create_session(suite, version,
                                  by_client ? tls_secrets::records_of::client
                                            : tls_secrets::records_of::server);
}

} // namespace tarv_os
