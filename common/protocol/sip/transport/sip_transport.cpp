// Creation and deletion of a transport, and the sockets of its port.
#include "common/protocol/sip/transport/sip_transport.h"

#include "common/lib/str.h"
#include "common/protocol/sip/transaction/sip_transaction_table.h"
#include "common/protocol/sip/transport/tsip_connections.h"

namespace tarv_os {

static std::optional<std::string> default_user_agent;

std::string_view sip_default_user_agent() {
    return default_user_agent ? *default_user_agent : std::string_view();
}

static std::string make_default_user_agent(const sip_transport_settings& settings) {
    constexpr size_t limit = 127;
    if (settings.product_id_format == 1)
        return {};
    const char* product = kernel::get_product();
    return str::copy(lib_string("(%s/%s)", product, kernel::get_version()), limit);
}

// ---- Life

sip_transport::sip_transport(sip_stack& stack, const sip_transport_config& config)
    : serial(stack.stack_serial(), config.name, stack.stack_serial().level()),
      note(stack.traces.debug), stack_(stack),
      config_(config), ip4_{.provider = stack.ip4_provider, .local{.port = config.port}},
      ip6_{.provider = stack.ip6_provider, .local{.port = config.port}},
      connections_(std::make_unique<tsip_connections>(*this, config_, tcp_timer)),
      nat(*this, nat_timer), transactions_(std::make_unique<sip_transaction_table>()) {
    trace = stack.traces.event;
    note("sip_transport::sip_transport(%s.%u) port=%s:%u mutual_tls=%u ...", name(), level(),
         sip_transport_name(protocol()), config.port, config.mutual_tls);
    if (!default_user_agent)
        default_user_agent = make_default_user_agent(stack.transport_settings());
    if (reliable())
        connections_->start();
    open_port(ip4_);
    open_port(ip6_);
}

sip_transport::~sip_transport() {
    transactions_->clear(); // must come first, because transactions access their transport
}

void sip_transport::update() {
    note("sip_transport::update(%s.%u) ...", name(), level());
    note = stack_.traces.debug;
    trace = stack_.traces.event;
    connections_->set_trace(trace);
    if (ip4_.port_socket)
        ip4_.port_socket->trace = trace;
    update_users();
}

// Called whenever a socket has closed, until none is left.
void sip_transport::try_delete() {
    note("sip_transport::try_delete(%s.%u) ...", name(), level());
    if (in_use() || dropping_endpoints_)
        return;
    connections_->stop();
    nat.stop();
    if (!std::exchange(deleting_, true))
        stack_.retire_transport(*this);
    connections_->end();
    for (const sip_port_socket* each : {&ip4_, &ip6_})
        if (each->port_socket)
            send(*each->port_socket, socket_event_shutdown{});
    if (ip4_.port_socket || ip6_.port_socket || !connections_->empty())
        return;
    dropping_endpoints_ = true;
    drop_endpoints();
    stack_.delete_transport(*this);
}

void sip_transport::forget_user(sip_transaction_user& owner) {
    transactions_->forget_user(owner);
}

void sip_transport::dump(packet* into) const {
    const auto write = [&](const std::string& line) {
        into ? into->put_tail(line) : debug::print(line);
    };
    const auto size_of = [](const SIPMessage* message) { return message ? message->size() : 0; };
    unsigned number = 0;
    size_t sum = 0;
    for (const auto* side : {&transactions_->clients(), &transactions_->servers()}) {
        for (const sip_transaction& each : *side) {
            const size_t request = size_of(each.request());
            const size_t response = size_of(each.response());
            write(lib_string(" [%u] %s %s state=%s seq=%u req=%u resp=%u%s", ++number,
                             each.is_client() ? "o->" : "o<-", sip_method_name(each.method()),
                             each.state_name(), each.cseq(), request, response,
                             into ? "\r\n" : ""));
            sum += request + response;
        }
    }
    write(lib_string("allocated_bytes=%u\r\n", sum));
}

// ---- Events

void sip_transport::serial_event(serial* sender, event& e) {
    tsip_conn* connection = connections_->find(e.context(), sender);
    if (e.is<socket_event_shutdown, socket_event_listen_cancel_complete>())
        return on_socket_closed(sender, connection);
    if (connection && connections_->handle_event(e, *connection))
        return;
    dispatch<&sip_transport::on_bind_result, &sip_transport::on_listen_result,
             &sip_transport::on_datagram>(*this, e, sender);
}

void sip_transport::serial_timeout(context_t timer) {
    if (timer == nat_timer)
        return nat.on_timeout();
    connections_->supervise();
}

// ---- The sockets of the port

void sip_transport::open_port(sip_port_socket& of) {
    if (!of.provider)
        return;
    const char* listener = protocol() == sip_protocol::tls ? "SIPS_LISTEN" : "TSIP_LISTEN";
    const uint32_t datagram_options = socket_option::auto_recv | socket_option::priority1;
    of.port_socket =
        reliable() ? of.provider->create_socket(socket_type::stream, 0, *this, 0, listener, trace)
                   : of.provider->create_socket(socket_type::datagram, datagram_options, *this, 0,
                                                "SIP_UDP", trace);
    if (of.port_socket)
        send(*of.port_socket, socket_event_bind{.port = of.local.port});
}

sip_port_socket* sip_transport::own_socket(const serial* candidate) {
    for (sip_port_socket* each : {&ip4_, &ip6_})
        if (each->port_socket && each->port_socket == candidate)
            return each;
    return nullptr;
}

const sip_port_socket& sip_transport::socket_for(const ip_addr& peer) const {
    return ip_addr_is_v4_mapped(peer) ? ip4_ : ip6_;
}

void sip_transport::on_bind_result(socket_event_bind_result& e, serial* sender) {
    if (deleting_)
        return;
    if (sip_port_socket* bound = own_socket(sender)) {
        bound->local = {e.local_addr, e.local_port};
        note("sip_transport::serial_event(SOCKET_BIND_RESULT) local %s binding: %#a:%u",
             bound == &ip4_ ? "IP4" : "IP6", e.local_addr, e.local_port);
        send(*sender, reliable() ? event(socket_event_listen{}) : event(socket_event_connect{}));
        bound_ = true;
    }
    nat.start();
}

void sip_transport::on_listen_result(socket_event_listen_result& offer, serial* sender) {
    if (!bound_)
        return;
    note("sip_transport::serial_event(SOCKET_LISTEN_RESULT) ...");
    if (const sip_port_socket* offered_by = own_socket(sender))
        connections_->accept(offer, *offered_by);
    else
        send(serial_ref(sender), socket_event_accept{});
}

void sip_transport::on_datagram(socket_event_recvfrom_result& e, serial*) {
    const sip_arrival arrival{.local = {e.dst_addr, e.dst_port},
                              .source = {e.src_addr, e.src_port}};
    if (nat.on_datagram(arrival.source, e.data))
        return;
    if (arrival.multicast() && e.src_port == local_port() && stack_.is_local_addr(e.src_addr))
        return;             // our own request has returned to us
    e.data.set_sort_key(0); // lower layers may have set another value than the header length
    recv_sip_msg(std::move(e.data), arrival);
}

void sip_transport::on_socket_closed(serial* sender, tsip_conn* connection) {
    if (serial_is_alive(sender))
        note("sip_transport::serial_event(SOCKET_SHUTDOWN) Signaling socket %s.%u closed ...",
             sender->name(), sender->level());
    const serial_ref self(this); // the failing transactions may delete this transport
    if (sip_port_socket* closed = own_socket(sender))
        close_socket(*closed->port_socket.take(), *closed);
    else if (connection)
        connections_->on_closed(*connection);
    if (self.get() && deleting_)
        try_delete();
}

void sip_transport::close_socket(socket& closed, const sip_port_socket& of) {
    if (of.provider)
        send(*of.provider, serial_event_close{.closing = &closed});
}

void sip_transport::shutdown_connections() {
    bound_ = false;
    connections_->give_up_all();
}

// ---- Sending

bool sip_transport::xmit(SIPMessage& message, sip_transaction* transaction,
                         const sip_destination& to) {
    socket* port_socket = socket_for(to.addr).port_socket;
    if (!port_socket) {
        note("sip_transport::xmit() Connection is down.");
        return false;
    }
    packet data;
    if (!message.encode(data)) {
        debug::printf("SIP: Message encoding failed!");
        return false;
    }
    if (reliable()) {
        connections_->xmit(message, std::move(data), to, transaction);
        return true;
    }
    note("sip_transport::xmit() Sending UDP message to %#a:%u ...", to.addr, to.port);
    send(*port_socket, socket_event_sendto{to.addr, to.port, std::move(data)});
    return true;
}

void sip_transport::send_datagram(const sip_socket_addr& to, packet data) {
    if (ip4_.port_socket && !reliable())
        send(*ip4_.port_socket, socket_event_sendto{to.addr, to.port, std::move(data)});
}

void sip_transport::send_keepalive(const ip_addr& addr, uint16_t port) {
    send_datagram({addr, port}, packet("\r\n\r\n"));
}

} // namespace tarv_os
