#include "common/dect/master/trunks/trunk_table.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/context/role_change.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/trunks/registration_pace.h"
#include "common/dect/master/trunks/trunk_operations.h"

namespace tarv_os {

constexpr uint32_t trunk_alarm = 0x30205;
constexpr uint16_t default_port = 1720; // of H.323

trunk_table::trunk_table(master_context& master)
    : master_(master), supervision_(master.self, [this] {
          use_primary();
          notify_observers();
      }) {}

// ---- The configuration

void trunk_table::clear_configuration() {
    lines_.clear();
}

void trunk_table::read_configuration(std::string_view value) {
    const std::vector<trunk_line> read = read_trunk_lines(value);
    lines_.assign(read.begin(), read.end());
}

void trunk_table::set_password(uint16_t number, std::string password) {
    for (trunk_line& line : lines_)
        if (line.number == number)
            line.password = password;
}

bool running_trunk::runs(const trunk_line& line) const {
    return addr == line.addr && gk_port == line.gk_port &&
           (local_port == line.local_port || (!local_port && line.local_port == default_port));
}

bool trunk_table::apply_configuration() {
    if (!master_.trunk_mode() || master_.role.mode() == master_mode::off)
        return true;
    const size_t before = trunks_.size();
    const bool keeps_trunks = create_trunks();
    set_states_by_lines(trunks_.size() > before);
    return keeps_trunks;
}

bool trunk_table::create_trunks() {
    bool restart = false;
    size_t matched = 0;
    const size_t before = trunks_.size();
    for (trunk_line& line : lines_) {
        if (matched < before && !trunks_[matched].runs(line)) {
            restart = true;
            continue;
        }
        if (matched == trunks_.size())
            trunks_.push_back(
                {.addr = line.addr,
                 .local_port = line.local_port,
                 .gk_port = line.gk_port,
                 .password = line.password,
                 .endpoint = master_.endpoints.make_trunk({.gk = line.addr,
                                                           .port = line.local_port,
                                                           .gk_port = line.gk_port,
                                                           .password = line.password})});
        running_trunk& trunk = trunks_[matched++];
        trunk.primary = line.primary;
        line.trunk = &trunk;
        if (std::exchange(trunk.password, line.password) != line.password)
            trunk.endpoint->update_key(line.password);
    }
    return !restart && matched >= before;
}

void trunk_table::set_states_by_lines(bool has_new_trunks) {
    bool primary_changed = false;
    for (running_trunk& trunk : trunks_) {
        const bool primary = trunk.primary;
        if (master_.options.status_inq_enabled && primary) {
            supervise(trunk);
            continue;
        }
        trunk.monitor.reset();
        const bool was_active = trunk.state == trunk_line_state::active;
        const bool was_primary = was_active && in_use_ == trunk_use::primary;
        if (has_new_trunks || (was_primary && !primary))
            set_state(trunk, trunk_line_state::standby);
        if (primary && trunk.state != trunk_line_state::active)
            set_state(trunk, trunk_line_state::active);
        primary_changed |= primary ? !was_active : was_primary;
    }
    if (in_use_ == trunk_use::redundant)
        use_redundant();
    else if (primary_changed)
        master_.pace.start(); // also for handsets that were added before the trunks
}

void trunk_table::update_keys() {
    for (const running_trunk& trunk : trunks_)
        trunk.endpoint->update_key(trunk.password);
}

// ---- Running trunks

const running_trunk* trunk_table::at(const signaling* stack) const {
    const auto found = std::ranges::find(trunks_, stack, &running_trunk::stack);
    return stack && found != trunks_.end() ? &*found : nullptr;
}

const running_trunk* trunk_table::next_up(const signaling* after) const {
    size_t start = 0;
    while (start < trunks_.size() && trunks_[start].stack() != after)
        ++start;
    const size_t first = start == trunks_.size() ? 0 : start + 1;
    for (size_t i = 0; i < trunks_.size(); ++i) {
        const running_trunk& next = trunks_[(first + i) % trunks_.size()];
        if (next.state == trunk_line_state::active)
            return &next;
    }
    return nullptr;
}

const running_trunk* trunk_table::next_in_use() {
    const running_trunk* const next = next_up(last_used_);
    if (next)
        last_used_ = next->stack();
    return next;
}

void running_trunk::address(sig_event_setup& setup) const {
    setup.addr = addr;
    setup.port = gk_port;
}

bool trunk_table::any_healthy(trunk_use which) const {
    return std::ranges::any_of(trunks_, [&](const running_trunk& each) {
        return each.primary == (which == trunk_use::primary) && each.is_healthy();
    });
}

// ---- Trunk states

void trunk_table::set_state(running_trunk& trunk, trunk_line_state state) {
    trunk.state = state;
    send_status(*trunk.endpoint);
}

void trunk_table::send_status(const dectmaster_ep& to) const {
    signaling* const stack = to.pbx().stack();
    if (!stack || master_.options.pbx_kind() != pbx_type::zuk)
        return;
    const bool in_use = std::ranges::any_of(trunks_, [&](const running_trunk& each) {
        return each.endpoint.get() == &to && each.state == trunk_line_state::active;
    });
    master_.self.send(*stack, trunk_status(in_use && master_.role.acting()));
}

void trunk_table::apply_states() {
    for (const running_trunk& trunk : trunks_)
        if (trunk.state == trunk_line_state::active)
            send_status(*trunk.endpoint);
}

void trunk_table::supervise(running_trunk& trunk) {
    if (!trunk.monitor)
        trunk.monitor = std::make_unique<dectmaster_status_monitor>(master_, trunk);
}

void trunk_table::answer_received(const signaling* from) {
    const auto trunk = std::ranges::find(trunks_, from, &running_trunk::stack);
    if (!from || trunk == trunks_.end() || !trunk->monitor)
        return;
    trunk->monitor->answered();
    if (trunk->state == trunk_line_state::active || trunk->state == trunk_line_state::up)
        return;
    if (trunk->primary == (in_use_ == trunk_use::primary)) {
        set_state(*trunk, trunk_line_state::active);
    } else if (trunk->primary) {
        set_state(*trunk, trunk_line_state::up);
    } else {
        trunk->state = trunk_line_state::standby;
        return;
    }
    trunk_up(*trunk);
}

// A release only counts as an answer on a healthy trunk: the stack itself also releases calls that
// it can't deliver to the PBX.
void trunk_table::call_released(const signaling* over, const cause_ie& cause) {
    const running_trunk* trunk = at(over);
    if (trunk && trunk->is_healthy() && cause.value() != cause_channel_unavailable)
        answer_received(over);
}

void trunk_table::fail(running_trunk& trunk) {
    if (!trunk.stack() || trunk.state == trunk_line_state::down)
        return;
    trunk.state = trunk_line_state::down;
    trunk_down(trunk);
    send_status(*trunk.endpoint);
}

// ---- Effects of a changed state

static std::string alarm_source(const master_context& master, const running_trunk& trunk) {
    return lib_string("%s: trunk %i", master.name, mem_stamp(trunk.endpoint.get()));
}

void trunk_table::clear_alarm(const running_trunk& trunk) {
    if (master_.options.trunk_log)
        master_.log.send(
            log_event_clear_alarm{.code = trunk_alarm, .source = alarm_source(master_, trunk)});
}

void trunk_table::notify_observers() {
    master_.change.monitors().notify(&master_state_monitor::trunks_changed, in_use_);
}

void trunk_table::trunk_down(running_trunk& trunk) {
    if (master_.options.trunk_log)
        master_.log.send(log_event_alarm{
            .code = trunk_alarm,
            .message = lib_string(
                "%s trunk (%a:%i:%i) is down.", trunk.primary ? "Primary" : "Redundant", trunk.addr,
                trunk.local_port ? trunk.local_port : default_port, trunk.gk_port),
            .source = alarm_source(master_, trunk)});

    // A run that is under way may concern other trunks, so it begins again with all handsets.
    const auto move_handsets = [&] {
        master_.pace.start(master_.pace.running() ? nullptr : trunk.stack());
    };
    if (in_use_ == trunk_use::primary) {
        if (any_healthy(trunk_use::primary))
            move_handsets();
        else
            use_redundant();
    } else if (trunk.primary) { // not in use, but the handsets may be about to return to it
        if (supervision_.running() && !any_healthy(trunk_use::primary))
            supervision_.stop();
    } else if (any_healthy(trunk_use::redundant)) {
        move_handsets();
    } else if (any_healthy(trunk_use::primary)) {
        use_primary();
    } else {
        master_.pace.start();
    }
    notify_observers();
}

void trunk_table::trunk_up(running_trunk& trunk) {
    const bool uses_redundant = in_use_ == trunk_use::redundant;
    const bool primary_returns = uses_redundant && trunk.primary;
    const bool stands_by =
        master_.role.mode() == master_mode::standby && !master_.role.taken_over();
    clear_alarm(trunk);
    if ((uses_redundant && !any_healthy(trunk_use::redundant)) || (primary_returns && stands_by)) {
        use_primary();
    } else {
        if (primary_returns && master_.options.prio_primary && !supervision_.running())
            supervision_.start(master_.options.supervision * ticks_per_second);
        master_.pace.start();
    }
    notify_observers();
}

// ---- Switching between primary and redundant trunks

bool trunk_table::may_switch_back() const {
    return in_use_ == trunk_use::redundant && master_.role.acting() &&
           any_healthy(trunk_use::primary);
}

void trunk_table::switch_to_primary() {
    use_primary();
    notify_observers();
}

void trunk_table::use_primary() {
    supervision_.stop();
    for (running_trunk& trunk : trunks_) {
        if (!trunk.primary) {
            trunk.monitor.reset();
            set_state(trunk, trunk_line_state::standby);
            clear_alarm(trunk);
        } else if (trunk.state != trunk_line_state::active &&
                   (trunk.is_healthy() || !master_.options.status_inq_enabled)) {
            set_state(trunk, trunk_line_state::active);
        }
    }
    in_use_ = trunk_use::primary;
    master_.pace.start();
}

void trunk_table::use_redundant() {
    if (in_use_ == trunk_use::primary || !master_.options.prio_primary)
        // Only stop the timer here: a new configuration mustn't postpone the return to the primary
        // trunks.
        supervision_.stop();
    bool any = false;
    for (running_trunk& trunk : trunks_) {
        if (trunk.primary)
            continue;
        any = true;
        if (master_.options.status_inq_enabled) {
            supervise(trunk);
            continue;
        }
        trunk.monitor.reset();
        set_state(trunk, trunk_line_state::standby);
        set_state(trunk, trunk_line_state::active);
    }
    in_use_ = trunk_use::redundant;
    if (!any)
        master_.pace.start();
}

} // namespace tarv_os
