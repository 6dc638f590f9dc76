// The module "tls", whose sockets run TLS over the TCP sockets of another provider.
//
//     tls_socket           one socket
//     tls_record_layer     the handshake and the records of its connection
//     tls_context          the state of a handshake, also for DTLS
//     tls_session          encrypts and decrypts records
//     certificate_manager  our certificates, and the checks of the peers' certificates
//     rsa                  RSA keys and operations
//     dtls, srtp_session   DTLS and SRTP for media channels
#pragma once

#include "common/os/config.h"
#include "common/os/module.h"
#include "common/protocol/inet/socket.h"
#include "common/protocol/inet/unauthenticated_peers.h"
#include "common/protocol/tls/tls_session_cache.h"

#include <map>

namespace tarv_os {

class tls_socket;

// Owns its sockets, which end by SERIAL_CLOSE, and the sessions that they share.
class tls_socket_provider final : public module_entity, public socket_provider, config_context {
public:
    MEM_CLASS(tls_socket_provider, "tls_socket_provider")

    // Arguments: the instance, an unused number, the instances of the IP provider, the certificate
    // store and the receiver of error messages, then options.
    explicit tls_socket_provider(arguments args);
    ~tls_socket_provider() override;
    bool configure(arguments args);

    serial* get_serial() override { return this; }
    void serial_event(serial* sender, event& e) override;

    socket* create_socket(socket_type type, uint32_t options, serial& user, context_t context,
                          const char* name, bool trace) override;
    socket_provider& get_ip_provider() override;
    bool is_tls() const override { return true; }

    // ---- For its sockets

    socket_provider& tcp() { return *tcp_; }
    certificate_manager* certificates() { return certificates_; } // null: there are none
    serial* error_log() { return log_ ? log_receiver_.get() : nullptr; }
    bool captures() const { return pcap_; } // captures the plaintext of all sockets

    unauthenticated_peers handshaking_peers; // connections in their first handshake

    // Loads the session with that id into the context. Without an id, loads the first session that
    // a client may offer. A socket that checks certificates gets no session made without that
    // check.
    bool load_session(const socket& socket, byte_view id, tls_context& into);
    void store_session(const socket& socket, const tls_context& from);
    void forget_session(const socket& socket, const tls_context& context);

private:
    config_bool trace_{this, "trace"};
    config_bool pcap_{this, "pcap"};
    config_bool log_{this, "log"};
    config_bool no_renegotiation_{this, "no-renegotiation"};

    socket_provider* tcp_; // null: no sockets can be created
    certificate_manager* certificates_;
    serial_ref log_receiver_;
    const std::unique_ptr<tls_session_cache> sessions_;
    std::map<const serial*, std::unique_ptr<tls_socket>> sockets_;
};

} // namespace tarv_os
