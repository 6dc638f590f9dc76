// The module "tls", whose sockets run TLS over the TCP sockets of another provider.
#pragma once

#include "common/os/module.h"
#include "common/protocol/inet/socket.h"
#include "common/protocol/tls/tls_session_cache.h"

namespace tarv_os {

class tls_socket;

// Owns its sockets, which end by SERIAL_CLOSE, and the sessions that they share.
class tls_socket_provider final : public module_entity, public socket_provider {
public:
    MEM_CLASS(tls_socket_provider, "tls_socket_provider")

    // Instance, a number that nobody reads, the instances of the IP provider, of the certificate
    // store and of the receiver of error messages, options.
    explicit tls_socket_provider(arguments args);
    bool configure(arguments args);

    serial* get_serial() override { return this; }
    void serial_event(serial* sender, event& e) override;

    socket* create_socket(socket_type type, uint32_t options, serial& user, context_t context,
                          const char* name, bool trace) override;
    socket_provider& get_ip_provider() override { return ip_provider_->get_ip_provider(); }
    bool is_tls() const override { return true; }

    // ---- For its sockets

    bool captures() const;    // offers what they send and receive for capturing
    bool logs_errors() const; // sends their errors to the log receiver

    // The session with that id, or without one the first that a client may offer, goes into the
    // context. A socket that checks certificates gets none that was made without the check.
    bool load_session(const tls_socket& socket, byte_view id, tls_context& into);
    void store_session(const tls_socket& socket, const tls_context& from);
    void forget_session(const tls_socket& socket, const tls_context& context);

private:
    socket_provider* ip_provider_ = nullptr;
    certificate_manager* certificates_ = nullptr;
    serial* log_receiver_ = nullptr;
    const std::unique_ptr<tls_session_cache> sessions_;
};

} // namespace tarv_os
