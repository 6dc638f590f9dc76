#include "common/protocol/inet/ip6/ip6.h"

#include "common/lib/str.h"
#include "common/os/vars.h"
#include "common/protocol/inet/core/tcp_event.h"
#include "common/protocol/inet/ip6/ip6_ethif.h"
#include "common/protocol/inet/ip6/ip6_status.h"
#include "common/protocol/inet/ip6/ip6_trace.h"

namespace tarv_os {

constexpr uint32_t ip6_expiry_ticks = 25;

static modular_of<ip6> ip6_kind("ip6");

static class ip6_ethif_handler final : public modular_handler {
public:
    ip6_ethif_handler() : modular_handler("ethif") {}
    std::unique_ptr<modular_entity> create(modular& owner, arguments args) override {
        auto* stack = dynamic_cast<ip6*>(&owner);
        return stack ? stack->create_ethif(args) : nullptr;
    }
} ip6_ethif_handler;

// ---- The provider

ip6_socket_provider::ip6_socket_provider(ip6& module, ip_layers& layers, icmp_layer& icmp,
                                         ip6_api& stack)
    : socket_provider(module, "IP6", 0), module_(module), layers_(layers), icmp_(icmp),
      stack_(stack) {}

socket* ip6_socket_provider::create_socket(socket_type type, uint32_t options, serial& user,
                                           context_t context, const char* name, bool trace) {
    return layers_.create_socket(type, options, user, context, name, trace);
}

serial* ip6_socket_provider::create_icmp_socket(serial& user, context_t context, const char* name,
                                                bool trace) {
    socket& made = icmp_.create_socket(stack_, name, owner(), trace);
    made.bind(user, context);
    return &made;
}

void ip6_socket_provider::serial_event(serial* sender, event& e) {
    module_.serial_event(sender, e);
}

// ---- The module

ip6::ip6(arguments start_line)
    : modular(start_line[0], "IP6"), config_context(this),
      log_(*this, *this, modman::find_serial(start_line.size() > 2 ? start_line[2] : nullptr)) {}

ip6::~ip6() {
    delete_objects();
}

bool ip6::configure(bool is_new, arguments options) {
    the_ip6_trace = {.lines = str::args_value(options, "/xtrace") != nullptr,
                     .packets = str::args_value(options, "/ip-trace") != nullptr};
    parse(options);
    layers_.config(options);
    if (is_new) {
        loopback_ = std::make_unique<ip6_localif>(path_);
        expiry_timer_.start(ip6_expiry_ticks);
        log_timer_.start(ticks_per_second);
    }
    return true;
}

std::unique_ptr<modular_entity> ip6::create_ethif(arguments args) {
    auto* port = modman::find_interface<ethernet_if>(args[1]);
    return port && !path_.is_full() ? std::make_unique<ip6_ethif>(*this, args, path_, *port)
                                    : nullptr;
}

void ip6::module_event(serial* sender, event& e) {
    if (!dispatch<&ip6::on_segment, &ip6::on_get_local_addr, &ip6::on_config_result,
                  &ip6::on_dyn_config>(*this, e, sender))
        debug::printf("ip6:err unexpected event=0x%x", e.number());
}

void ip6::serial_close(const serial_event_close& e) {
    layers_.close_socket(e.closing);
    icmp_->close_socket(e.closing);
}

void ip6::serial_timeout(context_t context) {
    if (context == log_timer) {
        log_timer_.start(ticks_per_second);
        return log_.flush();
    }
    expiry_timer_.start(ip6_expiry_ticks);
    path_.routes().expire();
    path_.fragments().expire();
}

void ip6::on_segment(tcp_event_out& e, serial*) {
    send(e.envelope(), std::move(e.data));
}

void ip6::on_get_local_addr(socket_event_get_local_addr& e, serial* asker) {
    const socket_event_get_local_addr_result result = ip6_local_addr(path_, e);
    e.addr = result.addr;
    e.mask = result.mask;
    e.if_unknown = result.unknown;
    serial::send(serial_ref(asker), result);
}

void ip6::send(const ip_envelope& envelope, packet data) {
    path_.send(envelope, std::move(data), 0);
}

const char* ip6::if_name(int if_num) const {
    const ip6_netif* interface = path_.interface(if_num);
    return interface ? interface->if_name() : nullptr;
}

// ---- Commands

packet ip6::xml_cmd(serial& requester, arguments words, const char*, const ip_addr&) {
    const auto is = [&](size_t word, const char* name) {
        return word < words.size() && str::equal_nocase(words[word], name);
    };
    if (is(0, "ip6-routes"))
        return packet(ip6_routes_xml(path_));
    if (is(0, "ip6-6to4config"))
        return packet(ip6_tunnels_xml(path_));
    if (is(0, "ip6-6to4state"))
        return packet(ip6_tunnel_states_xml(path_));
    if (is(0, "route") && is(1, "dump"))
        return packet(ip6_routes_text(path_, words.size() > 2 ? std::optional(str::to_int(words[2]))
                                                              : std::nullopt));
    if (is(0, "netif") && is(1, "dump"))
        return packet(ip6_interfaces_text(path_));
    if (is(0, "fragment") && is(1, "dump")) {
        path_.fragments().dump();
        return packet::empty_packet();
    }
    if (is(0, "form") && mod_form(*this, requester, instance_name(), words.subspan(1)))
        return {};
    if (is(0, "xml-info") || is(0, "form"))
        return xml_info(words);
    const str::view name = words.empty() ? "" : words[0];
    if (name == "udp-sockets" || name == "tcp-sockets")
        return (name == "udp-sockets" ? layers_.udp : layers_.tcp)->list_sockets();
    return packet("usage:\r\nroute dump\r\nnetif dump\r\nfragment dump\r\n");
}

packet ip6::xml_info(arguments words) {
    xml_io xml;
    xml_form(xml, xml.add_tag(xml_io::none, "info"), words);
    return xml.encode();
}

} // namespace tarv_os
