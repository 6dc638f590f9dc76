#include "common/protocol/h323/gatekeeper/client_table.h"

#include "common/lib/str.h"
#include "common/protocol/h323/gatekeeper/h323_gk_user.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

// An endpoint identifier has eight hexadecimal digits.
static std::optional<uint32_t> identifier_number(std::u16string_view identifier) {
    size_t end = 0;
    const uint32_t number = str::to_unsigned(str::ucs2_to_latin1(identifier), 16, &end);
    return identifier.size() == 8 && end == 8 ? std::optional(number) : std::nullopt;
}

static h323_ras_client* found_in(const auto& index, const auto& key) {
    const auto place = index.find(key);
    return place == index.end() ? nullptr : place->second;
}

static void erase_from(auto& index, const auto& key, const h323_ras_client& client) {
    if (found_in(index, key) == &client)
        index.erase(key);
}

// ---- Changes

h323_ras_client& client_table::create(const ras_path& path) {
    entry& made = clients_[++last_number_];
    made.identity = {.number = last_number_, .path = path};
    made.client = std::make_unique<h323_ras_client>(gatekeeper_, made.identity);
    index_path(*made.client);
    return *made.client;
}

void client_table::index_path(h323_ras_client& client) {
    const ras_path& path = client.identity.path;
    if (path.remote.port)
        by_address_[key_of(path)] = &client;
    if (path.connection)
        by_connection_.emplace(path.connection, client.identity.number);
}

void client_table::unindex_path(const h323_ras_client& client) {
    const ras_path& path = client.identity.path;
    erase_from(by_address_, key_of(path), client);
    by_connection_.erase({path.connection, client.identity.number});
}

void client_table::move(h323_ras_client& client, const ras_path& to) {
    unindex_path(client);
    if (const h323_ras_client* other = found_in(by_address_, key_of(to)))
        entry_of(*other).identity.path.remote.port = 0;
    entry_of(client).identity.path = to;
    index_path(client);
}

void client_table::attach(h323_ras_client& client, context_t connection) {
    entry_of(client).identity.attached = connection;
}

void client_table::assign(h323_ras_client& client, h323_gk_user& owner, h323_signaling* signaling,
                          context_t reference) {
    unindex_reference(client);
    client.remove();
    owner.clients().put_tail(client);
    entry& known = entry_of(client);
    known.identity.owner = &owner;
    known.identity.signaling = signaling;
    known.identity.reference = reference;
    known.indexed_by = {&owner, signaling};
    for (const serial* whose : known.indexed_by)
        if (whose)
            by_reference_[{whose, reference}] = &client;
}

void client_table::unindex_reference(const h323_ras_client& client) {
    for (const serial* whose : entry_of(client).indexed_by)
        erase_from(by_reference_, reference_key{whose, client.identity.reference}, client);
}

// Two gatekeeper users may choose the same reference, so a client's identifier may differ from its
// reference.
void client_table::assign_identifier(h323_ras_client& client) {
    auto number = static_cast<uint32_t>(client.identity.reference);
    while (!by_identifier_.emplace(number, &client).second)
        ++number;
    entry_of(client).identity.identifier = ucs2_text::from_utf8(lib_string("%08x", number));
}

void client_table::unindex_registration(const h323_ras_client& client) {
    unindex_reference(client);
    if (const auto number = identifier_number(client.identity.identifier))
        erase_from(by_identifier_, *number, client);
}

void client_table::unindex(h323_ras_client& client) {
    unindex_registration(client);
    unindex_path(client);
    client.remove();
}

void client_table::destroy(h323_ras_client& client) {
    unindex(client);
    clients_.extract(client.identity.number);
}

// ---- Finding

h323_ras_client* client_table::find(context_t number) const {
    const auto place = clients_.find(number);
    return place == clients_.end() ? nullptr : place->second.client.get();
}

h323_ras_client* client_table::find(const transport_address& address, bool over_connection) const {
    return found_in(by_address_, address_key{over_connection, address});
}

h323_ras_client* client_table::find(std::u16string_view identifier) const {
    const auto number = identifier_number(identifier);
    return number ? found_in(by_identifier_, *number) : nullptr;
}

// Checks the owner of the client that was found: a new gatekeeper user or signaling may have the
// memory address of a deleted one.
h323_ras_client* client_table::find(const serial& whose, context_t reference) const {
    h323_ras_client* client = found_in(by_reference_, reference_key{&whose, reference});
    const bool is_theirs = client && (client->identity.owner.get() == &whose ||
                                      client->identity.signaling.get() == &whose);
    return is_theirs && client->is_registered() ? client : nullptr;
}

h323_ras_client* client_table::first_through(context_t connection) const {
    const auto place = by_connection_.lower_bound({connection, 0});
    return place != by_connection_.end() && place->first == connection ? find(place->second)
                                                                       : nullptr;
}

std::vector<context_t> client_table::numbers() const {
    std::vector<context_t> all;
    for (const auto& [number, known] : clients_)
        all.push_back(number);
    std::ranges::sort(all);
    return all;
}

} // namespace tarv_os
