#include "common/protocol/inet/core/ip_user.h"

namespace tarv_os {

socket* ip_layers::create_socket(socket_type type, uint32_t options, serial& user,
                                 context_t context, const char* name, bool trace) {
    if (type > socket_type::rtp)
        return nullptr;
    ip_user& layer = type == socket_type::stream ? *tcp : *udp;
    socket* made = layer.create_socket(type, options, name, trace);
    if (made)
        made->bind(user, context);
    return made;
}

void ip_layers::close_socket(const serial* closing) {
    tcp->close_socket(closing);
    udp->close_socket(closing);
}

void ip_layers::config(arguments args) {
    tcp->config(args);
    udp->config(args);
}

} // namespace tarv_os
