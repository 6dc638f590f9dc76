#include "common/protocol/h323/provider/h323_signaling.h"

#include "common/lib/enum_words.h"
#include "common/os/debug.h"
#include "common/protocol/h323/call/h323_call.h"
#include "common/protocol/h323/call/h323_call_user.h"
#include "common/protocol/h323/gatekeeper/h323_ras.h"
#include "common/protocol/h323/h450/h450_entity.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/ras/ras_endpoint.h"

namespace tarv_os {

// The order in which a signaling's own listeners are cancelled.
static constexpr h323_transport closing_order[] = {h323_transport::tcp, h323_transport::tls,
                                                   h323_transport::tcp6, h323_transport::tls6};

h323_signaling::h323_signaling(h323& provider, h323_settings settings,
                               const signaling_config& config)
    : signaling(config.name, mem_stamp_of_block(this),
                config.trace || provider.options().h225_trace, &provider),
      provider_(provider), settings_(std::move(settings)) {
    if (!settings_.registers() && settings_.type != voip_type::discovery)
        return;
    const uint16_t delay = config.existing ? 2 : 0; // the old registration must have ended first
    ras_ = std::make_unique<ras_endpoint>(*this, ras_timer_, vendor_timer_, delay);
}

h323_signaling::~h323_signaling() = default;

call* h323_signaling::create_call(serial& user, context_t context, uint32_t options,
                                  const char* name, bool traced) {
    h323_call_user& made = users_.create(options, name);
    made.trace = made.trace || traced;
    made.bind(user, context);
    return &made;
}

std::unique_ptr<facility_entity> h323_signaling::create_facility_entity(serial& user,
                                                                        context_t context,
                                                                        uint16_t level,
                                                                        const char* name, bool) {
    return std::make_unique<h450_entity>(user, context, level, name,
                                         provider_.options().h225_trace);
}

void h323_signaling::describe(const void* object, packet& into) {
    const auto& it = *static_cast<const h323_signaling*>(object);
    const ras_endpoint::status ras = it.ras_ ? it.ras_->get_status() : ras_endpoint::status{};
    const auto [calls_in, calls_out] = it.calls_.in_progress();
    const auto [sockets_in, sockets_out] = it.connections_.count();
    into.put_tail(lib_string(
        "%s: voip_type=%x, ras_state=%x, unregister_sent=%x, close_pending=%x, ras_msg=%x, ras=%x, "
        "alias_list=%x, listen=%x, listen_tls=%x, calls_active=%x, calls_in=%x, calls_out=%x, "
        "sockets_in=%x, sockets_out=%x, ras_timer.running=%x",
        it.name(), it.settings_.type, ras.state, it.unregistering_ != unregistering::no,
        it.close_pending_, ras.request_pending, ras.has_socket, it.settings_.aliases.length(),
        it.listen_port(h323_transport::tcp), it.listen_port(h323_transport::tls),
        it.users_.active_count(), calls_in, calls_out, sockets_in, sockets_out, ras.timer_runs));
}

// ---- Events

void h323_signaling::serial_event(serial* sender, event& e) {
    using s = h323_signaling;
    if (dispatch<&s::on_close, &s::on_caller, &s::on_listen_cancelled, &s::on_vendor_data,
                 &s::on_ras_start, &s::on_ras_stop, &s::on_update_key, &s::on_unregister,
                 &s::on_facility, &s::on_status_inquiry>(*this, e, sender))
        return;
    if (h323_socket* connection = provider_.find_connection(e.context()))
        connection->on_event(e);
    else if (ras_)
        ras_->on_event(sender, e);
}

void h323_signaling::serial_timeout(context_t context) {
    if (context == ras_timeout)
        ras_->on_timeout();
    else if (vendor_channel* vendor = ras_->vendor())
        vendor->send_head();
}

void h323_signaling::on_ras_start(ras_event_start& e, serial*) {
    if (ras_ && (!e.data.empty() || !started_))
        ras_->set_vendor_data(std::move(e.data));
    start();
    if (ras_)
        ras_->resume();
}

// As the first event, RAS_STOP starts a signaling that only listens.
void h323_signaling::on_ras_stop(ras_event_stop&, serial*) {
    start();
    if (ras_)
        ras_->stop();
}

void h323_signaling::on_update_key(ras_event_update_key& e, serial*) {
    if (ras_ && ras_->uses_key() && !old_key_)
        old_key_ = settings_.key;
    settings_.key = e.key;
}

void h323_signaling::on_vendor_data(ras_event_tarvelonics_data& e, serial*) {
    if (e.reference || !ras_) { // for an endpoint that is registered here
        if (h323_ras* gatekeeper = provider_.gatekeeper())
            gatekeeper->send_vendor_data(*this, e);
    } else if (vendor_channel* vendor = ras_->vendor()) {
        vendor->send(e.cmd, std::move(e.data));
    }
}

void h323_signaling::on_facility(sig_event_facility& e, serial*) {
    calls_.create_facility().handle(std::move(e));
}

void h323_signaling::on_status_inquiry(sig_event_status_inq& e, serial*) {
    if (h323_call* transaction = calls_.create_status_enquiry())
        transaction->handle(e);
}

void h323_signaling::on_close(serial_event_close& e, serial*) {
    users_.close(e.closing);
    continue_close();
}

// ---- Lifetime

void h323_signaling::start() {
    if (started_ || unregistering_ != unregistering::no)
        return;
    started_ = true;
    ras_timer_.init(*this, ras_timeout);
    vendor_timer_.init(*this, vendor_timeout);
    if (settings_.type != voip_type::gateway || settings_.local_port != h323_call_port)
        open_listeners();
    if (ras_)
        ras_->start();
    provider_.signaling_started(*this);
}

bool h323_signaling::reuse(const h323_settings& wanted, const signaling_config& config) {
    if (unregistering_ != unregistering::no || !settings_.same_interface(wanted))
        return false;
    settings_.options = wanted.options;
    settings_.stun_server = {};
    if (!ras_) // a gatekeeper may have changed the policy
        settings_.policy = wanted.policy;
    ++generation_;
    unbind();
    if (config.user)
        bind(*config.user, config.context);
    if (ras_)
        ras_->report_again();
    return true;
}

void h323_signaling::apply_trace() {
    trace = provider_.options().h225_trace;
    users_.set_trace(trace);
    connections_.set_trace(trace);
    if (ras_)
        ras_->link().set_trace(provider_.options().ras_trace);
}

void h323_signaling::on_unregister(ras_event_unregister& e, serial*) {
    if (unregistering_ != unregistering::no)
        return;
    unregistering_ = unregistering::asked;
    if (!ras_ || !ras_->unregister(e.info))
        finish_unregister();
}

// Closes the next open socket. Called again when that has closed.
void h323_signaling::finish_unregister() {
    if (close_pending_)
        return continue_close();
    if (unregistering_ == unregistering::no || unregistering_ == unregistering::confirmed)
        return;
    unregistering_ = unregistering::closing_sockets;
    if ((ras_ && ras_->link().shut_down()) || listeners_.cancel(h323_transport::tcp) ||
        listeners_.cancel(h323_transport::tls))
        return;
    unregistering_ = unregistering::confirmed;
    send_bound(ras_event_unregister_confirm{});
    unbind();
}

bool h323_signaling::close() {
    if (ras_ && unregistering_ == unregistering::no)
        ras_->unregister("Signaling Closed");
    connections_.shut_down_all();
    if (unregistering_ == unregistering::no)
        assertion_failed("UNREG");
    if (users_.has_listeners())
        assertion_failed("LISTEN");

    // While something is still open, returns false. Its end calls continue_close(), which leads to
    // another call of this function.
    close_pending_ = true;
    const auto [calls_in, calls_out] = calls_.in_progress();
    if ((ras_ && ras_->is_leaving()) || users_.active_count() || calls_in || calls_out ||
        !connections_.empty())
        return false;
    ras_timer_.stop();
    if (ras_ && ras_->link().shut_down())
        return false;
    return std::ranges::none_of(closing_order, [&](auto each) { return listeners_.cancel(each); });
}

void h323_signaling::continue_close() {
    if (close_pending_)
        send(provider_, serial_event_close{.closing = this});
}

// ---- Connections

void h323_signaling::open_listeners() {
    static constexpr enum_words<h323_transport> names{"GK-LISTEN", "GK-LISTEN6", "GK-LISTEN-TLS",
                                                      "GK-LISTEN-TLS6"};
    const uint16_t port = settings_.local_port;
    const bool on_address = settings_.type == voip_type::gateway && settings_.peer_port;
    for (const h323_transport which : h323_transports) {
        const bool tls = is_tls(which);
        if (tls != settings_.uses_tls() && settings_.type != voip_type::registrar)
            continue;
        listeners_.open(which, provider_.sockets(which), names[which],
                        on_address && !tls ? settings_.address : ip_addr{},
                        tls && port ? port + 1 : port, provider_.options().pcap);
    }
}

uint16_t h323_signaling::own_port(const ip_addr& peer) const {
    const uint16_t tcp = listen_port(h323_transport_to(peer));
    return tcp ? tcp : listen_port(h323_transport_to(peer, true));
}

void h323_signaling::stop_listening() {
    for (const h323_transport which : closing_order)
        listeners_.cancel(which);
}

void h323_signaling::on_caller(socket_event_listen_result& e, serial* listener) {
    const std::optional<h323_transport> which = listeners_.find(listener);
    const bool welcome = settings_.type != voip_type::gateway ||
                         ip_addr_is_any(settings_.address) || e.remote_addr == settings_.address ||
                         e.remote_addr == settings_.alt_address;
    if (which)
        send(listener,
             socket_event_accept{welcome ? connections_.accept(provider_.sockets(*which), e, 0)
                                         : nullptr});
}

void h323_signaling::on_listen_cancelled(socket_event_listen_cancel_complete&, serial* listener) {
    if (listeners_.on_cancelled(listener) &&
        (close_pending_ || unregistering_ == unregistering::closing_sockets))
        finish_unregister();
}

void h323_signaling::connection_ended(const h323_socket& connection) {
    if (h323_ras* gatekeeper = provider_.gatekeeper())
        gatekeeper->connection_closed(connection.number());
    if (connections_.empty())
        continue_close();
    if (ras_ && connection.made() == h323_socket::direction::out && !connections_.has_outgoing())
        ras_->outgoing_connections_lost();
}

void h323_signaling::deliver_facility(const h323_socket& connection,
                                      sig_event_facility outside_calls) {
    if (!ras_ || ras_->trusts(connection))
        send_bound(std::move(outside_calls));
}

void h323_signaling::receive_ras(h323_socket& connection, const packet& message) {
    if (ras_)
        ras_->receive(message, connection);
    else if (h323_ras* gatekeeper = provider_.gatekeeper();
             gatekeeper && settings_.uses_shared_port())
        gatekeeper->receive(message,
                            {connection.peer(), connection.local_end(), connection.number()});
}

} // namespace tarv_os
