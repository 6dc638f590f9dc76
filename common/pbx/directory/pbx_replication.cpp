#include "common/pbx/directory/pbx_replication.h"

#include "common/os/modular.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/protocol/kerberos/kerberos_event.h"

namespace tarv_os {

constexpr const char* replication_user = "_PBX_";

pbx_replication::pbx_replication(pbx_api& pbx, std::function<void()> closed)
    : pbx_receiver(pbx), pbx_(pbx), closed_(std::move(closed)) {}

pbx_replication::~pbx_replication() {
    drop_connection();
}

void pbx_replication::offer_directory() {
    offered_ = true;
    pbx_.own_serial().send(pbx_.links().directory_server,
                           ldap_event_server_map_dn{.outer_name = pbx_.settings().system_name,
                                                    .inner_name = pbx_.module().instance_name(),
                                                    .user = replication_user,
                                                    .password = pbx_.secrets().password()});
}

void pbx_replication::password_changed() {
    if (offered_)
        offer_directory();
    if (running_)
        replication_setup();
}

void pbx_replication::stop() {
    running_ = false;
    close();
    serial& own = pbx_.own_serial();
    own.send(pbx_.links().kerberos, kerberos_event_deregister_realm{});
    offered_ = false;
    own.send(pbx_.links().directory_server,
             ldap_event_server_map_dn{.outer_name = pbx_.settings().system_name,
                                      .inner_name = pbx_.module().instance_name()});
}

void pbx_replication::replication_setup() {
    const pbx_settings& settings = pbx_.settings();
    if (!running_ || closing_ || !pbx_.links().replication)
        return;
    const bool wanted = settings.mode == pbx_mode::slave
                            ? settings.from_master.on && !settings.is_dyn_instance
                            : settings.is_standby() && settings.from_active.on;
    if (!wanted) {
        pbx_.own_serial().send(pbx_.links().kerberos, kerberos_event_ldap_update_replicator{});
        close();
    } else if (pbx_.secrets().has_password()) {
        configure();
    }
}

void pbx_replication::configure() {
    const pbx_settings& settings = pbx_.settings();
    const bool is_slave = settings.mode == pbx_mode::slave;
    const pbx_settings::replication& how = is_slave ? settings.from_master : settings.from_active;
    const ip_addr first = is_slave ? settings.master : settings.standby_for;
    const ip_addr second = is_slave ? settings.alt_master : ip_addr();
    const auto server_at = [&](const ip_addr& addr) {
        return lib_string("%#a:%u", addr, how.tls ? ldap_tls_port : ldap_port);
    };

    serial& own = pbx_.own_serial();
    own.send(pbx_.links().kerberos,
             kerberos_event_ldap_update_replicator{
                 .first = first, .second = second, .tls = how.tls, .on = true});
    if (!connection_)
        connection_ = pbx_.links().replication->create_conn(
            {.user = &own, .context = context(), .name = "PBX-REP", .trace = own.trace});
    const std::string dn = lib_string("cn=%s", pbx_.module().instance_name());
    own.send(connection_.get(),
             ldap_event_replicator_config{.server = server_at(first),
                                          .alt_server = is_slave ? text(server_at(second)) : text(),
                                          .user = replication_user,
                                          .password = pbx_.secrets().password(),
                                          .remote_dn =
                                              how.id.empty() ? dn : lib_string("%s-%s", dn, how.id),
                                          .local_dn = dn,
                                          .location = how.local_only ? settings.location : text(),
                                          .own_location = is_slave ? settings.location : text()});
}

void pbx_replication::close() {
    if (connection_ && !std::exchange(closing_, true))
        pbx_.own_serial().send(*connection_, ldap_event_replicator_close{});
}

void pbx_replication::drop_connection() {
    if (serial* closing = connection_.take())
        pbx_.own_serial().send(pbx_.links().replication.get(),
                               serial_event_close{.closing = closing});
}

void pbx_replication::on_event(serial*, event& e) {
    if (const auto* update = e.as<ldap_event_replication_update>()) {
        state_ = update->state;
    } else if (e.is<ldap_event_replicator_close>() && std::exchange(closing_, false)) {
        state_ = ldap_replicator_state::disabled;
        drop_connection();
        closed_();
        replication_setup(); // the settings may have changed since the close
    }
}

const char* pbx_replication::state_name() const {
    return connection_ ? ldap_replicator_state_name(state_) : nullptr;
}

} // namespace tarv_os
