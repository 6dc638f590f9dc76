#include "common/protocol/tls/tls_socket_provider.h"

#include "common/os/debug.h"
#include "common/protocol/tls/tls_socket.h"

#include <algorithm>

namespace tarv_os {

static const char* word_at(arguments args, size_t i) {
    return i < args.size() ? args[i] : nullptr;
}

tls_socket_provider::tls_socket_provider(arguments args)
    : module_entity(args[0]), socket_provider("TLS", *this),
      handshaking_peers([](unauthenticated_peer& one) { static_cast<tls_socket&>(one).drop(); }),
      tcp_(modman::find_interface<socket_provider>(word_at(args, 2))),
      certificates_(modman::find_interface<certificate_manager>(word_at(args, 3))),
      log_receiver_(modman::find_serial(word_at(args, 4))),
      sessions_(std::make_unique<tls_session_cache>()) {
    configure(args);
    if (certificates_)
        send(*modman::find_serial(args[3]), certificate_event_subscribe{.subscriber = this});
}

tls_socket_provider::~tls_socket_provider() = default;

bool tls_socket_provider::configure(arguments args) {
    parse(args);
    trace = trace_;
    return true;
}

socket* tls_socket_provider::create_socket(socket_type type, uint32_t options, serial& user,
                                           context_t context, const char* name, bool trace) {
    if (type != socket_type::stream)
        assertion_failed("Unsupported socket type for TLS");
    if (!tcp_)
        return nullptr;
    if (no_renegotiation_)
        options |= socket_option::tls_no_renegotiation;
    auto made = std::make_unique<tls_socket>(*this, options, name, trace || trace_);
    made->bind(user, context);
    tls_socket* const socket = made.get();
    sockets_.emplace(socket, std::move(made));
    return socket;
}

socket_provider& tls_socket_provider::get_ip_provider() {
    return tcp_ ? tcp_->get_ip_provider() : *this;
}

void tls_socket_provider::serial_event(serial* sender, event& e) {
    if (answer(*sender, e))
        return;
    if (const auto* close = e.as<serial_event_close>()) {
        const auto found = sockets_.find(close->closing);
        if (found == sockets_.end())
            return;
        if (found->second->is_closed())
            sockets_.erase(found);
        else if (!found->second->user())
            found->second->abandon();
    } else if (std::ranges::count(certificate_event_subscribe::changed, e.number())) {
        sessions_->clear();
    } else if (tcp_ && e.is<socket_event_addr_check_local, socket_event_addr_check_private,
                            socket_event_addr_check_local_host, socket_event_get_local_addr>()) {
        ask(*tcp_, e);
    }
}

// ---- Sessions

static tls_endpoints ends_of(const socket& socket, const tls_context& context) {
    return {context.role(),     socket.local_addr,  socket.local_port,
            socket.remote_addr, socket.remote_port, context.domain};
}

bool tls_socket_provider::load_session(const socket& socket, byte_view id, tls_context& into) {
    constexpr uint32_t lenient =
        socket_option::tls_unchecked | socket_option::tls_connect_untrusted;
    const bool mutual =
        into.role() == tls_role::server && socket.options & socket_option::tls_mutual;
    const bool checks = (into.role() == tls_role::client || mutual) && !(socket.options & lenient);
    const auto which = checks ? tls_session_cache::peers::trusted : tls_session_cache::peers::all;
    const auto* found = sessions_->find(ends_of(socket, into), id, which);
    // Scripts expect that a client asks for the date twice: before it knows the ID, and after.
    if (found && id.empty()) {
        const octets known_id = found->session.id; // a copy, because the session may expire now
        found = sessions_->find(ends_of(socket, into), known_id, which);
    }
    if (!found || (mutual && !found->peer.common_name))
        return false;
    into.set_saved_session(found->session);
    into.peer = found->peer;
    return true;
}

void tls_socket_provider::store_session(const socket& socket, const tls_context& from) {
    if (from.session_id().empty())
        return;
    auto made = std::make_unique<tls_session_cache_item>();
    made->created = static_cast<uint32_t>(kernel::get_date());
    made->ends = ends_of(socket, from);
    made->session = {from.session_id(), from.secrets.master()};
    made->peer = from.peer;
    sessions_->add(std::move(made));
}

void tls_socket_provider::forget_session(const socket& socket, const tls_context& context) {
    if (!context.session_id().empty())
        sessions_->remove(ends_of(socket, context), context.session_id());
}

static module_of<tls_socket_provider> tls_socket_provider_kind("tls");

} // namespace tarv_os
