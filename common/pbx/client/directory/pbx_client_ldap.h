// A client's search in one directory, over its own connection.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/pbx/client/directory/pbx_client_ldap_config.h"

namespace tarv_os {

class ldap_conn;
class ldapapi;
class pbx_client;
class pbx_client_ldap;
struct ldap_event_bind_complete;
struct ldap_event_disconnected;
struct ldap_event_search_result;

class pbx_client_ldap_user {
public:
    virtual void search_result(pbx_client_ldap& from,
                               std::vector<pbx_client_directory_entry> found) = 0;
    // The directory has disconnected: no results follow, and `from` can't search again.
    virtual void search_closed(pbx_client_ldap& /*from*/) {}

protected:
    ~pbx_client_ldap_user() = default;
};

// Owned by the pbx_client; ends some time after release().
class pbx_client_ldap final : public serial {
public:
    MEM_CLASS(pbx_client_ldap, "pbx_client_ldap")

    // Null if no module can reach the directory. User and configuration must live until release().
    static pbx_client_ldap* create(pbx_client& client, const pbx_client_ldap_config& config,
                                   pbx_client_ldap_user& user);
    pbx_client_ldap(pbx_client& client, ldapapi& directory, const pbx_client_ldap_config& config,
                    pbx_client_ldap_user& user);
    ~pbx_client_ldap() override;

    // Only one search at a time. The result may arrive before this returns.
    void start(directory_query query);
    void release();

private:
    void serial_event(serial* sender, event& e) override;
    void on_bind_complete(ldap_event_bind_complete&);
    void on_search_result(ldap_event_search_result& e);
    void on_disconnected(ldap_event_disconnected&);
    void search();
    void disconnect();

    pbx_client& client_;
    serial_ptr<ldapapi> directory_;
    serial_ptr<ldap_conn> connection_;
    const pbx_client_ldap_config* config_;
    pbx_client_ldap_user* user_; // null after release()
    std::optional<directory_query> query_;
    bool bound_ = false;
    bool searching_ = false;
};

} // namespace tarv_os
