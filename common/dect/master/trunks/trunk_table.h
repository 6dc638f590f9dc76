// The registrations over which handsets are reached in trunk mode, their supervision, and the
// switch between the primary and the redundant ones.
#pragma once

#include "common/dect/master/handsets/dectmaster_ep.h"
#include "common/dect/master/trunks/status_monitor.h"
#include "common/dect/master/trunks/trunk_configuration.h"
#include "common/dect/master_state.h"
#include "common/os/counted_as.h"

#include <deque>
#include <list>

namespace tarv_os {

enum class trunk_line_state : uint8_t { unknown, active, up, down, standby };

struct running_trunk {
    ip_addr addr;
    uint16_t local_port = 0, gk_port = 0;
    std::string password;
    std::unique_ptr<dectmaster_ep> endpoint;
    bool primary = false;
    trunk_line_state state = trunk_line_state::unknown;
    std::unique_ptr<dectmaster_status_monitor> monitor; // null: it isn't supervised

    signaling* stack() const { return endpoint->pbx().stack(); }
    bool runs(const trunk_line& line) const; // that line, and no other
    bool is_healthy() const {
        return !monitor || (!monitor->is_failing() && state != trunk_line_state::down);
    }
    void address(sig_event_setup& setup) const; // to its far end
};

class trunk_table {
public:
    using lines = std::list<trunk_line, counted_as<"dectmaster_trunk_cfg", trunk_line>>;

    explicit trunk_table(master_context& master);

    // ---- The configuration

    void clear_configuration();                      // before a command line is read
    void read_configuration(std::string_view value); // of its option
    const lines& configuration() const { return lines_; }
    void set_password(uint16_t number, std::string password); // at once; then apply_configuration()
    // False when only a restart applies it.
    bool apply_configuration();
    void update_keys(); // the system's password, which goes before theirs, is another one

    // ---- Those that run; null for none

    const std::deque<running_trunk>& all() const { return trunks_; }
    const running_trunk* next_up(const signaling* after) const; // in use, around the list
    const running_trunk* next_in_use();                         // each in turn
    const running_trunk* at(const signaling* stack) const;

    trunk_use in_use() const { return in_use_; }
    bool may_switch_back() const;
    void switch_to_primary();
    void apply_states();                             // the master has begun or ceased to act
    void send_status(const dectmaster_ep& to) const; // whether it is a trunk in use

    void answer_received(const signaling* from);                      // to a status inquiry
    void call_released(const signaling* over, const cause_ie& cause); // which may be an answer too
    void fail(running_trunk& trunk); // without answers; its monitor may end

private:
    void supervise(running_trunk& trunk);
    void set_state(running_trunk& trunk, trunk_line_state state);
    void trunk_down(running_trunk& trunk);
    void trunk_up(running_trunk& trunk);
    void use_primary();
    void use_redundant();
    bool any_healthy(bool primary) const;
    void clear_alarm(const running_trunk& trunk);
    void tell_observers();

    master_context& master_;
    lines lines_;
    std::deque<running_trunk> trunks_; // in the order of the lines, which know them
    const signaling* last_used_ = nullptr;
    trunk_use in_use_ = trunk_use::primary;
    part_timer supervision_; // before the primary trunks are used again
};

} // namespace tarv_os
