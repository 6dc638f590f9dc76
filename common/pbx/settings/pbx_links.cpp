#include "common/pbx/settings/pbx_links.h"

#include "common/protocol/inet/socket.h"

namespace tarv_os {

bool pbx_links::resolve(arguments positions) {
    const auto name = [&](size_t position) {
        return position < positions.size() ? positions[position] : nullptr;
    };
    provider = modman::find_interface<voip_provider>(name(1));
    tones = modman::find_interface<signaling>(name(2));
    log = modman::find_serial(name(3));
    directory_server = modman::find_serial(name(4));
    sockets = modman::find_interface<socket_provider>(name(5));
    conference = modman::find_interface<signaling>(name(7));
    call_records = {modman::find_serial(name(8)), modman::find_serial(name(9))};
    kerberos = modman::find_serial(name(10));
    replication = ldapapi::find_for_replication(name(11));
    http_module = name(12);
    const bool complete =
        provider && tones && log.get() && directory_server.get() && modman::find_serial(name(5));
    directory = complete ? modman::find_interface<ldapapi>(name(0)) : nullptr;
    return directory;
}

} // namespace tarv_os
