#include "common/pbx/client/directory/pbx_client_ldap.h"

#include "common/os/debug.h"
#include "common/pbx/client/client.h"
#include "common/pbx/pbx_api.h"
#include "common/protocol/ldap/ldap_event.h"

namespace tarv_os {

pbx_client_ldap* pbx_client_ldap::create(pbx_client& client, const pbx_client_ldap_config& config,
                                         pbx_client_ldap_user& user) {
    ldapapi* directory =
        config.on_server ? client.external_directory() : client.internal_directory();
    return directory
               ? &client.keep(std::make_unique<pbx_client_ldap>(client, *directory, config, user))
               : nullptr;
}

pbx_client_ldap::pbx_client_ldap(pbx_client& client, ldapapi& directory,
                                 const pbx_client_ldap_config& config, pbx_client_ldap_user& user)
    : serial(client, "PBX_CLIENT_LDAP", client.level()), client_(client), directory_(&directory),
      config_(&config), user_(&user) {
    const bool internal = config.kind == directory_kind::internal;
    connection_ = directory.create_conn({.user = this,
                                         .addr = config.addr,
                                         .port = config.port,
                                         .name = internal ? "LDAP_INTERNAL" : "LDAP_EXTERNAL",
                                         .trace = trace,
                                         .tls = config.tls,
                                         .own_context = client.pbx().module().instance_name()});
    send(connection_.get(), ldap_event_bind{.dn = config.dn, .password = config.password});
}

pbx_client_ldap::~pbx_client_ldap() {
    disconnect();
    watch("_pbx_client_ldap");
}

void pbx_client_ldap::disconnect() {
    if (serial* connection = connection_.take())
        send(directory_.get(), serial_event_close{connection});
}

void pbx_client_ldap::release() {
    config_ = nullptr;
    user_ = nullptr;
    if (std::exchange(bound_, false))
        send(connection_.get(), ldap_event_unbind{});
}

void pbx_client_ldap::start(directory_query query) {
    query_ = std::move(query);
    search();
}

void pbx_client_ldap::search() {
    if (!bound_ || !query_ || searching_ || !user_)
        return;
    std::string filter = config_->filter(*std::exchange(query_, std::nullopt));
    if (filter.empty())
        return user_->search_result(*this, {});
    constexpr uint32_t max_entries = 25;
    constexpr uint32_t for_users =
        ldap_search_flag::visible_only | ldap_search_flag::number_from_root;
    searching_ = true;
    send(connection_.get(),
         ldap_event_search{.base = config_->base,
                           .scope = config_->scope,
                           .filter = filter,
                           .attributes = config_->attributes(),
                           .size_limit = max_entries,
                           .flags = config_->kind == directory_kind::internal ? for_users : 0});
}

void pbx_client_ldap::serial_event(serial*, event& e) {
    dispatch<&pbx_client_ldap::on_bind_complete, &pbx_client_ldap::on_search_result,
             &pbx_client_ldap::on_disconnected>(*this, e);
}

void pbx_client_ldap::on_bind_complete(ldap_event_bind_complete&) {
    if (!user_)
        return send(connection_.get(), ldap_event_unbind{});
    bound_ = true;
    search();
}

void pbx_client_ldap::on_search_result(ldap_event_search_result& e) {
    searching_ = false;
    if (!user_)
        return;
    std::vector<pbx_client_directory_entry> found;
    for (const ldap_entry& entry : e.entries)
        if (pbx_client_directory_entry each = config_->read(entry); !each.key.empty())
            found.push_back(std::move(each));
    user_->search_result(*this, std::move(found));
}

void pbx_client_ldap::on_disconnected(ldap_event_disconnected&) {
    bound_ = searching_ = false;
    if (pbx_client_ldap_user* user = std::exchange(user_, nullptr))
        user->search_closed(*this);
    disconnect();
    send(client_, serial_event_close{this});
}

} // namespace tarv_os
