#include "common/protocol/inet/core/ip_log.h"

#include "common/lib/document/xml.h"
#include "common/os/log_events.h"
#include "common/protocol/inet/core/ip_socket.h"

namespace tarv_os {

constexpr uint32_t most_incidents_a_second = 50;
constexpr uint32_t quiet_seconds_after_start = 2;

static uint32_t alarm_code(ip_alarm type) {
    return 0x110000 + static_cast<uint32_t>(type);
}

void ip_log::connection(ip_socket& socket, const char* what, const socket_key& ends) {
    if (!target_.get())
        return;
    socket.send(target_,
                log_event_packet_printf(socket.name(), socket.level(), "%-8s %-45s %s", what,
                                        lib_string("[%a]:%u", ends.local_addr, ends.local_port),
                                        lib_string("[%a]:%u", ends.remote_addr, ends.remote_port)));
}

std::string ip_log::source(int if_num) const {
    const char* interface = if_num ? api_.if_name(if_num) : nullptr;
    return interface ? lib_string("%s/%s", stack_.name(), interface) : stack_.name();
}

void ip_log::send_alarm(int if_num, ip_alarm code, const char* text, uint32_t number,
                        packet details) {
    stack_.send(target_, log_event_alarm{.code = alarm_code(code),
                                         .message = text,
                                         .source = source(if_num),
                                         .number = number,
                                         .details = std::move(details),
                                         .style_sheet = "fault_network.xsl"});
}

// ---- Lasting alarms

bool ip_log::set_raised(int if_num, ip_alarm type, bool raised) {
    if (!target_.get() || if_num >= std::ssize(raised_) || (if_num && !api_.if_name(if_num)))
        return false;
    const uint32_t bit = 1u << static_cast<int>(type);
    if (static_cast<bool>(raised_[if_num] & bit) == raised)
        return false;
    raised_[if_num] ^= bit;
    return true;
}

void ip_log::raise_alarm(int if_num, ip_alarm type, const char* text, packet details,
                         ip_if_state state) {
    if (type == ip_alarm::dhcp_silent && state != ip_if_state::connected)
        return; // no server could answer
    if (!set_raised(if_num, type, true))
        return;
    if (type != ip_alarm::interface_down)
        return send_alarm(if_num, type, text, 1, std::move(details));
    // The driver itself reports that the link is down. Alarms that follow from it no longer count.
    clear_alarm(if_num, ip_alarm::dhcp_silent);
    clear_alarm(if_num, ip_alarm::not_configured);
}

void ip_log::clear_alarm(int if_num, ip_alarm type, ip_if_state state) {
    if (!set_raised(if_num, type, false))
        return;
    if (type != ip_alarm::interface_down)
        stack_.send(target_, log_event_clear_alarm{alarm_code(type), source(if_num)});
    else if (state == ip_if_state::configured && set_raised(if_num, ip_alarm::not_configured, true))
        send_alarm(if_num, ip_alarm::not_configured, "Interface not configured", 0, {});
}

// ---- Incidents

void ip_log::defer_alarm(int if_num, ip_alarm code, text message, packet details) {
    if (target_.get() && kernel::get_uptime() >= quiet_seconds_after_start &&
        ++requests_ <= most_incidents_a_second)
        deferred_.push_back(std::make_unique<ip_deferred_log>(if_num, code, std::move(message),
                                                              std::move(details)));
}

void ip_log::flush() {
    const bool flood = std::exchange(requests_, 0) > most_incidents_a_second;
    for (const auto& incident : std::exchange(deferred_, {}))
        if (!flood)
            send_alarm(incident->if_num, incident->code, incident->message.c_str(), 1,
                       std::move(incident->details));
}

void ip_log::bind_error(ip_alarm code, const char* protocol, const ip_socket& socket,
                        const serial* holder) {
    xml_io details;
    const xml_io::index bind = details.add_tag(xml_io::none, "bind");
    details.add_attrib_printf(bind, "local-addr", "%a", socket.local_addr);
    details.add_attrib_unsigned(bind, "local-port", socket.local_port);
    details.add_attrib_printf(bind, "remote-addr", "%a", socket.remote_addr);
    details.add_attrib_unsigned(bind, "remote-port", socket.remote_port);
    details.add_attrib(bind, "prot", protocol);
    details.add_attrib(bind, "if", socket.if_num ? api_.if_name(socket.if_num) : nullptr);
    details.add_attrib_printf(bind, "socket", "%s.%u", socket.name(), socket.level());
    if (holder)
        details.add_attrib_printf(bind, "owner", "%s.%u", holder->name(), holder->level());
    defer_alarm(0, code, lib_string("%s bind error", protocol), details.encode());
}

void ip_log::out_of_ports(ip_alarm code, const char* use, uint32_t low, uint32_t high) {
    xml_io details;
    const xml_io::index range = details.add_tag(xml_io::none, "range");
    details.add_attrib_unsigned(range, "low-port", low);
    details.add_attrib_unsigned(range, "high-port", high);
    details.add_attrib(range, "use", use);
    defer_alarm(0, code, lib_string("Out of %s ports", use), details.encode());
}

} // namespace tarv_os
