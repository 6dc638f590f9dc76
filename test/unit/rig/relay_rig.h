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

// A relay with a protocol stack and a log. Their module names begin with the relay's name: "R0",
// "R0-VOIP", "R0-LOG".
class started_relay : private serial {
public:
    struct start {
        std::string options = {};
        std::string voip = {};   // protocol stack to use instead of the relay's own
        std::string dns = "-";   // resolver for ENUM queries
        std::string video = "-"; // provider of RTP ports for video
        std::string name = "R0";
    };
    started_relay(std::vector<std::string> lines, start how);
    ~started_relay() override;

    // Sets a new configuration.
    void update(std::vector<std::string> lines, const std::string& more_options = {});
    const std::vector<std::string>& lines() const { return lines_; }
    // Returns the relay's answer to a command. Options that the command writes are stored in the
    // configuration lines, and "activate" updates the relay.
    std::string command(const std::string& words);

    fake_stack& stack() const { return *stack_; }
    // Ends the program if there is no such interface.
    fake_signaling& line(std::string_view interface) const;
    // These functions call from the number 10 with a complete setup and an offer. dial() returns
    // null if the relay refuses the call.
    static sig_event_setup setup_to(std::string_view target, std::vector<event> facilities = {});
    fake_call_ptr dial(std::string_view interface, std::string_view target) const {
        return line(interface).offer(setup_to(target));
    }

    // Returns the calls that ring or are connected although they have a party on one leg only.
    static std::string calls_with_one_party();

    std::string logged();   // returns the log lines since the last call
    std::string recorded(); // returns the call records since the last call, one per line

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

// Objects that all relays of a test share.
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
