// The sub-object "pbx_client" of a PBX, which serves the clients of its users.
//
// Clients send XML over HTTP. Each request is the command "pbx-client-message" with one option per
// argument, and its answer is one element. To receive notifications, a client leaves one request
// open. It is answered when something happens.
#pragma once

#include "common/os/config.h"
#include "common/os/modular.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/ldap/ldap_api.h"

#include <deque>
#include <list>
#include <map>

namespace tarv_os {

class pbx_api;
class pbx_client_request;
class pbx_client_session;

struct pbx_client_options final : config_context {
    config_bool disable_presence{this, "disable-presence"}; // clients show no presence
    config_bool disable_log{this, "disable-log"};           // failed meetings aren't logged
    config_bool disable_search_external{this, "disable-search-external"};
    config_bool log{this, "log"};
    // Password of the account "ldap-guest", with which clients search the device's directory.
    config_text ldap_guest_password{this, "ldap-guest-pwd", "qwmzt"};
};

class pbx_client final : public modular_entity, public serial {
public:
    MEM_CLASS(pbx_client, "pbx_client")
    // After type and name, the arguments may name two modules for directory searches: one for the
    // PBX's own directory, and one that can reach external directories.
    pbx_client(modular& owner, arguments args);
    ~pbx_client() override;

    using modular_entity::name;
    pbx_api& pbx() const { return pbx_; }
    const pbx_client_options& options() const { return options_; }
    // Null if not configured.
    ldapapi* internal_directory() const { return internal_directory_.get(); }
    ldapapi* external_directory() const { return external_directory_.get(); }

    // Creates the configured provider of meetings. Null if its configuration is incomplete.
    std::unique_ptr<serial> create_appshare_client(serial& user) const;
    bool appshare_available() const;
    // Owns a search or meeting until it sends SERIAL_CLOSE: it may outlive its client's session.
    template <class Object>
    Object& keep(std::unique_ptr<Object> object) {
        Object& kept = *object;
        kept_.push_back(std::move(object));
        places_[&kept] = std::prev(kept_.end());
        return kept;
    }

    void log(const char* what) const; // does nothing without the option "log"
    void log(const pbx_client_session& session, const char* what) const;
    void end(pbx_client_session& session, const char* reason); // deletes the session

private:
    bool cmd(bool is_new, arguments args) override;
    packet path_cmd(serial& requester, arguments words, const char* path) override;
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t session) override;

    packet session_info() const;
    packet info() const;
    packet answer(serial& requester, const pbx_client_request& request);
    packet connect(const pbx_client_request& request);
    void limit_unauthenticated();
    packet answer(serial& requester, pbx_client_session& session,
                  const pbx_client_request& request);
    packet log_in(pbx_client_session& session, const pbx_client_request& request);
    packet refuse(const char* reason) const;

    pbx_api& pbx_;
    pbx_client_options options_;
    const serial_ptr<ldapapi> internal_directory_;
    const serial_ptr<ldapapi> external_directory_;
    std::list<std::unique_ptr<serial>> kept_; // searches and meetings, the oldest first
    std::map<const serial*, std::list<std::unique_ptr<serial>>::iterator> places_;
    std::map<uint32_t, std::unique_ptr<pbx_client_session>> sessions_;
    std::deque<uint32_t> latest_; // ids of the latest sessions, whether logged in or not
};

} // namespace tarv_os
