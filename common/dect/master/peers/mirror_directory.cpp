#include "common/dect/master/peers/mirror_directory.h"

#include "common/lib/format.h"

namespace tarv_os {

void mirror_directory::offer(const access& as) {
    if (offered_ == as)
        return;
    offered_ = as;
    user_.send(server_, ldap_event_server_map_dn{.outer_name = as.context,
                                                 .inner_name = as.context,
                                                 .user = as.user,
                                                 .password = as.password});
}

void mirror_directory::withdraw(const access& as) {
    if (std::exchange(offered_, std::nullopt))
        user_.send(server_,
                   ldap_event_server_map_dn{.outer_name = as.context, .inner_name = as.context});
}

void mirror_directory::copy_from(const ip_addr& other, const access& as) {
    if (replicator_ || !client_ || ip_addr_is_any(other))
        return;
    replicator_ = client_->create_conn({.user = &user_, .name = "MASTER-REP"});
    if (!replicator_)
        return;
    copy_ = copy_state::active;
    user_.send(*replicator_,
               ldap_event_replicator_config{.server = lib_string("%#a:%u", other, ldap_tls_port),
                                            .user = as.user,
                                            .password = as.password,
                                            .remote_dn = "cn=" + std::string(as.context.view())});
}

void mirror_directory::stop_copying() {
    if (replicator_ && std::exchange(copy_, copy_state::disabled) != copy_state::disabled)
        user_.send(*replicator_, ldap_event_replicator_close{});
}

void mirror_directory::copy_changed(const ldap_event_replication_update& e) {
    if (copy_ != copy_state::disabled)
        copy_ = e.state == ldap_replicator_state::completed ? copy_state::synchronized
                                                            : copy_state::active;
}

void mirror_directory::copy_closed() {
    ldap_conn* const ended = replicator_.take();
    copy_ = copy_state::disabled;
    if (ended && client_)
        user_.send(*client_, serial_event_close{.closing = ended});
}

} // namespace tarv_os
