// The keys of SRTP from a DTLS handshake (RFC 5764).
#pragma once

#include "common/os/trace_switch.h"
#include "common/protocol/tls/tls_context.h"
#include "common/voip/media/srtp_key.h"

namespace tarv_os {

struct dtls_srtp_keys {
    srtp_key local;  // this side sends with it
    srtp_key remote; // the peer sends with it
};

// Negotiates an SRTP profile by the extension "use_srtp" of the hellos. `trace` must outlive this
// object.
class dtls_srtp {
public:
    explicit dtls_srtp(const labelled_trace& trace) : trace_(trace) {}

    void add_use_srtp_offer(tls_extensions& client_hello) const;
    void select_use_srtp(const tls_extensions& client_hello, tls_extensions& server_hello);
    bool read_use_srtp_answer(const tls_extensions& server_hello); // false: not an offered profile

    std::optional<dtls_srtp_keys> derive_keys(const tls_context& handshake) const;

private:
    const labelled_trace& trace_;
    dtls_srtp_keys keys_; // the keys themselves are added after the handshake
};

} // namespace tarv_os
