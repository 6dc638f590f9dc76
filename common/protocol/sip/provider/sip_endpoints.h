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

// Facts about a peer that are known before its first request is read.
struct sip_new_client {
    text aor;
    uint16_t source_port = 0;
    text remote_cert_name;
    bool behind_nat = false;
};

// Owns the endpoints of a port. Its functions are defined in endpoint/.
class sip_endpoints {
public:
    // All index entries of one endpoint.
    using index_entries = std::forward_list<text_index<sip_client>::entry>;

    explicit sip_endpoints(sip_port& port);
    ~sip_endpoints();

    const owning_list<sip_client>& all() const { return clients_; }
    sip_client& make(const sip_new_client& peer); // creates an endpoint and appends it to the list
    // Removes the endpoint from the list and the indexes. It is deleted with the next event, so
    // that handlers that have ended their own endpoint can return safely.
    void end(sip_client& client);
    void remove(sip_client& ended);
    // Must be called when the contact, GRUU, address, aliases, state or handle of an endpoint has
    // changed.
    void update_indexes(sip_client& client);

    // ---- Registered endpoints

    // Finds a registered endpoint by its handle. Users of different registrars may assign the same
    // handle, so the interface can be given, too.
    sip_client* find_registered(context_t handle, const sip_signaling* only_at = nullptr) const;
    // Returns up to `most` endpoints that are registered under this address of record.
    std::vector<sip_client*> bindings_of(std::string_view aor, size_t most = SIZE_MAX) const;
    // Returns the endpoints whose requests come from, or go to, this address. An unspecified
    // address returns all.
    std::vector<sip_client*> registered_at(const sip_socket_addr& at) const;

    // ---- Sender of a new request: the first match, or null

    // Finds an endpoint by Contact or GRUU. A gateway may register several users with one Contact,
    // so the user can be given, too. A phone that has moved may be registered twice with the same
    // GRUU; then the registration that came from `source` is preferred.
    sip_client* find_by_contact(std::string_view contact, const ip_addr& source,
                                std::string_view user = {}) const;
    sip_client* find_by_sender(const sip_socket_addr& at,
                               std::string_view aor) const; // finds unregistered endpoints only
    sip_client* find_by_alias(const sip_socket_addr& at, const alias_entry& alias) const;

private:
    std::string sender_key(const sip_socket_addr& at, std::string_view aor) const;

    sip_port& port_;
    text_index<sip_client> by_contact_; // finds endpoints by Contact and by GRUU
    text_index<sip_client> by_sender_;  // finds unregistered endpoints by address and AOR
    text_index<sip_client> by_alias_;   // finds endpoints by address and alias
    text_index<sip_client> by_handle_;  // finds registered endpoints by handle
    text_index<sip_client> by_aor_;     // finds registered endpoints by AOR
    text_index<sip_client> by_address_; // finds registered endpoints by address
    owning_list<sip_client> clients_;
    owning_list<sip_client> ended_;
};

} // namespace tarv_os
