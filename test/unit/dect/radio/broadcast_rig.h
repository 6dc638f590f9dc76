// The registration with which a radio receives broadcast calls and relays them to other radios. The
// test plays the master above this radio and the radios below it.
#pragma once

#include "common/dect/radio/broadcast/dectradio_master_bc_reg.h"
#include "test/unit/dect/radio/master_leg_rig.h"

namespace tarv_os {

// A radio registered for broadcast calls. Other radios can be added below it.
class radio_broadcast_rig final : public master_leg_rig {
public:
    explicit radio_broadcast_rig(const ip_addr& master = ip_addr::v4(192, 0, 2, 1),
                                 uint32_t test_index = 0) {
        context().provider = &stack;
        registration_for_broadcasts = std::make_unique<dectradio_master_bc_reg>(
            context(), registration,
            dectradio_master_bc_reg::config{
                .master = {.addr = master, .gk_id = "DECT"},
                .test_index = test_index,
                .on_call = [this](dectradio_reg_if& on, sig_event_setup setup) {
                    own = &add_leg(on, std::move(setup));
                }});
        registration_for_broadcasts->registration_up();
        above().send_bound(ras_event_registration_up{.addr = master});
        serial_queue_run();
    }
    ~radio_broadcast_rig() {
        registration_for_broadcasts.reset();
        serial_queue_run();
    }

    fake_signaling& above() { return *stack.signalings.at(0); }
    fake_signaling& below() { return *stack.signalings.at(1); }
    context_t add_radio(const std::string& name) {
        return stack.admit("RADIO-BC:" + name + ":b",
                           {.addr = ip_addr::v4(192, 0, 2, 10), .authenticated = 1});
    }
    std::string reported() { // returns the messages to the master since the last call
        std::string all;
        for (const event& e : above().events)
            if (const auto* message = e.as<ras_event_tarvelonics_data>())
                all += message->data.str();
        above().forget();
        return all;
    }

    fake_stack stack{"STACK"};
    std::unique_ptr<dectradio_master_bc_reg> registration_for_broadcasts;
    leg_under_test* own = nullptr; // leg of the last broadcast call to this radio's own handset
};

} // namespace tarv_os
