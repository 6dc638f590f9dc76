// Where the requests of a dialog go.
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_headers_routing.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/provider/sip_name_lookup.h"

namespace tarv_os {

static const char* routing_name(sip_routing routing) {
    return routing == sip_routing::strict  ? "Strict"
           : routing == sip_routing::loose ? "Loose"
                                           : "No";
}

void sip_call::process_routing(const SIPMessage& message, const sip_transaction& came_by) {
    const sip_routing routing = dialog.take_routes(message);
    if (routing == sip_routing::unknown)
        return;
    note("sip_call::process_routing(0x%X) %s routing; remote_target_uri=%s", call_number,
         routing_name(routing), dialog.target());

    const sip_route_set& routes = dialog.routes();
    if (client_ && client_->registered() && client_->behind_nat) {
        note("sip_call::process_routing(0x%X) Registered client behind NAT: %#a:%u", call_number,
             came_by.source_addr(), came_by.source_port());
        client_->set_addr_port({came_by.source_addr(), came_by.source_port()});
    } else if (client_) {
        aim_at(routing == sip_routing::loose ? sip_get_uri_with_params(routes.front())
                                             : dialog.target().view());
    }
    for (size_t i = 0; i < routes.size(); ++i)
        note("sip_call::process_routing(0x%X) [%u] %s", call_number, i, routes[i]);
}

void sip_call::aim_at(str::view uri) {
    const sip_target_uri target = sip_parse_target_uri(uri);
    if (target.protocol && target.protocol != provider.protocol())
        note("sip_call::process_routing(0x%X) Unsupported transport protocol: %s", call_number,
             uri);

    const auto port_or_present = [&](uint16_t port) {
        return port ? port : client_->remote().port;
    };
    if (!ip_addr_is_any(target.addr)) {
        note("sip_call::process_routing(0x%X) Updated remote target: %#a:%u", call_number,
             target.addr, target.port);
        return client_->set_addr_port({target.addr, port_or_present(target.port)});
    }
    if (!target.has_host())
        return;
    const sip_host_cache::entry* known = sip_host_cache::instance().find_addr(target.host);
    if (!known) {
        look_up(target);
        return;
    }
    const sip_socket_addr found{known->addr,
                                port_or_present(target.port ? target.port : known->port)};
    note("sip_call::process_routing(0x%X) Updated remote target: %s:%u (%a)", call_number,
         target.host, found.port, found.addr);
    client_->set_addr_port(found, target.host);
}

bool sip_call::look_up(const sip_target_uri& target) {
    lookup_port_ = target.port;
    return sip_begin_lookup(provider, *this, target.host,
                            !sig_app.has(sip_option::closed_federation));
}

void sip_call::dns_result(const dns_event_query_result& answer,
                          const sip_dns_query_context& query) {
    note("sip_call::dns_result() result=%u request_num=%u ...", answer.result, query.request_num);
    const bool closed = sig_app.has(sip_option::closed_federation);
    std::optional<sip_socket_addr> found =
        sip_continue_lookup(provider, answer, query,
                            {.second = sip_lookup_rules::second_service::after_name_error,
                             .federation = sig_app.config.federation,
                             .recursion = !closed});
    if (!found)
        return;
    const bool resolved = !ip_addr_is_any(found->addr);
    if (!resolved && !closed && trace)
        debug::printf("sip_call::dns_result() Failed to resolve '%s'", query.name);
    sig_app.calls().lookup_ended(query.name, answer.result);

    if (lookup_port_)
        found->port = lookup_port_;
    if (pending_setup_)
        return resume_setup(*found, query.name);
    if (!resolved || !client_ || client_->registered())
        return;
    note("sip_call::dns_result(0x%X) Updated remote target: %#a:%u", call_number, found->addr,
         found->port);
    client_->set_addr_port({found->addr, found->port ? found->port : client_->remote().port},
                           query.name);
}

ip_addr sip_call::local_addr() {
    const bool known = client_ && !ip_addr_is_any(client_->local().addr);
    return known ? client_->local().addr : sig_app.get_local_addr();
}

ip_addr sip_call::get_local_media_addr() {
    const ip_addr& fixed = provider.settings.fixed_media_addr;
    const ip_addr& peer = client_ ? client_->remote().addr : sig_app.server().addr;
    const ip_addr local = ip_addr_is_any(fixed) ? provider.get_local_addr(peer).addr : fixed;
    note("sip_call::get_local_media_addr() fixed_media_addr=%a local_media_addr=%a", fixed, local);
    return local;
}

} // namespace tarv_os
