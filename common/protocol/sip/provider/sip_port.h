// A transport with those who use it.
#pragma once

#include "common/lib/list.h"
#include "common/lib/text_index.h"
#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/provider/sip_cancelled_invites.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_transport.h"

#include <forward_list>

namespace tarv_os {

// Names a dialog. A tag that is empty is not tested.
struct sip_dialog_key {
    std::string_view call_id;
    std::string_view remote_tag, local_tag;

    sip_dialog_key swapped() const { return {call_id, local_tag, remote_tag}; }
};

// What is known of a peer before its first request has been read.
struct sip_new_client {
    text aor;
    uint16_t source_port = 0;
    text remote_cert_name;
    bool behind_nat = false;
};

// The places of an endpoint in the indexes of its port.
using sip_client_places = std::forward_list<text_index<sip_client>::entry>;

// Knows to whom a new request belongs. It owns its endpoints; interfaces and registrars are only
// listed, and it ends when the last of them has left.
class sip_port final : public sip_transport {
public:
    MEM_CLASS(sip_port, "sip_transport")

    sip_port(sip_provider& provider, const sip_transport_config& config);
    ~sip_port() override;

    sip_transaction_user* find_owner(const sip_new_request& request) override;

    sip_provider& provider;
    list<sip_signaling> interfaces;
    list<sip_registrar> registrars;

    // ---- Interfaces

    sip_signaling* find_sig_app(const sip_socket_addr& source, str::view request_uri,
                                sip_method method);
    bool find_active_sig_app() const; // there is one at which peers register

    // ---- Endpoints

    const owning_list<sip_client>& clients() const { return clients_; }
    sip_client& make_client(const sip_new_client& peer); // at the end of the list
    // Nobody finds it any more. It is deleted by the next turn of the queue, so that handlers which
    // have ended their endpoint can return safely.
    void end_client(sip_client& client);
    void delete_client(sip_client& ended);
    void drop_endpoints() override; // unregisters all
    // Its contact, GRUU, address, aliases, state or handle have changed.
    void refile(sip_client& client);
    // Each user of a registrar counts its handles for itself: its interface tells them apart.
    sip_client* find_registered(context_t registration_handle,
                                const sip_signaling* only_at = nullptr) const;
    // The first so many that are registered under that address of record.
    std::vector<sip_client*> bindings_of(std::string_view aor, size_t most = SIZE_MAX) const;
    // Those that are reached there or have registered from there; without an address all.
    std::vector<sip_client*> registered_at(const sip_socket_addr& at) const;

    // ---- Calls that are bound to its endpoints: in the order of these, then outgoing, incoming
    // and control calls. Each enters and leaves by itself.

    sip_call* find_call(const sip_dialog_key& dialog, const sip_client* only_of = nullptr) const;
    sip_cancelled_invites cancelled_invites;
    text_index<sip_call> calls_by_id;
    text_index<sip_inbound_subscription> subscriptions_by_id; // by Call-ID

private:
    void late_invite_response(const SIPMessage& response, const sip_destination& source) override {
        cancelled_invites.recv_final(response, source);
    }
    bool in_use() const override { return !interfaces.empty() || !registrars.empty(); }
    void update_users() override;
    void connection_lost(tsip_conn_ref connection) override;
    std::optional<proxy_domain> domain_of_proxy(std::string_view name) const override;

    sip_client* find_client_by_dialog(const SIPMessage& request) const;
    sip_transaction_user* find_notify_target(const SIPMessage& notify) const;
    sip_client* find_client_by_contact(const SIPMessage& request) const;
    sip_client* find_client_by_address(const sip_new_request& request) const;
    sip_client* find_client_by_alias(const sip_new_request& invite) const;
    std::string sender_key(const sip_socket_addr& at, std::string_view aor) const;

    text_index<sip_client> by_contact_; // and by GRUU
    text_index<sip_client> by_sender_;  // address and AOR of those that aren't registered
    text_index<sip_client> by_alias_;   // with their address
    text_index<sip_client> by_handle_;  // those that are registered
    text_index<sip_client> by_aor_;     // the same
    text_index<sip_client> by_address_; // the same
    owning_list<sip_client> clients_;
    owning_list<sip_client> ended_clients_;
};

} // namespace tarv_os
