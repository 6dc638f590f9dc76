#include "common/protocol/inet/socket_event.h"

namespace tarv_os {

static const char* name_of(socket_addr_type type) {
    switch (type) {
    case socket_addr_type::any:
        return "ANY";
    case socket_addr_type::local:
        return "LOCAL";
    case socket_addr_type::global:
        return "GLOBAL";
    }
    return "";
}

static std::string_view characters(const id8& id) {
    return up_to_zero({id.data(), id.size()});
}

void socket_event_connect::trace(trace_text& out) const {
    out.print("SOCKET_CONNECT(%#a:%i", addr, port);
    if (local_cert_name)
        out.print(", %s", local_cert_name);
    out.print(")");
}

void socket_event_bind::trace(trace_text& out) const {
    out.print("SOCKET_BIND(%#a:%i,%a)", addr, port, peer_addr);
}

void socket_event_bind_if::trace(trace_text& out) const {
    out.print("SOCKET_BIND_IF('%s',%a)", characters(if_name), addr);
}

void socket_event_bind_if_result::trace(trace_text& out) const {
    out.print("SOCKET_BIND_IF_RESULT(%i,%a)", if_num, addr);
}

void socket_event_listen_result::trace(trace_text& out) const {
    out.print("SOCKET_LISTEN_RESULT(%#a:%i->%#a:%i)", remote_addr, remote_port, local_addr,
              local_port);
}

void socket_event_accept::trace(trace_text& out) const {
    out.print("SOCKET_ACCEPT");
    if (local_cert_name)
        out.print("(%s)", local_cert_name);
}

void socket_event_shutdown::trace(trace_text& out) const {
    out.print("SOCKET_SHUTDOWN");
    if (error)
        out.print(" error=%u", error);
}

void socket_event_sendfromto::trace(trace_text& out) const {
    out.print("SOCKET_SENDFROMTO(%#a:%u,%#a:%u)", src_addr, src_port, dst_addr, dst_port);
}

void socket_event_recv::trace(trace_text& out) const {
    out.print("SOCKET_RECV(%i)", count);
}

void socket_event_recvfrom_result::trace(trace_text& out) const {
    out.print("SOCKET_RECVFROM_RESULT(%#a:%u,%#a:%u)", src_addr, src_port, dst_addr, dst_port);
}

void socket_event_if_config::trace(trace_text& out) const {
    out.print("SOCKET_IF_CONFIG('%s',%i,%A,%A)", characters(ifname), action, addr.data(),
              mask.data());
}

void socket_event_if_probe_addr_result::trace(trace_text& out) const {
    out.print("SOCKET_IF_PROBE_ADDR_RESULT('%s',%a) found=%u", characters(ifname), addr, found);
}

void socket_event_addr_check_local::trace(trace_text& out) const {
    out.print("SOCKET_ADDR_CHECK_LOCAL(%a)", addr);
}

void socket_event_addr_check_private::trace(trace_text& out) const {
    out.print("SOCKET_ADDR_CHECK_PRIVATE(%a)", addr);
}

void socket_event_addr_check_local_host::trace(trace_text& out) const {
    out.print("SOCKET_ADDR_CHECK_LOCAL_HOST(%a)", addr);
}

void socket_event_get_local_addr::trace(trace_text& out) const {
    out.print("SOCKET_GET_LOCAL_ADDR(%a,'%s',%i,%s)", remote_addr, characters(if_name), if_num,
              name_of(addr_type));
}

void socket_event_get_local_addr_result::trace(trace_text& out) const {
    out.print("SOCKET_GET_LOCAL_ADDR_RESULT(%a,%a,%i,'%s',%s%s)", addr, mask, if_num,
              characters(if_name), name_of(addr_type), unknown ? ",unknown" : "");
}

} // namespace tarv_os
