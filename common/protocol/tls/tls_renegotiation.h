// Protection of renegotiations (RFC 5746): each handshake names the one before it on the
// connection, so that nobody can put himself between the two.
#pragma once

#include "common/protocol/tls/tls_secrets.h"

namespace tarv_os {

struct tls_extension {
    static constexpr uint16_t use_srtp = 14;
    static constexpr uint16_t renegotiation_info = 0xff01;

    uint16_t type = 0;
    packet data;
};
using tls_extensions = std::vector<tls_extension>;

const packet* tls_extension_find(const tls_extensions& list, uint16_t type); // null for none

class tls_renegotiation {
public:
    void add_to(tls_extensions& client_hello);

    // False when somebody has put himself between two handshakes. The server answers in its hello.
    bool accept_client(const tls_extensions& client_hello, tls_extensions& server_hello);
    bool accept_server(const tls_extensions& server_hello);
    bool peer_is_secure() const { return secure_; } // it has proved to know of all this

    void finished(bool by_server, const tls_verify_data& message);

    // A client that has no handshake to name tells of it by a cipher suite instead.
    bool told_by_suite() const { return told_by_suite_; }
    void set_told_by_suite(bool told) { told_by_suite_ = told; }

private:
    bool accept(const packet& extension, const std::vector<uint8_t>& expected);

    std::optional<tls_verify_data> client_finished_, server_finished_; // of the last handshake
    bool secure_ = false;
    bool told_by_suite_ = false;
};

} // namespace tarv_os
