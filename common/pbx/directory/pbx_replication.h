// Offers this PBX's directory to other PBXs, and copies the directory of its master or active PBX.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/pbx/pbx_receiver.h"
#include "common/protocol/ldap/ldap_event.h"

#include <functional>

namespace tarv_os {

class pbx_replication final : pbx_receiver {
public:
    pbx_replication(pbx_api& pbx, std::function<void()> closed);
    ~pbx_replication();

    void offer_directory(); // lets PBXs that know the password read the directory
    void password_changed();
    void replication_setup(); // starts, changes or ends the replicator according to the settings
    void start() { running_ = true; }
    void stop();

    bool closed() const { return !connection_; }
    const char* state_name() const; // null if nothing is replicated

private:
    void on_event(serial* sender, event& e) override;
    void configure();
    void close();
    void drop_connection();

    pbx_api& pbx_;
    const std::function<void()> closed_;
    bool running_ = false;
    bool offered_ = false;
    serial_ptr<serial> connection_;
    bool closing_ = false;
    ldap_replicator_state state_ = ldap_replicator_state::disabled;
};

} // namespace tarv_os
