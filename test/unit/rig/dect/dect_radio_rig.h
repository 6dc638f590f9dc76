// A DECT radio in its own device, in running time. The test plays the radio's masters, and the air
// side with the calls of handsets.
//
//     dect_radio_rig rig;
//     rig.master().come_up();
//     rig.add_handset({.ipei = "000010000011", .e164 = "11"});
//     fake_call_ptr handset =
//         rig.air().offer({.reference = rig.handset("000010000011").reference});
//     EXPECT_EQ(rig.master().received(), "...");
//
// Each call returns after everything it caused has been handled.
#pragma once

#include "common/dect/dect_registration.h"
#include "common/dect/radio/dectradio.h"
#include "test/unit/rig/command_service.h"
#include "test/unit/rig/dect/dect_master_rig.h"
#include "test/unit/rig/module_command_client.h"

namespace tarv_os {

// A registration of the radio, as its master sees it.
struct dect_test_master {
    fake_signaling& signaling;

    void come_up(ras_event_registration_up e = {.addr = ip_addr::v4(192, 0, 2, 1)}) const;
    void go_down(uint16_t reason = 1) const;
    void send(dect_message message) const;
    std::string received() const; // returns the radio's messages since the last call, one per line
};

class dect_radio_rig {
public:
    static constexpr const char* one_master = "/master 192.0.2.1";

    // `argument` is ARGUMENT on the command line. Unless it is "0", the radio is one of several in
    // the system. If `air` is empty, the start line names no air side.
    explicit dect_radio_rig(const std::string& options = one_master,
                            const std::string& argument = "1", const std::string& air = "AIR");
    ~dect_radio_rig();

    // Sends another command line; returns false if it needs a restart.
    bool update(const std::string& options);
    std::string command(const std::string& words, const std::string& object = "RADIO");
    std::string logged(); // returns the log lines since the last call
    // Lines that the last form has written to the configuration store.
    std::vector<std::string> stored;

    // Returns the newest registration with that name: "DECTRADIO-SIG-MASTER", "DECTRADIO-DISCOVER"
    // ...
    dect_test_master master(std::string_view name = "DECTRADIO-SIG-MASTER") const;
    fake_signaling& air() const { return *air_; }
    // Returns the traces of events to the air side since the last call, one per line.
    std::string events_to_air();
    void send_from_air(event e);
    dect_stack& stack() const { return *stack_; }
    command_service& commands() const { return *commands_; }

    // Makes the newest master announce a handset. The handset is subscribed unless `handset` says
    // otherwise.
    void add_handset(handset_entry handset);
    dectlocalendpoint& handset(std::string_view ipei) const; // ends the program if it is missing

    // These functions give access to the radio's objects in the way in which its calls and legs use
    // them.
    radio_context& radio() const { return radio_->context(); }
    dectlocalusers& users() const { return *users_; }

    stack_kernel kernel;
    running_time time;
    memory_vars vars;

private:
    std::unique_ptr<event_recorder<>> log_;
    std::unique_ptr<dect_stack> stack_;
    std::unique_ptr<fake_signaling> air_;
    std::unique_ptr<command_service> commands_;
    std::unique_ptr<modular> module_;
    std::unique_ptr<module_command_client> client_;
    std::string words_;
    size_t air_seen_ = 0;
    dectlocalusers* users_ = nullptr;
    dectradio* radio_ = nullptr;
};

} // namespace tarv_os
