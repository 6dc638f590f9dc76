// Makes the directory of the device available to LDAP clients that know a mapping's password.
#pragma once

#include "common/protocol/inet/unauthenticated_peers.h"
#include "common/protocol/ldap/directory/naming_context.h"
#include "common/protocol/ldap/net/ldap_link.h"

namespace tarv_os {

class ldap_session;

// Gives a user access to a naming context.
struct ldap_mapping {
    std::string outer_name;
    std::string inner_name; // name of the naming context
    std::string user;
    std::string password;

    bool has_name(std::string_view name) const { return name == outer_name || name == inner_name; }
    friend bool operator==(const ldap_mapping&, const ldap_mapping&) = default;
};

// Listens while it has a mapping, and owns the sessions of its peers.
class ldap_server final : public serial {
public:
    ldap_server(const serial& module, ldap_store& store, ldap_transports& transports);
    ~ldap_server() override;

    // Sessions end when their mapping changes: their clients must bind again, with the new
    // password.
    void map(const serial* sender, const ldap_event_server_map_dn& e);

    // ---- For its sessions
    // Returns null if the login is refused.
    const ldap_mapping* admit(std::string_view dn, std::string_view password) const;
    naming_context& context_of(const ldap_mapping& mapping) const;

private:
    struct listener {
        serial_ptr<socket_provider> provider;
        uint16_t port;
        serial_ptr<socket> open_socket;
    };

    void serial_event(serial* sender, event& e) override;
    void listen(listener& at);
    void stop_listening(listener& at);
    void return_to_provider(listener& at);
    void accept(const listener& at);

    ldap_store& store_;
    ldap_transports& transports_;
    std::array<listener, 2> listeners_;
    std::list<listener> cancelled_; // wait until their sockets confirm the cancellation
    std::map<const serial*, ldap_mapping> mappings_; // by the senders of the mappings
    unauthenticated_peers unauthenticated_;          // sessions that aren't bound
    std::map<const serial*, std::unique_ptr<ldap_session>> sessions_;
};

} // namespace tarv_os
