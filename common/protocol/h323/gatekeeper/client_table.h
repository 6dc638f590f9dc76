// The endpoints that a gatekeeper knows, by all that they are looked for.
#pragma once

#include "common/protocol/h323/gatekeeper/h323_ras_client.h"

#include <map>
#include <set>
#include <unordered_map>

namespace tarv_os {

// Owns them, and alone changes the place of each.
class client_table {
public:
    explicit client_table(h323_ras& gatekeeper) : gatekeeper_(gatekeeper) {}

    h323_ras_client& create(const ras_path& path);
    void move(h323_ras_client& client, const ras_path& to); // who was there has no port any more
    void assign(h323_ras_client& client, h323_gk_user& owner, h323_signaling* signaling,
                context_t reference);
    void attach(h323_ras_client& client, context_t connection); // by which it is called
    void enrol(h323_ras_client& client);                        // it gets its identifier
    void withdraw(const h323_ras_client& client); // from then on that and the reference find nobody
    void forget(h323_ras_client& client);         // only its number finds it
    void destroy(h323_ras_client& client);

    h323_ras_client* find(context_t number) const;
    h323_ras_client* find(const transport_address& address, bool over_connection) const;
    // These find only who is registered. A reference counts with its owner or its signaling.
    h323_ras_client* find(std::u16string_view identifier) const;
    h323_ras_client* find(const serial& whose, context_t reference) const;
    h323_ras_client* first_through(context_t connection) const;

    std::vector<context_t> numbers() const; // of all, the oldest first

private:
    struct entry {
        client_place place;
        std::array<const serial*, 2> indexed_by{}; // owner and signaling, also when they are gone
        std::unique_ptr<h323_ras_client> client;
    };
    using address_key = std::pair<bool, transport_address>;
    using reference_key = std::pair<const serial*, context_t>;
    static address_key key_of(const ras_path& path) { return {path.connection != 0, path.remote}; }
    entry& entry_of(const h323_ras_client& client) { return clients_.at(client.place.number); }
    void index_path(h323_ras_client& client);
    void unindex_path(const h323_ras_client& client);
    void unindex_reference(const h323_ras_client& client);

    h323_ras& gatekeeper_;
    context_t last_number_ = 0;
    std::unordered_map<context_t, entry> clients_;
    std::map<address_key, h323_ras_client*> by_address_; // not those without a port
    std::unordered_map<uint32_t, h323_ras_client*> by_identifier_;
    std::map<reference_key, h323_ras_client*> by_reference_;
    std::set<std::pair<context_t, context_t>> by_connection_; // its number, then the client's
};

} // namespace tarv_os
