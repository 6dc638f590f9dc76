// A DECT radio in its own device, in running time. The test plays its masters and the air side,
// with the handsets' calls.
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
    std::string received() const; // the messages from the radio since the last call, a line each
};

class dect_radio_rig {
public:
    static constexpr const char* one_master = "/master 192.0.2.1";

    // With a system argument other than 0 the radio is one of several. If `air` is empty, the start
    // line names no air side.
    explicit dect_radio_rig(const std::string& options = one_master,
                            const std::string& argument = "1", const std::string& air = "AIR");
    ~dect_radio_rig();

    bool update(const std::string& options); // another command line; false: a restart is needed
    std::string command(const std::string& words, const std::string& object = "RADIO");
    std::string logged();            // the lines since the last call
    std::vector<std::string> stored; // written to the store by the answer to a form

    // The newest one of that name: "DECTRADIO-SIG-MASTER", "DECTRADIO-DISCOVER" ...
    dect_test_master master(std::string_view name = "DECTRADIO-SIG-MASTER") const;
    fake_signaling& air() const { return *air_; }
    std::string events_to_air(); // the traces of the events to it since the last call, a line each
    void send_from_air(event e);
    dect_stack& stack() const { return *stack_; }
    command_service& commands() const { return *commands_; }

    // The newest master announces a handset, which is subscribed unless `handset` says otherwise.
    void add_handset(handset_entry handset);
    dectlocalendpoint& handset(std::string_view ipei) const; // ends the program if it is missing

    // The radio as calls and legs see it.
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
