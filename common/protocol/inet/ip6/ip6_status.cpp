#include "common/protocol/inet/ip6/ip6_status.h"

#include "common/lib/str.h"
#include "common/protocol/inet/ip6/ip6_addr.h"

namespace tarv_os {

// ---- The local address to tell a peer

static ip_addr address_in_scope(const ip6_netif& interface, int scope) {
    for (int slot = 0; slot < ip6_address_slots; ++slot)
        if (const ip_addr address = interface.address(slot);
            ip6_scope_of(address) == scope && !ip_addr_is_loopback(address))
            return address;
    return {};
}

static void find_address_towards(const ip6_path& path, const ip_addr& peer,
                                 socket_event_get_local_addr_result& result) {
    const ip6_route* route = path.routes().lookup(peer);
    if (route && route->if_num) {
        const ip6_netif& interface = *path.interface(route->if_num);
        result.if_num = interface.index;
        result.if_name = str::to_id8(interface.if_name());
        // Includes tentative addresses: the result may be used for a whole call.
        result.addr = interface.source_after_dad(peer).value_or(ip_addr{});
    } else if (route && !ip_addr_is_loopback(peer)) {
        result.addr = peer;
        result.mask.bytes.fill(0xff);
    }
}

socket_event_get_local_addr_result ip6_local_addr(const ip6_path& path,
                                                  const socket_event_get_local_addr& question) {
    socket_event_get_local_addr_result result{.addr_type = question.addr_type};
    const std::string_view name = interface_name(question.if_name);
    if (question.addr_type == socket_addr_type::any) {
        if (!ip_addr_is_any(question.remote_addr))
            find_address_towards(path, question.remote_addr, result);
        return result;
    }
    const int scope =
        question.addr_type == socket_addr_type::local ? ip6_scope::site : ip6_scope::global;
    const bool any_interface = name.empty() && question.if_num == -1;
    if (name.empty() && !any_interface) {
        result.if_num = question.if_num;
        result.unknown = !path.interface(question.if_num);
    }
    for (const ip6_netif* interface : path.interfaces()) {
        const bool asked_for = name.empty()
                                   ? interface->index == question.if_num && interface->is_up()
                                   : name == interface->if_name();
        const ip_addr address = address_in_scope(*interface, scope);
        if ((!asked_for && !any_interface) || ip_addr_is_unspecified(address))
            continue;
        result.addr = address;
        if (asked_for)
            result.if_name = str::to_id8(interface->if_name());
    }
    return result;
}

// ---- Lists

static const char* up_or_down(const ip6_netif& interface) {
    return interface.is_up() ? "up" : "down";
}

std::string ip6_routes_xml(const ip6_path& path) {
    std::string xml = "<info>";
    for (const ip6_route* route : path.routes().all()) {
        const ip6_netif& interface = *path.interface(route->if_num);
        xml +=
            lib_string("<rt addr='%a/%i' gw='%a' if='%i' id='%s' flag='%s' state='%s' type='%i'/>",
                       route->destination, route->prefix_length, route->gateway, route->if_num,
                       str::xml_escape(interface.if_name()), route->flag_letters(),
                       up_or_down(interface), route->kind_of());
    }
    return xml + "</info>";
}

std::string ip6_routes_text(const ip6_path& path, std::optional<int> if_num) {
    std::string text;
    for (const ip6_route* route : path.routes().all())
        if (!if_num || route->if_num == if_num)
            text += route->str() + "\r\n";
    return text;
}

std::string ip6_interfaces_text(const ip6_path& path) {
    constexpr size_t longest_answer = 1023;
    std::string text;
    for (const ip6_netif* interface : path.interfaces())
        text += lib_string("if=%u name=%s state=%s addr=%a,%a,%a\r\n", interface->index,
                           interface->if_name(), up_or_down(*interface), interface->address(0),
                           interface->address(1), interface->address(2));
    return text.substr(0, longest_answer);
}

std::string ip6_tunnels_xml(const ip6_path& path) {
    std::string xml = "<info>";
    for (const ip6_netif* interface : path.interfaces())
        if (const std::string name = str::xml_escape(interface->if_name());
            interface->type() == ip6_netif_type::tunnel)
            xml +=
                lib_string("<x if=\"%i\" name=\"%s\" dname=\"%s\"/>", interface->index, name, name);
    return xml + "</info>";
}

std::string ip6_tunnel_states_xml(const ip6_path& path) {
    std::string xml = "<state>";
    for (const ip6_netif* interface : path.interfaces())
        if (interface->type() == ip6_netif_type::tunnel)
            xml += interface->xml_state();
    return xml + "</state>";
}

} // namespace tarv_os
