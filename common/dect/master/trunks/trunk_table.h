// The trunks over which handsets are reached in trunk mode: their registrations, their supervision,
// and the switch between primary and redundant ones.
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
    std::unique_ptr<dectmaster_status_monitor> monitor; // null: the trunk isn't supervised

    signaling* stack() const { return endpoint->pbx().stack(); }
    bool runs(const trunk_line& line) const; // true if the trunk was created from this line
    bool is_healthy() const {
        return !monitor || (!monitor->is_failing() && state != trunk_line_state::down);
    }
    void address(sig_event_setup& setup) const; // sets the far end of the trunk as destination
};

class trunk_table {
public:
    using lines = std::list<trunk_line, counted_as<"dectmaster_trunk_cfg", trunk_line>>;

    explicit trunk_table(master_context& master);

    // ---- The configuration

    void clear_configuration();                      // call before a command line is read
    void read_configuration(std::string_view value); // value of the option "/trunks"
    const lines& configuration() const { return lines_; }
    void set_password(uint16_t number, std::string password); // then call apply_configuration()
    // Returns false if the change needs a restart.
    bool apply_configuration();
    // Call after a change of the system's password, which has priority over the trunks' passwords.
    void update_keys();

    // ---- Running trunks; lookups return null if there is none

    const std::deque<running_trunk>& all() const { return trunks_; }
    // Returns the active trunk that follows `after`. The first trunk follows the last.
    const running_trunk* next_up(const signaling* after) const;
    const running_trunk* next_in_use(); // returns the active trunks in turn
    const running_trunk* at(const signaling* stack) const;

    trunk_use in_use() const { return in_use_; }
    bool may_switch_back() const;
    void switch_to_primary();
    void apply_states(); // call when the master has started or stopped acting
    // Reports to the PBX whether the trunk is in use.
    void send_status(const dectmaster_ep& to) const;

    void answer_received(const signaling* from); // call after an answer to a status inquiry
    // The release may also count as an answer.
    void call_released(const signaling* over, const cause_ie& cause);
    // Takes down a trunk that doesn't answer; may delete its monitor.
    void fail(running_trunk& trunk);

private:
    // Assigns each line to the trunk that runs it, and creates trunks for new lines at the end.
    // Returns false if a trunk's line was changed or removed.
    bool create_trunks();
    void set_states_by_lines(bool has_new_trunks);
    void supervise(running_trunk& trunk);
    void set_state(running_trunk& trunk, trunk_line_state state);
    void trunk_down(running_trunk& trunk);
    void trunk_up(running_trunk& trunk);
    void use_primary();
    void use_redundant();
    bool any_healthy(trunk_use which) const;
    void clear_alarm(const running_trunk& trunk);
    void notify_observers();

    master_context& master_;
    lines lines_;
    std::deque<running_trunk> trunks_; // in the order of lines_, which point to them
    const signaling* last_used_ = nullptr;
    trunk_use in_use_ = trunk_use::primary;
    callback_timer supervision_; // delay before the return to the primary trunks
};

} // namespace tarv_os
