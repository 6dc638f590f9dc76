// A relay with its configuration store, in running time, on a stack whose peers the test plays.
//
//     relay_rig rig({"gateway GW1 - /addr 192.0.2.1", "gateway GW2 - /addr 192.0.2.2",
//                    "route RT0 /from GW1 /to GW2 0->49"});
//     const fake_call_ptr in = rig.dial("GW1", "030"), out = rig.line("GW2").take_call();
//
// Each call returns after everything it caused has been handled.
#pragma once

#include "common/os/modular.h"
#include "test/unit/rig/fake_stack.h"
#include "test/unit/rig/memory/memory_vars.h"
#include "test/unit/rig/stack_rig.h"

namespace tarv_os {

// A relay with a stack and a log named after it: "R0", "R0-VOIP", "R0-LOG".
class started_relay : private serial {
public:
    struct start {
        std::string options = {};
        std::string voip = {};   // instead of its own stack
        std::string dns = "-";   // the provider for ENUM
        std::string video = "-"; // the provider of the RTP ports for video
        std::string name = "R0";
    };
    started_relay(std::vector<std::string> lines, start how);
    ~started_relay() override;

    void update(std::vector<std::string> lines); // a new configuration
    const std::vector<std::string>& lines() const { return lines_; }
    // Returns its answer. Options that it writes are stored in the lines, and "activate" updates
    // the relay.
    std::string command(const std::string& words);

    fake_stack& stack() const { return *stack_; }
    fake_signaling& line(std::string_view interface) const; // ends the run when there is none
    // A complete setup from 10 with an offer. dial() returns null if the relay refuses it.
    static sig_event_setup setup_to(std::string_view target, std::vector<event> facilities = {});
    fake_call_ptr dial(std::string_view interface, std::string_view target) const {
        return line(interface).offer(setup_to(target));
    }

    // The calls that ring or are connected, but have a party on one leg only.
    static std::string calls_with_one_party();

    std::string logged();   // the lines since the last call
    std::string recorded(); // the call records since the last call, a line each

private:
    void read_lines();
    void serial_event(serial* sender, event& e) override;
    void change_line(std::string_view id_and_options);

    const std::unique_ptr<fake_stack> stack_;
    const std::unique_ptr<event_recorder<>> log_, records_;
    const std::string start_line_;
    std::vector<std::string> lines_;
    std::unique_ptr<modular> module_;
    std::string answer_;
};

// Surroundings shared by all relays of a test.
struct relay_surroundings {
    stack_kernel kernel;
    running_time time;
    memory_vars vars;
};

class relay_rig : public relay_surroundings, public started_relay {
public:
    explicit relay_rig(std::vector<std::string> lines, const std::string& options = {})
        : started_relay(std::move(lines), {options}) {}
};

} // namespace tarv_os
