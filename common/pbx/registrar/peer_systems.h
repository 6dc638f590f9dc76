// The other PBXs of an installation: this one's master, the one that it stands by for, and those
// that serve the users of other locations.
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

std::string standby_name(std::string_view location); // under which its standby PBX registers

class peer_systems {
public:
    // Tells when the master comes or goes, and when something that a stop waits for has ended.
    peer_systems(pbx_api& pbx, std::function<void()> state_changed);
    ~peer_systems();

    // The registered object through which a user of another location is reached: that of his
    // location, else `_MASTER_`. Null when he is served here, if need be in that PBX's place.
    pbx_user* resolve_object(const pbx_user& user) const;
    // `_MASTER_`, while this PBX is registered there: who is unknown here may be known to it.
    pbx_user* registered_master() const;
    // Whether calls from that object come from another PBX, whose word on the caller counts.
    bool is_pbx(const pbx_user& object) const;
    pbx_address serving_address(const pbx_user& object) const; // of such an object
    pbx_address location_address(std::string_view location) const;
    void came_up(const pbx_user& object) const; // it has registered, or this PBX there

    // A standby PBX leaves phones and clients to the active one while it is registered there.
    bool master_registered() const;
    bool standby_active() const; // it serves in that one's place
    ip_addr master_address() const;

    pbx_replication& replication() const { return *replication_; }
    void secrets_changed(); // the directory server, the replicator and the standby follow

    void start();
    void stop();          // towards the master
    bool stopped() const; // that has ended, and so has the replicator
    void stop_standby();

private:
    void register_as_slave();
    void register_as_standby();
    void start_slave();
    void active_changed();
    std::string slave_document() const;

    pbx_api& pbx_;
    const std::function<void()> state_changed_;
    const std::unique_ptr<pbx_replication> replication_;
    std::unique_ptr<user_signaling> slave_;
    std::unique_ptr<user_signaling> standby_;
    std::string slave_document_;
    bool slave_started_ = false;
};

} // namespace tarv_os
