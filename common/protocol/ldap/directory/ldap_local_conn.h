// A connection to the directory in the device.
#pragma once

#include "common/protocol/ldap/directory/ldap_search.h"
#include "common/protocol/ldap/ldap_api.h"

namespace tarv_os {

class ldap_replicator;

class ldap_local_conn final : public ldap_conn {
public:
    MEM_CLASS(ldap_local_conn, "ldap_local_conn")
    // The service and the store must outlive the connection.
    ldap_local_conn(ldapapi& service, ldap_store& store, const ldap_conn_config& config);
    ~ldap_local_conn() override;

private:
    void serial_event(serial* sender, event& e) override;
    void on_bind(ldap_event_bind& e);
    void on_unbind(ldap_event_unbind& e);
    void on_search(ldap_event_search& e);
    void on_add(ldap_event_add& e);
    void on_modify(ldap_event_modify& e);
    void on_add_replace(ldap_event_tarv_add_replace& e);
    void on_delete(ldap_event_delete& e);
    void on_ctl(ldap_event_ctl& e);
    void on_replicator_config(ldap_event_replicator_config& e);
    void on_replicator_close(ldap_event_replicator_close& e);

    template <class Result, class Request, class Write>
    void write(const Request& e, Write to_entry);

    ldapapi& service_;
    ldap_store& store_;
    const std::string own_context_;     // see ldap_conn_config
    naming_context* context_ = nullptr; // null while the connection isn't bound
    std::list<ldap_notification> notifications_;
    std::unique_ptr<ldap_replicator> replicator_;
};

} // namespace tarv_os
