#include "common/protocol/inet/ip4/ipproc.h"

#include "common/os/admin_login.h"
#include "common/os/vars.h"
#include "common/protocol/inet/core/tcp_event.h"

namespace tarv_os {

static module_of<ipproc> ip_kind("ip");

enum ip_start_word : size_t { log_word = 2, snmp_word, ppp_word };

static size_t first_option(arguments start_line) {
    return std::ranges::find_if(start_line, [](const char* word) { return *word == '/'; }) -
           start_line.begin();
}

static serial* named_instance(arguments start_line, ip_start_word word) {
    return word < first_option(start_line) ? modman::find_serial(start_line[word]) : nullptr;
}

ipproc::ipproc(arguments start_line)
    : module_entity(start_line[0]), socket_provider("IP", *this),
      log_(*this, *this, named_instance(start_line, log_word)),
      ppp_(ppp_factory_create ? ppp_factory_create(*this, named_instance(start_line, ppp_word))
                              : nullptr),
      mib_(*this, named_instance(start_line, snmp_word), interfaces_, routes_, counters_, layers_) {
    setup_.set_dns({}, {});
    constexpr ip4_addr loopback_mask = ip4_localhost.natural_mask();
    routes_.add(
        {ip4_localhost & loopback_mask, loopback_mask, ip4_localhost, 0, 0, instance_name()});
    routes_.add({ip4_all_ones, ip4_all_ones, ip4_all_ones, 0, 0, instance_name()});
    mib_.register_all();
    second_timer_.start(ticks_per_second);
    configure(start_line);
}

bool ipproc::configure(arguments start_line) {
    settings_.apply_options(start_line.subspan(first_option(start_line)));
    return true;
}

bool ipproc::cmd(arguments words) {
    if (words.size() < 2)
        return false;
    const str::view kind = words[0];
    if (kind == "ethif") {
        const bool taken = setup_.apply_ethif(words[1], words.subspan(2));
        interfaces_changed();
        return taken;
    }
    if (kind == "pppif")
        return setup_.apply_pppif(words[1], words.subspan(2));
    return kind == "rtadd" && static_routes_.apply(words[1], words.subspan(2));
}

void ipproc::interfaces_changed() {
    static_routes_.interfaces_changed();
    setup_.prefer_leased_gateways();
}

// ---- Events

void ipproc::serial_event(serial* sender, event& e) {
    if (dispatch<&ipproc::on_segment, &ipproc::on_close, &ipproc::on_lease, &ipproc::on_nat_present,
                 &ipproc::on_stop, &ipproc::on_dyn_config>(*this, e))
        return;
    if (queries_.answer(sender, e) || commands_.handle(sender, e) || mib_.answer(sender, e))
        return;
    if (serial_is_alive(sender) && !answer(*sender, e))
        answer_admin_login(*this, *sender, e);
}

void ipproc::serial_timeout(context_t) {
    second_timer_.start(ticks_per_second);
    errors_.every_second();
    input_.every_second();
    groups_.every_second();
    log_.flush();
}

void ipproc::on_segment(tcp_event_out& e) {
    output_.send(e.envelope(), std::move(e.data));
}

void ipproc::on_nat_present(socket_event_nat_present& e) {
    config_.nat_present = true;
    input_.translating = e.translating;
}

void ipproc::on_dyn_config(vars_notify& e) {
    settings_.dyn_config(e);
}

// ---- Sockets

socket* ipproc::create_socket(socket_type type, uint32_t options, serial& user, context_t context,
                              const char* name, bool trace) {
    return layers_.create_socket(type, options, user, context, name, trace);
}

serial* ipproc::create_net_socket(serial& user, context_t context, const char* name, bool) {
    socket& made = net_sockets_.create_socket(name, this);
    made.bind(user, context);
    return &made;
}

serial* ipproc::create_icmp_socket(serial& user, context_t context, const char* name, bool) {
    socket& made = icmp_.create_socket(name, this);
    made.bind(user, context);
    return &made;
}

void ipproc::on_lease(socket_event_if_config& e) {
    const bool bound = e.action == socket_event_if_config::bound;
    setup_.on_lease(e);
    if (bound)
        interfaces_changed();
}

void ipproc::on_close(serial_event_close& e) {
    layers_.close_socket(e.closing);
    icmp_.close_socket(e.closing);
    net_sockets_.close_socket(e.closing);
}

// ---- For the interfaces and the layers

void ipproc::recv(packet datagram, int if_num, link_cast cast) {
    if (netif* from = interfaces_.at(if_num))
        input_.recv(std::move(datagram), *from, cast);
}

void ipproc::join_group(const ip_addr& group, bool join) {
    if (const ip4_addr address = ip4_addr::of(group); address.is_multicast())
        join ? groups_.join(address) : groups_.leave(address);
}

std::optional<ip_route_info> ipproc::rt_info(const ip_addr& dst, route_query) {
    return queries_.rt_info(ip4_addr::of(dst));
}

ip_addr ipproc::get_dns(bool prefer_secondary) {
    const auto& [primary, secondary] = setup_.dns_servers();
    return (prefer_secondary && secondary ? secondary : primary).mapped();
}

const char* ipproc::if_name(int if_num) const {
    const netif* interface = interfaces_.at(if_num);
    return interface ? interface->name.c_str() : nullptr;
}

} // namespace tarv_os
