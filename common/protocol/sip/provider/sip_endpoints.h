// The endpoints of a port, and the indexes to find them.
#pragma once

#include "common/lib/list.h"
#include "common/lib/text_index.h"
#include "common/os/event.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_protocol.h"

#include <forward_list>

namespace tarv_os {

struct alias_entry;

// Data of a peer that are known before its first request has been read.
struct sip_new_client {
    text aor;
    uint16_t source_port = 0;
    text remote_cert_name;
    bool behind_nat = false;
};

// Owns the endpoints. Its functions are defined in endpoint/.
class sip_endpoints {
public:
    // The entries of an endpoint in the indexes.
    using index_entries = std::forward_list<text_index<sip_client>::entry>;

    explicit sip_endpoints(sip_port& port);
    ~sip_endpoints();

    const owning_list<sip_client>& all() const { return clients_; }
    sip_client& make(const sip_new_client& peer); // at the end of the list
    // Removes the endpoint from the indexes. It is deleted in the next turn of the event queue, so
    // that handlers that have ended their endpoint can return safely.
    void end(sip_client& client);
    void remove(sip_client& ended);
    // Call after a change of its contact, GRUU, address, aliases, state or handle.
    void update_indexes(sip_client& client);

    // ---- Registered endpoints

    // Each user of a registrar assigns its own handles, so the same handle may exist at two
    // interfaces.
    sip_client* find_registered(context_t handle, const sip_signaling* only_at = nullptr) const;
    // The first `most` endpoints that are registered under this address of record.
    std::vector<sip_client*> bindings_of(std::string_view aor, size_t most = SIZE_MAX) const;
    // Endpoints that are reached at this address, or have registered from it. Without an address:
    // all.
    std::vector<sip_client*> registered_at(const sip_socket_addr& at) const;

    // ---- Sender of a new request: the first match, or null

    // Also finds a GRUU, under which a phone that has moved is registered twice for a while.
    // Prefers an endpoint that has registered from `source`.
    sip_client* find_by_contact(std::string_view contact, const ip_addr& source = {}) const;
    sip_client* find_by_sender(const sip_socket_addr& at,
                               std::string_view aor) const; // unregistered
    sip_client* find_by_alias(const sip_socket_addr& at, const alias_entry& alias) const;

private:
    std::string sender_key(const sip_socket_addr& at, std::string_view aor) const;

    sip_port& port_;
    text_index<sip_client> by_contact_; // and by GRUU
    text_index<sip_client> by_sender_;  // address and AOR of those that aren't registered
    text_index<sip_client> by_alias_;   // with their address
    text_index<sip_client> by_handle_;  // those that are registered
    text_index<sip_client> by_aor_;     // the same
    text_index<sip_client> by_address_; // the same
    owning_list<sip_client> clients_;
    owning_list<sip_client> ended_;
};

} // namespace tarv_os
