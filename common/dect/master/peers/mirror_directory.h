// The directory of a mirror: the active mirror offers it, and the replicator of the other mirror
// copies it.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/ldap/ldap_api.h"
#include "common/protocol/ldap/ldap_event.h"

namespace tarv_os {

class mirror_directory {
public:
    enum class copy_state : uint8_t { disabled, active, synchronized };

    mirror_directory(serial& user, serial_ref server, serial_ptr<ldapapi> client)
        : user_(user), server_(std::move(server)), client_(std::move(client)) {}

    struct access {
        text context; // part of the directory, such as "PBX0"
        text user;
        text password;
        friend bool operator==(const access&, const access&) = default;
    };
    void offer(const access& as); // call again after changes
    void withdraw(const access& as);
    void copy_from(const ip_addr& other, const access& as);
    void stop_copying();

    void copy_changed(const ldap_event_replication_update& e);
    void copy_closed();

    bool offered() const { return offered_.has_value(); }
    copy_state copy() const { return copy_; }
    // True while a replicator exists, even if it is closing.
    bool copies() const { return replicator_; }

private:
    serial& user_;
    serial_ref server_;
    serial_ptr<ldapapi> client_;
    serial_ptr<ldap_conn> replicator_;
    std::optional<access> offered_;
    copy_state copy_ = copy_state::disabled;
};

} // namespace tarv_os
