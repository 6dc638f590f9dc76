#include "common/protocol/inet/ip4/static_routes.h"

namespace tarv_os {

bool static_routes::apply(const char* name, arguments options) {
    int number = 0;
    while (config_.route(number) && ip_config::route_name(number) != name)
        ++number;
    route_config* route = config_.route(number);
    if (!route)
        return false;
    route_config given = route_options.parse(options);
    const bool changed = !route_options.same(given, *route);
    if (!changed)
        given.error = route->error;
    *route = std::move(given);
    if (!changed || config_.restart_required)
        return true;

    set_up(number);
    return true;
}

void static_routes::interfaces_changed() {
    for (int number = 0; !config_.restart_required && config_.route(number); ++number)
        set_up(number);
}

void static_routes::set_up(int number) {
    const std::string name = ip_config::route_name(number);
    routes_.remove_owned_by(name);
    route_config& route = *config_.route(number);
    route.error = {};
    const auto alarm = static_cast<ip_alarm>(static_cast<int>(ip_alarm::static_route) + number);
    const std::optional<int> if_num = interface_of(route, alarm);
    if (!route.error)
        log_.clear_alarm(0, alarm);
    if (if_num)
        routes_.add({route.net, route.mask, route.gateway, static_cast<uint16_t>(route.metric),
                     *if_num, name});
}

std::optional<int> static_routes::interface_of(route_config& route, ip_alarm alarm) {
    if (route.is_local())
        return 0;
    if (route.interface) {
        if (const netif* named = interfaces_.find(route.interface))
            return named->index;
        route.error = lib_string("Route to nonexistent interface %s", route.interface);
        raise(alarm, "Route to nonexistent interface", "if", route.interface.c_str());
    } else if (route.gateway) {
        for (const netif* interface : interfaces_.all())
            if (interface->ip.has_in_subnet(route.gateway))
                return interface->index;
        route.error = lib_string("No interface to gateway %A", route.gateway.bytes());
        raise(alarm, "No interface to gateway", "gw", route.gateway.str());
    }
    return {};
}

void static_routes::raise(ip_alarm alarm, const char* text, const char* attribute,
                          const std::string& value) {
    xml_io details;
    details.add_attrib(details.add_tag(xml_io::none, "config"), attribute, value);
    log_.raise_alarm(0, alarm, text, details.encode());
}

} // namespace tarv_os
