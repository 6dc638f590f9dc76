// The gatekeeper at which radios register for calls to all handsets, and those radios.
#pragma once

#include "common/dect/broadcast_children.h"
#include "common/dect/master/radios/dectmaster_reg.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

struct master_context;

// A radio registered for broadcast calls, as a destination for such calls.
class dectmaster_bc_reg final : public dectmaster_reg_if {
public:
    MEM_CLASS(dectmaster_bc_reg, "dectmaster_bc_reg")
    dectmaster_bc_reg(broadcast_child& radio, signaling* stack) : radio_(radio), stack_(stack) {}

    const char* name() const override { return radio_.name.c_str(); }
    context_t handle() const override { return radio_.reference; }
    signaling* stack() const override { return stack_; }
    void count_call() override { ++radio_.out_calls; }

private:
    broadcast_child& radio_;
    serial_ptr<signaling> stack_;
};

// Sends SERIAL_CLOSE to the master when the stack has released its signaling and gatekeeper.
class dectmaster_bc final : public serial {
public:
    MEM_CLASS(dectmaster_bc, "dectmaster_bc")
    explicit dectmaster_bc(master_context& master);

    void set_name(const std::string& name);
    void activate();
    void deactivate(); // unregisters the radios

    using radios = std::vector<std::unique_ptr<dectmaster_bc_reg>>;
    const radios& all() const { return radios_; }
    std::string document() const;

private:
    enum class state : uint8_t { created, inactive, active, closing };

    void serial_event(serial* sender, event& e) override;
    void on_discovery(ras_event_discovery& e);
    void on_registration(ras_event_registration& e);
    void on_unregistration(ras_event_unregistration& e);
    void on_data(ras_event_tarvelonics_data& e);
    void on_unregister_confirm(ras_event_unregister_confirm&);
    void on_stop_complete(ras_event_stop_complete&);
    void close_when_released();
    broadcast_child& add_radio(std::string_view name, const ip_addr& addr);

    master_context& master_;
    state state_ = state::created;
    serial_ref gatekeeper_;
    serial_ptr<signaling> signaling_;
    broadcast_children children_;
    radios radios_; // one registration for each child
};

} // namespace tarv_os
