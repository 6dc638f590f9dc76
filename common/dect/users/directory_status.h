// State of the directory's replication from another system.
#pragma once

#include "common/os/vars.h"

namespace tarv_os {

struct users_context;

class directory_status {
public:
    explicit directory_status(users_context& database); // reads the variables and watches them

    bool enabled() const { return enabled_; } // the directory has a replicator
    bool allows_subscribing() const;          // on a master, when the replication has settled

    // The attributes that the replicator leaves alone, as XML for the pages.
    const std::string& local_attributes() const { return local_attributes_; }
    bool is_ipei_local() const { return ipei_is_local_; }

    void on_status(const vars_notify& e);
    void on_local_attributes(const vars_notify& e);

private:
    void read_local_attributes(const std::optional<vars_record>& value);
    void report(bool fault);

    users_context& database_;
    bool enabled_ = false;
    bool settled_ = false;
    std::string local_attributes_;
    bool ipei_is_local_ = false;
};

} // namespace tarv_os
