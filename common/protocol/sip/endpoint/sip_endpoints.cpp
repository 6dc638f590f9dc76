#include "common/protocol/sip/provider/sip_endpoints.h"

#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

sip_endpoints::sip_endpoints(sip_port& port) : port_(port) {}

sip_endpoints::~sip_endpoints() = default;

// ---- The keys of the indexes

// Texts that differ only in letter case have the same key.
static std::string caseless_key(std::string_view text) {
    constexpr char32_t beyond_ascii = 0x80;
    std::string key;
    while (!text.empty()) {
        const char32_t character = str::utf8_next(text);
        if (character < beyond_ascii)
            key += static_cast<char>(character);
        else
            key += lib_string("\xff%x;", static_cast<uint32_t>(character));
    }
    return key;
}

static std::string contact_key(std::string_view uri, std::string_view user = {}) {
    constexpr size_t limit = 255;
    std::string key = caseless_key(uri.substr(0, limit));
    if (!key.empty() && !user.empty())
        key += '\n' + caseless_key(user);
    return key;
}

static std::string address_key(const ip_addr& addr, uint16_t port) {
    return std::string(addr.bytes.begin(), addr.bytes.end()) + std::to_string(port) + ' ';
}

static std::string alias_key(const sip_socket_addr& at, const alias_entry& alias) {
    return address_key(at.addr, at.port) + lib_string("%u ", alias.type) + alias.value;
}

// The source port is ignored over TCP, because each connection has another one.
std::string sip_endpoints::sender_key(const sip_socket_addr& at, std::string_view aor) const {
    return address_key(at.addr, port_.reliable() ? 0 : at.port) + caseless_key(aor);
}

// ---- Lifetime

sip_client& sip_endpoints::make(const sip_new_client& peer) {
    port_.provider.note("allocate_client(%s) behind_nat=%u remote_cert_name=%s ...", peer.aor,
                        peer.behind_nat, peer.remote_cert_name);
    return clients_.put_tail(std::make_unique<sip_client>(port_, peer));
}

void sip_endpoints::end(sip_client& client) {
    std::unique_ptr<sip_client> ended = clients_.remove(client);
    if (!ended)
        return;
    client.index_entries_.clear();
    ended_.put_tail(std::move(ended));
    client.send(port_.provider, serial_event_close{.closing = &client});
}

void sip_endpoints::remove(sip_client& ended) {
    ended_.remove(ended);
}

// ---- Indexes

void sip_endpoints::update_indexes(sip_client& client) {
    client.index_entries_.clear();
    if (client.ended())
        return;
    const auto file = [&](text_index<sip_client>& index, std::string key) {
        client.index_entries_.emplace_front().file(index, std::move(key), client.rank, client);
    };
    const text &contact = client.registration.contact(), &gruu = client.registration.gruu();
    for (const std::string_view uri : {sip_get_uri(contact), sip_get_uri(gruu), gruu.view()})
        if (!uri.empty()) {
            file(by_contact_, contact_key(uri));
            file(by_contact_, contact_key(uri, SIP_URI(client.aor).user));
        }
    if (client.registered()) {
        file(by_handle_, std::to_string(client.registration.handle()));
        file(by_aor_, caseless_key(client.aor));
        file(by_address_, lib_string("%H", client.remote().addr.bytes));
        if (const ip_addr& source = client.registration.source().addr;
            source != client.remote().addr)
            file(by_address_, lib_string("%H", source.bytes));
    }
    if (!client.admission.trusts_remote_address())
        return;
    if (!client.registered())
        file(by_sender_, sender_key(client.remote(), client.aor));
    for (const alias_entry& alias : alias_list_entries(client.registration.aliases()))
        file(by_alias_, alias_key(client.remote(), alias));
}

std::vector<sip_client*> sip_endpoints::bindings_of(std::string_view aor, size_t most) const {
    std::vector<sip_client*> found;
    for (sip_client& binding : by_aor_.find(caseless_key(aor))) {
        if (found.size() == most)
            break;
        found.push_back(&binding);
    }
    return found;
}

std::vector<sip_client*> sip_endpoints::registered_at(const sip_socket_addr& at) const {
    std::vector<sip_client*> found;
    if (ip_addr_is_any(at.addr)) {
        for (sip_client& client : clients_)
            if (client.registered())
                found.push_back(&client);
        return found;
    }
    for (sip_client& client : by_address_.find(lib_string("%H", at.addr.bytes)))
        if (client.registered() && (client.matches_addr(at) || client.registration.source() == at))
            found.push_back(&client);
    return found;
}

sip_client* sip_endpoints::find_registered(context_t handle, const sip_signaling* only_at) const {
    if (!handle)
        return nullptr;
    for (sip_client& client : by_handle_.find(std::to_string(handle)))
        if (!only_at || client.sig_app == only_at)
            return &client;
    return nullptr;
}

sip_client* sip_endpoints::find_by_contact(std::string_view contact, const ip_addr& source,
                                           std::string_view user) const {
    // The GRUUs of a user's phones differ only in their parameters.
    for (const std::string_view uri : {contact, sip_get_uri(contact)}) {
        const std::string key = contact_key(uri, user);
        for (sip_client& client : by_contact_.find(key))
            if (client.registration.source().addr == source)
                return &client;
        if (sip_client* elsewhere = by_contact_.first(key))
            return elsewhere;
    }
    return nullptr;
}

sip_client* sip_endpoints::find_by_sender(const sip_socket_addr& at, std::string_view aor) const {
    return by_sender_.first(sender_key(at, aor));
}

sip_client* sip_endpoints::find_by_alias(const sip_socket_addr& at,
                                         const alias_entry& alias) const {
    return by_alias_.first(alias_key(at, alias));
}

} // namespace tarv_os
