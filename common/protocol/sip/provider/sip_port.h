// A transport together with its endpoints, registrars and interfaces.
#pragma once

#include "common/lib/list.h"
#include "common/lib/text_index.h"
#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/provider/sip_cancelled_invites.h"
#include "common/protocol/sip/provider/sip_endpoints.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_transport.h"

namespace tarv_os {

// Identifies a dialog. Empty tags aren't compared.
struct sip_dialog_key {
    std::string_view call_id;
    std::string_view remote_tag, local_tag;

    sip_dialog_key swapped() const { return {call_id, local_tag, remote_tag}; }
};

// Finds the owner of each new request. It owns the endpoints, but not the interfaces and
// registrars, and is deleted when the last of these has left.
class sip_port final : public sip_transport {
public:
    MEM_CLASS(sip_port, "sip_transport")

    sip_port(sip_provider& provider, const sip_transport_config& config);
    ~sip_port() override;

    sip_transaction_user* find_owner(const sip_new_request& request) override;
    bool is_from_unregistered(const sip_new_request& request) override;
    void drop_endpoints() override; // unregisters all endpoints

    sip_provider& provider;
    list<sip_signaling> interfaces;
    list<sip_registrar> registrars;

    // ---- Interfaces

    sip_signaling* find_sig_app(const sip_socket_addr& source, str::view request_uri,
                                sip_method method);
    bool find_active_sig_app() const; // true if an interface accepts registrations

    // ---- Calls of its endpoints: ordered by endpoint, then outgoing, incoming and control calls.
    // Calls add themselves to the index `calls_by_id`, and remove themselves.

    sip_call* find_call(const sip_dialog_key& dialog, const sip_client* only_of = nullptr) const;
    sip_cancelled_invites cancelled_invites;
    text_index<sip_call> calls_by_id;
    text_index<sip_inbound_subscription> subscriptions_by_id;

    // The endpoints must be destroyed before the indexes, which contain calls of these endpoints.
    sip_endpoints endpoints{*this};

private:
    bool is_follow_up(const SIPMessage& request) const override;
    bool is_played_again(const SIPMessage& request, uint64_t number) const override;
    void late_invite_response(const SIPMessage& response, const sip_destination& source) override;
    bool in_use() const override { return !interfaces.empty() || !registrars.empty(); }
    void update_users() override;
    void connection_lost(tsip_conn_ref connection) override;
    std::optional<proxy_domain> domain_of_proxy(std::string_view name) const override;

    sip_client* find_client_by_dialog(const SIPMessage& request) const;
    sip_transaction_user* find_notify_target(const SIPMessage& notify) const;
    sip_client* find_client_by_contact(const SIPMessage& request, const ip_addr& source = {}) const;
    sip_client* find_client_with_new_contact(const sip_new_request& request) const;
    sip_client* find_client_by_address(const sip_new_request& request) const;
    sip_client* find_client_by_alias(const sip_new_request& request) const;
};

} // namespace tarv_os
