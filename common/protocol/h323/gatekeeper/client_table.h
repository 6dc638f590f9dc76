// The endpoints known to a gatekeeper, with an index for each way to find them.
#pragma once

#include "common/protocol/h323/gatekeeper/h323_ras_client.h"

#include <map>
#include <set>
#include <unordered_map>

namespace tarv_os {

// Owns the clients. Only this class changes their `identity`.
class client_table {
public:
    explicit client_table(h323_ras& gatekeeper) : gatekeeper_(gatekeeper) {}

    h323_ras_client& create(const ras_path& path);
    // Another client that was known at the new address loses its port.
    void move(h323_ras_client& client, const ras_path& to);
    void assign(h323_ras_client& client, h323_gk_user& owner, h323_signaling* signaling,
                context_t reference);
    // The connection is for calls to the client.
    void attach(h323_ras_client& client, context_t connection);
    void assign_identifier(h323_ras_client& client);
    // Removes the client from the indexes by identifier and by reference.
    void unindex_registration(const h323_ras_client& client);
    void unindex(h323_ras_client& client); // the client is then found only by its number
    void destroy(h323_ras_client& client);

    h323_ras_client* find(context_t number) const;
    h323_ras_client* find(const transport_address& address, bool over_connection) const;
    // Lookups by endpoint identifier or by reference find only registered clients. `whose` is the
    // owner or the signaling to which the reference belongs.
    h323_ras_client* find(std::u16string_view identifier) const;
    h323_ras_client* find(const serial& whose, context_t reference) const;
    h323_ras_client* first_through(context_t connection) const;

    std::vector<context_t> numbers() const; // numbers of all clients, the oldest first

private:
    struct entry {
        client_identity identity;
        std::array<const serial*, 2> indexed_by{}; // owner and signaling, even if deleted since
        std::unique_ptr<h323_ras_client> client;
    };
    using address_key = std::pair<bool, transport_address>;
    using reference_key = std::pair<const serial*, context_t>;
    static address_key key_of(const ras_path& path) { return {path.has_connection(), path.remote}; }
    entry& entry_of(const h323_ras_client& client) { return clients_.at(client.identity.number); }
    void index_path(h323_ras_client& client);
    void unindex_path(const h323_ras_client& client);
    void unindex_reference(const h323_ras_client& client);

    h323_ras& gatekeeper_;
    context_t last_number_ = 0;
    std::unordered_map<context_t, entry> clients_;
    std::map<address_key, h323_ras_client*> by_address_; // without clients that have no port
    std::unordered_map<uint32_t, h323_ras_client*> by_identifier_;
    std::map<reference_key, h323_ras_client*> by_reference_;
    std::set<std::pair<context_t, context_t>> by_connection_; // numbers of connection and client
};

} // namespace tarv_os
