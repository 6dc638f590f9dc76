// The module `ldapdir NAME 0 [TCP [TLS]]`: the directory of the device, and connections to LDAP
// servers.
#include "common/os/module.h"
#include "common/protocol/ldap/directory/ldap_dn.h"
#include "common/protocol/ldap/directory/ldap_local_conn.h"
#include "common/protocol/ldap/net/ldap_client_conn.h"
#include "common/protocol/ldap/net/ldap_replicator.h"
#include "common/protocol/ldap/net/ldap_server.h"

namespace tarv_os {

namespace {

class ldapdir final : public ldapapi, public module_entity {
public:
    explicit ldapdir(arguments args);

    serial* get_serial() override { return this; }
    void* get_interface(interface_id wanted) override;
    ldap_conn* create_conn(const ldap_conn_config& config) override;

private:
    void serial_event(serial* sender, event& e) override;
    void on_close(serial_event_close& e) { connections_.erase(e.closing); }
    void on_ctl(ldap_event_ctl& e);

    const std::shared_ptr<ldap_store> store_ = ldap_store::of_device();
    ldap_transports transports_;
    ldap_server server_{*this, *store_, transports_};
    std::map<const serial*, std::unique_ptr<ldap_conn>> connections_;
};

socket_provider* provider_at(arguments args, size_t position) {
    return position < args.size() ? modman::find_interface<socket_provider>(args[position])
                                  : nullptr;
}

bool is_this_device(const ip_addr& addr) {
    constexpr ip_addr loopback{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};
    return ip_addr_is_any(addr) || addr == loopback;
}

ldapdir::ldapdir(arguments args)
    : ldapapi(args[0], *this), module_entity(args[0]),
      transports_(*this, provider_at(args, 2), provider_at(args, 3)) {
    if (text(args[0]) == "LDAPREP0") // DECT waits for this before it lets handsets subscribe
        ldap_publish_status(*this, ldap_replicator_state::disabled);
}

void* ldapdir::get_interface(interface_id wanted) {
    return ldapapi::get_interface(wanted == interface_id::directory_replication ? id : wanted);
}

ldap_conn* ldapdir::create_conn(const ldap_conn_config& config) {
    std::unique_ptr<ldap_conn> made;
    if (is_this_device(config.addr))
        made = std::make_unique<ldap_local_conn>(*this, *store_, config);
    else
        made = std::make_unique<ldap_client_conn>(*this, transports_, config);
    made->bind(*config.user, config.context);
    ldap_conn* connection = made.get();
    connections_[connection] = std::move(made);
    return connection;
}

void ldapdir::serial_event(serial* sender, event& e) {
    if (const auto* mapping = e.as<ldap_event_server_map_dn>())
        server_.map(sender, *mapping);
    else if (!answer(*sender, e))
        dispatch<&ldapdir::on_close, &ldapdir::on_ctl>(*this, e);
}

void ldapdir::on_ctl(ldap_event_ctl& e) {
    if (e.code == ldap_event_ctl::delete_context)
        store_->context(ldap_context_name(e.argument)).clear();
}

module_of<ldapdir> ldapdir_kind("ldapdir");

} // namespace

} // namespace tarv_os
