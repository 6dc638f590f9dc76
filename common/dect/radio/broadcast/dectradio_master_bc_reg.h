// A radio's place in the tree of radios through which broadcast calls reach all handsets.
#pragma once

#include "common/dect/dect_registration.h"
#include "common/dect/radio/radio_context.h"
#include "common/dect/radio/registration/dectradio_reg_if.h"

#include <functional>

namespace tarv_os {

class broadcast_gate;

// Registers at a master for broadcast calls, beside the ordinary registration there, and takes up
// to ten other radios, to which it passes these calls on.
class dectradio_master_bc_reg final : public serial, public dectradio_reg_if {
public:
    MEM_CLASS(dectradio_master_bc_reg, "dectradio_master_bc_reg")

    struct place {
        dect_registrar_place master;
        uint16_t radios_port = 0; // of this radio, for those below it
        uint16_t master_port = 0; // for who is above it
        uint32_t test_index = 0;  // of a registration for load tests
        // A call from above, with the registration on which it has come: this one.
        std::function<void(dectradio_reg_if&, sig_event_setup)> on_call;
    };
    // The ordinary registration outlives it, and lends it its reference, settings and uses.
    dectradio_master_bc_reg(radio_context& radio, dectradio_reg_if& beside, place at);
    ~dectradio_master_bc_reg() override;

    void registration_up(); // the ordinary one
    void registration_down();

    const ip_addr& address() const; // of the master, when it is registered there
    std::string xml() const;        // "bc-regs": the radios below

    context_t reference() const override { return beside_.reference(); }
    const master_settings& settings() const override { return beside_.settings(); }
    shared_signaling master_signaling() const override;
    call* listen_call() const override;
    broadcast_children* children() override;
    shared_signaling child_signaling() const override;
    serial* keep_broadcast(std::unique_ptr<serial> call) override;

private:
    void inc_usage() override { beside_.inc_usage(); }
    void dec_usage() override { beside_.dec_usage(); }

    dectradio_reg_if& beside_;
    std::unique_ptr<broadcast_gate> gate_;
};

} // namespace tarv_os
