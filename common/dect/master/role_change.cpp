#include "common/dect/master/context/role_change.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/peers/mobility_link.h"
#include "common/dect/master/peers/standby_masters.h"
#include "common/dect/master/radios/broadcast_gatekeeper.h"
#include "common/dect/master/radios/radio_gatekeeper.h"
#include "common/dect/master/radios/radio_supervision.h"
#include "common/dect/master/trunks/trunk_table.h"

namespace tarv_os {

constexpr uint32_t standby_active = 0x30201;
constexpr uint32_t mirror_active = 0x30206;
constexpr uint32_t mirror_inactive = 0x30207;

static log_event_error notice(const master_context& master, uint32_t code, const char* text) {
    return {.code = code, .message = text, .source = master.name};
}

void role_change::become_active() {
    const bool standby = role_.mode() == master_mode::standby;
    if ((!standby && role_.mode() != master_mode::mirror) || role_.acting())
        return;
    if (standby) {
        role_.taken_over_ = true;
        master_.log.send(log_event_alarm{
            .code = standby_active, .message = "Standby master active", .source = master_.name});
    } else {
        role_.mirror_active_ = true;
        master_.log.send(notice(master_, mirror_active, "Master active"));
        serve(true);
    }
    master_.missing_radios.restart_grace_period();
    master_.mobility.start();
    changed();
    master_.broadcast.activate();
    master_.endpoints.add_all();
    master_.endpoints.rebuild_emergency();
}

void role_change::serve(bool on) {
    dect_roles roles = master_.users.roles();
    roles.master = on;
    master_.users.set_roles(roles);
}

void role_change::become_inactive() {
    const bool standby = role_.mode() == master_mode::standby;
    if (role_.mode() == master_mode::mirror)
        serve(false);
    else if (!standby)
        return;
    if (!role_.acting())
        return;
    master_.mobility.unregister();
    master_.endpoints.remove_all();
    if (standby) {
        role_.taken_over_ = false;
        master_.log.send(log_event_clear_alarm{.code = standby_active, .source = master_.name});
    } else {
        role_.mirror_active_ = false;
        master_.log.send(notice(master_, mirror_inactive, "Master inactive"));
    }
    changed();
    master_.broadcast.deactivate();
    master_.gatekeeper.verify_all();
    master_.endpoints.rebuild_emergency();
    master_.missing_radios.check();
}

void role_change::changed() {
    notify_state();
    master_.trunks.apply_states();
}

void role_change::add(master_state_monitor& monitor) {
    monitors_.add(monitor);
    monitor.state_changed(role_.state(master_.standbys.address()));
}

void role_change::notify_state() {
    monitors_.notify(&master_state_monitor::state_changed, role_.state(master_.standbys.address()));
}

} // namespace tarv_os
