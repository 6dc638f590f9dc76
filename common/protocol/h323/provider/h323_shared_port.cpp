#include "common/protocol/h323/provider/h323_shared_port.h"

#include "common/lib/enum_words.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

h323_shared_port::h323_shared_port(h323& module) : module_(module), listeners_(module) {}

void h323_shared_port::add_user() {
    ++users_;
    open();
}

void h323_shared_port::remove_user() {
    if (--users_)
        return;
    for (const h323_transport which : h323_transports)
        listeners_.cancel(which);
}

void h323_shared_port::open() {
    static constexpr enum_words<h323_transport> names{"H323_LISTEN", "H323_LISTEN6",
                                                      "H323_LISTEN_TLS", "H323_LISTEN_TLS6"};
    const h323_options& options = module_.options();
    for (const h323_transport which : h323_transports)
        listeners_.open(which, module_.sockets(which), names[which], {},
                        is_tls(which) ? options.sig_port_tls : options.sig_port_tcp, options.pcap);
}

// Opens the port again if a signaling has started in the meantime.
void h323_shared_port::on_listen_cancelled(socket_event_listen_cancel_complete&, serial* listener) {
    if (listeners_.on_cancelled(listener) && users_)
        open();
}

// A trunk takes precedence over a gatekeeper's interface, then the smaller network wins.
h323_signaling* h323_shared_port::signaling_for(const ip_addr& caller) const {
    h323_signaling* best = nullptr;
    for (h323_signaling& each : module_.started()) {
        const h323_settings& now = each.settings();
        if (!now.uses_shared_port() || !each.users().has_listeners() ||
            !ip_addr_match_mask(caller, now.address, now.mask))
            continue;
        const auto is_better_than = [&](const h323_settings& kept) {
            return (now.type == voip_type::gateway && kept.type == voip_type::registrar) ||
                   now.mask > kept.mask;
        };
        if (!best || is_better_than(best->settings()))
            best = &each;
    }
    return best;
}

void h323_shared_port::on_caller(socket_event_listen_result& e, serial* listener) {
    const std::optional<h323_transport> which = listeners_.find(listener);
    if (!which)
        return;
    const uint32_t options =
        is_tls(*which) ? socket_option::tls_mutual | socket_option::tls_connect_untrusted : 0;
    h323_signaling* target = signaling_for(e.remote_addr);
    module_.send(listener, socket_event_accept{target ? target->connections().accept(
                                                            module_.sockets(*which), e, options)
                                                      : nullptr});
}

} // namespace tarv_os
