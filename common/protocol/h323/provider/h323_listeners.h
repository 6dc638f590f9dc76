// The sockets that listen for call signalling: a module's shared ones, or a signaling's own.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/inet/socket.h"

#include <optional>

namespace tarv_os {

// One transport for each of the module's socket providers, in the order in which listeners are
// opened.
enum class h323_transport : uint8_t { tcp, tcp6, tls, tls6 };
constexpr std::array h323_transports{h323_transport::tcp, h323_transport::tcp6, h323_transport::tls,
                                     h323_transport::tls6};

h323_transport h323_transport_to(const ip_addr& peer, bool tls = false);
constexpr bool is_tls(h323_transport transport) {
    return transport >= h323_transport::tls;
}

// Socket events go to the owner.
class h323_listeners {
public:
    explicit h323_listeners(serial& owner) : owner_(owner) {}
    ~h323_listeners();

    // Does nothing if the transport already has a listener, or if `provider` is null.
    void open(h323_transport which, socket_provider* provider, const char* name,
              const ip_addr& addr, uint16_t port, bool trace);
    bool cancel(h323_transport which); // false: no open listener; otherwise on_cancelled() follows
    bool on_cancelled(const serial* sender); // false if the sender isn't one of these listeners

    // The listener that sent a SOCKET_LISTEN_RESULT; none if it is being cancelled.
    std::optional<h323_transport> find(const serial* sender) const;
    uint16_t port(h323_transport which) const; // 0 if there is no listener

private:
    struct listener {
        serial_ptr<socket> listening;
        serial_ptr<socket_provider> provider;
        bool cancelled = false;
    };
    void close(listener& which);

    serial& owner_;
    std::array<listener, h323_transports.size()> listeners_;
};

} // namespace tarv_os
