#include "common/protocol/inet/ip4/route_errors.h"

#include "common/lib/document/xml.h"

namespace tarv_os {

constexpr size_t most_route_errors = 20;
constexpr uint32_t route_error_seconds = 60;

static const char* route_error_cause(ip_alarm cause, int if_num) {
    const std::pair<ip_alarm, const char*> texts[] = {
        {ip_alarm::no_route, "No match in routing table"},
        {ip_alarm::route_down, if_num ? "Interface down" : "Destination interface down"},
        {ip_alarm::unknown_interface, "Interface unknown"},
        {ip_alarm::unconfigured_interface, "Interface unconfigured"},
        {ip_alarm::no_gateway, "Miss gateway"},
        {ip_alarm::route_loop, "Loop"}};
    for (const auto& [alarm, text] : texts)
        if (alarm == cause)
            return text;
    return "";
}

static std::string protocol_name(uint8_t protocol) {
    static constexpr std::pair<uint8_t, const char*> names[] = {{ip_protocol::tcp, "TCP"},
                                                                {ip_protocol::udp, "UDP"},
                                                                {ip_protocol::gre, "GRE"},
                                                                {ip_protocol::icmp, "ICMP"}};
    for (const auto& [number, name] : names)
        if (number == protocol)
            return name;
    return std::to_string(protocol);
}

bool route_errors::note_if_new(ip4_addr destination, int if_num) {
    for (const auto& known : recent_) {
        if (known->destination != destination || known->if_num != if_num)
            continue;
        if (seconds_ < known->quiet_until)
            return false;
        known->quiet_until = seconds_ + route_error_seconds;
        return true;
    }
    if (recent_.size() == most_route_errors)
        recent_.erase(recent_.begin());
    recent_.push_back(
        std::make_unique<ip_route_error>(destination, if_num, seconds_ + route_error_seconds));
    return true;
}

void route_errors::report(ip_alarm cause, int if_num, const ip4_header& header,
                          const packet& data) {
    if (!note_if_new(header.dst, if_num))
        return;
    const std::optional<transport_ports> ports = ports_of(header, data);
    xml_io details;
    const xml_io::index route = details.add_tag(xml_io::none, "route");
    details.add_attrib(route, "src-addr", header.src.str());
    if (ports)
        details.add_attrib_unsigned(route, "src-port", ports->src);
    details.add_attrib(route, "dst-addr", header.dst.str());
    if (ports)
        details.add_attrib_unsigned(route, "dst-port", ports->dst);
    details.add_attrib(route, "prot", protocol_name(header.protocol));
    if (const netif* interface = interfaces_.at(if_num); if_num)
        details.add_attrib(route, "if", interface ? interface->name.c_str() : "");
    details.add_attrib(route, "cause", route_error_cause(cause, if_num));
    log_.defer_alarm(if_num, cause,
                     if_num ? "No route through interface" : "No route to destination",
                     details.encode());
}

} // namespace tarv_os
