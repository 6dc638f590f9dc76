// The registrations over which handsets are reached in trunk mode, their supervision, and the
// switch between the primary and the redundant ones.
#pragma once

#include "common/dect/master/handsets/dectmaster_ep.h"
#include "common/dect/master/trunks/trunk_configuration.h"
#include "common/dect/master_state.h"
#include "common/os/part_timer.h"

namespace tarv_os {

class dectmaster_status_monitor;

class trunk_table {
public:
    explicit trunk_table(master_context& master);
    ~trunk_table();

    // ---- The configuration

    void clear_configuration();                      // before a command line is read
    void read_configuration(std::string_view value); // of its option
    const std::vector<trunk_line>& configuration() const { return lines_; }
    void set_password(uint16_t number, std::string password); // at once; then apply_configuration()
    // False when only a restart applies it.
    bool apply_configuration();

    // ---- Those that run

    const std::vector<std::unique_ptr<dectmaster_ep>>& all() const { return trunks_; }
    const dectmaster_ep* serving(const trunk_line& line) const; // null for none
    dectmaster_ep* next_in_use();                               // each in turn; null for none
    dectmaster_ep* at(const signaling& stack) const;
    bool healthy(const dectmaster_ep& trunk) const;

    trunk_use in_use() const { return in_use_; }
    bool may_switch_back() const;
    void switch_to_primary();
    void apply_states(); // the master has begun or ceased to act

    void answer_received(const signaling* from); // to a status inquiry
    void closed(serial* object);                 // has sent SERIAL_CLOSE

private:
    void supervision_over();

    master_context& master_;
    std::vector<trunk_line> lines_;
    std::vector<std::unique_ptr<dectmaster_ep>> trunks_;
    trunk_use in_use_ = trunk_use::primary;
    part_timer supervision_; // before the primary trunks are used again
};

} // namespace tarv_os
