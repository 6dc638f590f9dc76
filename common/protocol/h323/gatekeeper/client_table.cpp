#include "common/protocol/h323/gatekeeper/client_table.h"

#include "common/lib/str.h"
#include "common/protocol/h323/gatekeeper/h323_gk_user.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

// Eight hexadecimal digits.
static std::optional<uint32_t> identifier_number(std::u16string_view identifier) {
    size_t end = 0;
    const uint32_t number = str::to_unsigned(str::ucs2_to_latin1(identifier), 16, &end);
    return identifier.size() == 8 && end == 8 ? std::optional(number) : std::nullopt;
}

static h323_ras_client* found_in(const auto& index, const auto& key) {
    const auto place = index.find(key);
    return place == index.end() ? nullptr : std::to_address(place->second);
}

static void erase_from(auto& index, const auto& key, const h323_ras_client& client) {
    if (found_in(index, key) == &client)
        index.erase(key);
}

// ---- Changes

h323_ras_client& client_table::create(const ras_path& path) {
    std::unique_ptr<h323_ras_client>& made = clients_[++last_number_];
    made = std::make_unique<h323_ras_client>(gatekeeper_, last_number_, path);
    index_path(*made);
    return *made;
}

void client_table::index_path(h323_ras_client& client) {
    if (client.path_.remote.port)
        by_address_[key_of(client.path_)] = &client;
    if (client.path_.connection)
        by_connection_.emplace(client.path_.connection, client.number);
}

void client_table::unindex_path(h323_ras_client& client) {
    erase_from(by_address_, key_of(client.path_), client);
    by_connection_.erase({client.path_.connection, client.number});
}

void client_table::move(h323_ras_client& client, const ras_path& to) {
    unindex_path(client);
    if (h323_ras_client* other = found_in(by_address_, key_of(to)))
        other->path_.remote.port = 0;
    client.path_ = to;
    index_path(client);
}

void client_table::assign(h323_ras_client& client, h323_gk_user& owner, h323_signaling* signaling,
                          context_t reference) {
    unindex_reference(client);
    client.remove();
    owner.clients().put_tail(client);
    client.owner_ = &owner;
    client.signaling_ = signaling;
    client.reference_ = reference;
    client.indexed_by_ = {&owner, signaling};
    for (const serial* whose : client.indexed_by_)
        if (whose)
            by_reference_[{whose, reference}] = &client;
}

void client_table::unindex_reference(h323_ras_client& client) {
    for (const serial* whose : client.indexed_by_)
        erase_from(by_reference_, reference_key{whose, client.reference_}, client);
}

// Two users may choose the same reference.
void client_table::enrol(h323_ras_client& client) {
    auto number = static_cast<uint32_t>(client.reference_);
    while (!by_identifier_.emplace(number, &client).second)
        ++number;
    client.identifier_ = ucs2_text::from_utf8(lib_string("%08x", number));
}

void client_table::withdraw(h323_ras_client& client) {
    unindex_reference(client);
    if (const auto number = identifier_number(client.identifier_))
        erase_from(by_identifier_, *number, client);
}

void client_table::forget(h323_ras_client& client) {
    withdraw(client);
    unindex_path(client);
    client.remove();
}

void client_table::destroy(h323_ras_client& client) {
    forget(client);
    clients_.extract(client.number);
}

// ---- Finding

h323_ras_client* client_table::find(context_t number) const {
    return found_in(clients_, number);
}

h323_ras_client* client_table::find(const transport_address& address, bool over_connection) const {
    return found_in(by_address_, address_key{over_connection, address});
}

h323_ras_client* client_table::find(std::u16string_view identifier) const {
    const auto number = identifier_number(identifier);
    return number ? found_in(by_identifier_, *number) : nullptr;
}

// A new user or signaling may lie where one was that is gone.
h323_ras_client* client_table::find(const serial& whose, context_t reference) const {
    h323_ras_client* client = found_in(by_reference_, reference_key{&whose, reference});
    const bool is_theirs =
        client && (client->owner_.get() == &whose || client->signaling_.get() == &whose);
    return is_theirs && client->is_registered() ? client : nullptr;
}

h323_ras_client* client_table::first_through(context_t connection) const {
    const auto place = by_connection_.lower_bound({connection, 0});
    return place != by_connection_.end() && place->first == connection ? find(place->second)
                                                                       : nullptr;
}

std::vector<context_t> client_table::numbers() const {
    std::vector<context_t> all;
    for (const auto& [number, client] : clients_)
        all.push_back(number);
    std::ranges::sort(all);
    return all;
}

} // namespace tarv_os
