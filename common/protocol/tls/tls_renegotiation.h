// Protection of renegotiations (RFC 5746). Each handshake refers to the previous one on the
// connection, so that an attacker can't come between the two.
#pragma once

#include "common/protocol/tls/tls_hello.h"

namespace tarv_os {

class tls_renegotiation {
public:
    // In the first handshake, a client announces its support by a cipher suite, not by the
    // extension.
    void add_to(tls_client_hello& hello) const;

    // Return false if an attacker has come between two handshakes. accept_client() also adds the
    // server's extension to its hello.
    bool accept_client(const tls_client_hello& hello, tls_extensions& server_hello);
    bool accept_server(const tls_extensions& server_hello);
    bool peer_is_secure() const { return secure_; } // the peer supports secure renegotiation

    void finished(tls_role sender, const tls_verify_data& message);

private:
    bool accept(const packet& extension, const std::vector<uint8_t>& expected);

    std::optional<tls_verify_data> client_finished_, server_finished_; // from the last handshake
    bool secure_ = false;
};

} // namespace tarv_os
