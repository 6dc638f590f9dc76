// Keeps a naming context of the device as a copy of one on a server.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/os/timer.h"
#include "common/protocol/ldap/directory/naming_context.h"
#include "common/protocol/ldap/ldap_api.h"

#include <set>

namespace tarv_os {

// Writes the state to the variable "STATUS" of the directory module's instance.
void ldap_publish_status(const ldapapi& service, ldap_replicator_state state);

// Requests notifications first and then copies page by page, so that no change is missed. Entries
// that the server doesn't have are deleted only after the last page.
class ldap_replicator final : public serial {
public:
    MEM_CLASS(ldap_replicator, "ldap_replicator")
    // Owned by the connection, and notifies its user of each state.
    ldap_replicator(ldap_conn& connection, ldapapi& service, ldap_store& store);
    ~ldap_replicator() override;

    void configure(ldap_event_replicator_config config); // starts again if the settings differ

private:
    enum : context_t { notifications = 16, pages };

    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t) override { start(); }
    void on_bind_complete(ldap_event_bind_complete& e);
    void on_search_result(ldap_event_search_result& e);
    void on_disconnected(ldap_event_disconnected&) { fail(); }

    void start();
    void try_next_server();
    void request_page(std::string cookie);
    void apply(const ldap_entry& entry);
    void copy_new_version(const ldap_entry& entry);
    bool waits_for_users();
    bool is_system_of_branch(const ldap_entry& entry) const;
    void complete();
    void fail();
    void hang_up();
    void set_state(ldap_replicator_state state);

    ldap_conn& connection_;
    ldapapi& service_;
    ldap_store& store_;
    ldap_event_replicator_config config_;
    naming_context* copy_ = nullptr;
    std::list<ldap_conn_config> untried_;
    serial_ptr<ldap_conn> server_;
    // Guids of copied entries, until the copy is complete.
    std::set<std::string, std::less<>> copied_;
    bool server_has_users_ = false;
    unsigned answers_without_users_ = 0; // in a row, while the copy has users
    // The server's last version of each DECT system and each entry of our own location. Like the
    // copy, it outlives the replicator.
    naming_context* originals_ = nullptr;
    ldap_replicator_state state_ = ldap_replicator_state::disabled;
    p_timer retry_timer_{*this};
};

} // namespace tarv_os
