// The session of an LDAP client.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/inet/unauthenticated_peers.h"
#include "common/protocol/ldap/directory/ldap_search.h"
#include "common/protocol/ldap/net/ldap_server.h"

namespace tarv_os {

// Asks its server to delete it, by SERIAL_CLOSE, when the connection ends or the client doesn't
// bind in time.
class ldap_session final : public serial, public unauthenticated_peer, ldap_link::user {
public:
    MEM_CLASS(ldap_session, "ldap_session")
    ldap_session(ldap_server& server, ldap_transports& transports);

    socket* open(socket_provider& provider) { return link_.open(provider, name()); }
    // True if the session is bound by this mapping, or isn't bound at all.
    bool may_stay_with(const ldap_mapping& mapping) const;
    void send_rest() { link_.send_rest(); }
    void end();

private:
    void serial_timeout(context_t) override { end(); }
    void on_message(ldap_message& message) override;
    void on_link_lost(uint32_t) override { end(); }

    uint32_t bind(const ldap_bind_request& request);
    void search(int32_t id, ldap_query query);
    text inner_base(const text& base) const;
    void send_entry(int32_t id, ldap_entry entry);

    ldap_server& server_;
    ldap_link link_;
    std::optional<ldap_mapping> bound_by_;
    std::map<int32_t, ldap_notification> notifications_; // by the id of their request
    p_timer bind_timer_;
};

} // namespace tarv_os
