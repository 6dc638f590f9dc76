// The other PBXs of an installation: the master of this one, the active PBX for which it is the
// standby, and the PBXs that serve users of other locations.
#pragma once

#include "common/os/memory.h"
#include "common/pbx/users/pbx_address.h"

#include <functional>
#include <memory>
#include <string>

namespace tarv_os {

class user_signaling;
class pbx_api;
class pbx_replication;
class pbx_user;

std::string standby_name(std::string_view location); // name under which its standby PBX registers

class peer_systems {
public:
    // `state_changed` is called when the master comes or goes, and when something that a stop waits
    // for has ended.
    peer_systems(pbx_api& pbx, std::function<void()> state_changed);
    ~peer_systems();

    // The registered object through which a user of another location is reached: the object of the
    // location or, if that isn't registered, `_MASTER_`. Null if this PBX serves the user itself,
    // which it also does in place of an absent PBX.
    pbx_user* resolve_object(const pbx_user& user) const;
    // The object `_MASTER_`, or null if this PBX isn't registered at a master. The master may know
    // users and numbers that this PBX doesn't know.
    pbx_user* registered_master() const;
    // Whether the object is another PBX, whose information about callers is trusted.
    bool is_pbx(const pbx_user& object) const;
    // Address of the PBX for which the object stands.
    pbx_address serving_address(const pbx_user& object) const;
    pbx_address location_address(std::string_view location) const;
    // Called when that PBX has registered at this one, or this one at that PBX.
    void pbx_registered(const pbx_user& object) const;

    // True if this is a standby PBX that has registered at the active one. It then leaves phones
    // and clients to the active PBX.
    bool master_registered() const;
    bool standby_active() const; // this PBX stands in for the active one
    ip_addr master_address() const;

    pbx_replication& replication() const { return *replication_; }
    void secrets_changed(); // updates directory server, replicator and standby
    void slave_password_changed();

    void start();
    void stop();          // ends the registration at the master
    bool stopped() const; // registration and replicator have ended
    void stop_standby();

private:
    void register_as_slave();
    void register_as_standby();
    void start_slave();
    void active_changed();
    void update_key(user_signaling& registration, const std::string& password) const;
    std::string slave_document() const;

    pbx_api& pbx_;
    const std::function<void()> state_changed_;
    const std::unique_ptr<pbx_replication> replication_;
    std::unique_ptr<user_signaling> slave_;
    std::unique_ptr<user_signaling> standby_;
    std::string slave_document_;
    bool slave_started_ = false;
    bool is_passive_ = false; // a standby whose active PBX works
};

} // namespace tarv_os
