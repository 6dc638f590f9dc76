#include "common/protocol/ldap/net/ldap_server.h"

#include "common/lib/crypto/hmac.h"
#include "common/protocol/ldap/directory/ldap_dn.h"
#include "common/protocol/ldap/ldap_api.h"
#include "common/protocol/ldap/net/ldap_session.h"

namespace tarv_os {

ldap_server::ldap_server(const serial& module, ldap_store& store, ldap_transports& transports)
    : serial(module, "LDAP-SERVER", module.level()), store_(store),
      transports_(transports), listeners_{{{transports.tcp, ldap_port},
                                           {transports.tls, ldap_tls_port}}},
      unauthenticated_([](unauthenticated_peer& one) { static_cast<ldap_session&>(one).end(); }) {}

ldap_server::~ldap_server() {
    for (listener& each : listeners_)
        stop_listening(each);
    for (listener& each : cancelled_)
        return_to_provider(each);
}

// ---- Mappings

void ldap_server::map(const serial* sender, const ldap_event_server_map_dn& e) {
    if (e.user.empty() || e.password.empty())
        mappings_.erase(sender);
    else
        mappings_[sender] = {ldap_context_name(e.outer_name), ldap_context_name(e.inner_name),
                             e.user.c_str(), e.password.c_str()};

    std::erase_if(sessions_, [&](const auto& each) {
        const bool stays = std::ranges::any_of(mappings_, [&](const auto& mapping) {
            return each.second->may_stay_with(mapping.second);
        });
        if (!stays)
            each.second->send_rest(); // a PBX tells its slaves its new password by replication
        return !stays;
    });
    for (listener& each : listeners_) {
        if (mappings_.empty())
            stop_listening(each);
        else
            listen(each);
    }
}

const ldap_mapping* ldap_server::admit(std::string_view dn, std::string_view password) const {
    const auto names = ldap_split_dn(dn);
    if (!names || names->size() != 2)
        return nullptr;
    // Several PBXs may share a System Name and a password. Prefer the one whose inner name was
    // given: that is unique.
    const ldap_mapping* found = nullptr;
    for (const auto& [sender, mapping] : mappings_)
        if (mapping.user == names->front() && mapping.has_name(names->back()) &&
            same_secret(mapping.password, password) &&
            (!found || mapping.inner_name == names->back()))
            found = &mapping;
    return found;
}

naming_context& ldap_server::context_of(const ldap_mapping& mapping) const {
    return store_.context(mapping.inner_name);
}

// ---- Listening

void ldap_server::listen(listener& at) {
    if (at.open_socket || !at.provider)
        return;
    at.open_socket = at.provider->create_socket(socket_type::stream, 0, *this, 0, name(), false);
    if (!at.open_socket)
        return;
    send(*at.open_socket, socket_event_bind{.port = at.port});
    send(*at.open_socket, socket_event_listen{});
}

void ldap_server::stop_listening(listener& at) {
    socket* closing = at.open_socket.take();
    if (!closing)
        return;
    send(*closing, socket_event_listen_cancel{});
    cancelled_.push_back({at.provider, at.port, closing});
}

void ldap_server::return_to_provider(listener& at) {
    if (socket* closing = at.open_socket.take())
        send(at.provider.get(), serial_event_close{closing});
}

void ldap_server::accept(const listener& at) {
    auto session = std::make_unique<ldap_session>(*this, transports_);
    socket* accepted = session->open(*at.provider);
    send(*at.open_socket, socket_event_accept{.socket = accepted});
    if (!accepted)
        return;
    unauthenticated_.add(*session);
    const serial* key = session.get();
    sessions_[key] = std::move(session);
}

void ldap_server::serial_event(serial* sender, event& e) {
    if (const auto* close = e.as<serial_event_close>())
        sessions_.erase(close->closing);
    for (listener& each : listeners_) {
        if (!each.open_socket || sender != each.open_socket.get())
            continue;
        if (e.is<socket_event_listen_result>())
            accept(each);
        else if (e.is<socket_event_shutdown>())
            return_to_provider(each);
    }
    if (!e.is<socket_event_listen_cancel_complete, socket_event_shutdown>())
        return;
    for (listener& each : cancelled_)
        if (sender == each.open_socket.get())
            return_to_provider(each);
    cancelled_.remove_if([](const listener& each) { return !each.open_socket; });
}

} // namespace tarv_os
