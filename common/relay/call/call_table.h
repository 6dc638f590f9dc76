// The calls of a relay, and the ways to find one.
#pragma once

#include "common/relay/call/relay_entity.h"

namespace tarv_os {

// Owns the relayed calls. Also owns their media relays, which may outlive a call because their
// channels take time to close.
class call_table {
public:
    relay_entity& create(relay_context& relay, relay_entity::use kind);
    void remove(relay_entity& entity);
    void remove_all();

    // Returns the oldest first. The pointers stay valid until the current event is handled, even if
    // calls end meanwhile.
    std::vector<relay_entity*> all() const;
    // Returns null if there is none, as do the functions below.
    relay_entity* find(context_t number) const;

    // Finds the leg whose call or channel has that context, or has sent an event with it.
    relay_connector* find_leg(context_t context) const;
    relay_connector* find_leg(context_t context, const serial* sender) const;
    void add_connection(leg_connection& connection) {
        connections_[connection.context] = &connection;
    }
    void remove_connection(const leg_connection& connection) {
        connections_.erase(connection.context);
    }

    relay_call_index& index() { return index_; } // calls add themselves to this index
    auto with_conference_id(const guid& id) const {
        return index_.by_conference.find(relay_call_index::key_of(id));
    }
    auto with_transfer_id(uint32_t id) const {
        return index_.by_transfer.find(relay_call_index::key_of(id));
    }
    relay_entity* path_partner(const relay_entity& of, uint32_t path) const;
    relay_entity* music_source(const id8& interface) const {
        return index_.by_music.first(relay_call_index::key_of(interface));
    }

    context_t begin_lookup(relay_entity& of); // returns the context for a new DNS query
    relay_entity* end_lookup(context_t number);

    template <class Helper>
    Helper& add_helper(std::unique_ptr<Helper> helper) {
        Helper& added = *helper;
        helpers_[&added] = std::move(helper);
        return added;
    }
    void remove_helper(const serial* closing) { helpers_.erase(closing); }

private:
    relay_call_index index_;
    std::map<context_t, leg_connection*> connections_;
    std::map<context_t, call_link<relay_entity>> lookups_;
    std::map<const serial*, std::unique_ptr<serial>> helpers_;
    std::map<context_t, std::unique_ptr<relay_entity>> calls_;
};

} // namespace tarv_os
