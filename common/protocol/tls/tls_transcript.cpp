#include "common/protocol/tls/tls_transcript.h"

#include <algorithm>

namespace tarv_os {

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

} // namespace tarv_os
