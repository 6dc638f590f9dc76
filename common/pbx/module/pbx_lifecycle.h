// Starts and stops a PBX, and publishes its state.
#pragma once

#include "common/os/event.h"

namespace tarv_os {

class pbx_api;

struct pbx_event_start {
    static constexpr event_type type{0x2100, "PBX_START"};
};

struct pbx_event_user_kill {
    static constexpr event_type type{0x2102, "PBX_USER_KILL"};
};

class pbx_lifecycle {
public:
    explicit pbx_lifecycle(pbx_api& pbx) : pbx_(pbx) {}

    bool may_start() const { return state_ == state::stopped; }
    bool running() const { return state_ == state::running; }

    void start();
    void stop();
    void proceed(); // continues the start or stop if nothing is left to wait for
    bool on_event(event& e);
    void write_info() const;

private:
    // A stop first ends the connections to other systems, then the users, then the interfaces.
    enum class state : uint8_t { stopped, running, leaving, deleting, detaching };

    void on_start(pbx_event_start&);
    void on_user_kill(pbx_event_user_kill&);
    void publish_login() const;
    void delete_built_in_objects();

    pbx_api& pbx_;
    state state_ = state::stopped;
    std::shared_ptr<const void> unknown_filter_; // keeps the filter in the administration's lists
};

} // namespace tarv_os
