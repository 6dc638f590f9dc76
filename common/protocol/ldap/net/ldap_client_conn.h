// A connection to an LDAP server on the network.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/ldap/ldap_api.h"
#include "common/protocol/ldap/net/ldap_link.h"

#include <map>

namespace tarv_os {

// Connects at its first request. It supports binding and searching, but no writing.
class ldap_client_conn final : public ldap_conn, ldap_link::user {
public:
    MEM_CLASS(ldap_client_conn, "ldap_client_conn")
    ldap_client_conn(const serial& service, ldap_transports& transports,
                     const ldap_conn_config& config);

private:
    struct request {
        ldap_operation operation;
        context_t context = 0;
        bool notification = false; // a notification search, which never completes
        uint32_t size_limit = 0;
        std::vector<ldap_entry> entries;
    };

    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t) override { disconnect(ldap_result::unavailable); }
    void on_bind(ldap_event_bind& e);
    void on_unbind(ldap_event_unbind& e);
    void on_search(ldap_event_search& e);
    template <class Request, class Result>
    void refuse(Request& e);

    void on_message(ldap_message& message) override;
    void on_link_lost(uint32_t reason) override { disconnect(reason); }
    void on_entry(request& search, ldap_entry entry);
    void on_response(request done, const ldap_response& response);

    void send_request(request what, ldap_message message);
    void connect(); // leaves the link closed if there is no socket
    void watch_server();
    void disconnect(uint32_t reason);

    const serial_ptr<socket_provider> provider_;
    const ip_addr addr_;
    const uint16_t port_;
    ldap_link link_;
    std::map<int32_t, request> requests_; // by message id
    int32_t last_id_ = 0;
    p_timer response_timer_{*this};
    bool awaits_response_ = false;
    bool disconnected_ = false;
};

} // namespace tarv_os
