// A radio's place in the tree of radios through which broadcast calls reach all handsets.
#pragma once

#include "common/dect/dect_registration.h"
#include "common/dect/radio/context/radio_context.h"
#include "common/dect/radio/interface/dectradio_reg_if.h"
#include "common/dect/radio/registration/master_link.h"

#include <functional>

namespace tarv_os {

// A radio that has registered at this radio.
struct dectradio_bc_reg final : broadcast_child {
    MEM_CLASS(dectradio_bc_reg, "dectradio_bc_reg")
    using broadcast_child::broadcast_child;
};

// Registers at a master for broadcast calls, in addition to the ordinary registration there.
// Accepts up to ten other radios and passes these calls on to them.
class dectradio_master_bc_reg final : public serial, public dectradio_reg_if {
public:
    MEM_CLASS(dectradio_master_bc_reg, "dectradio_master_bc_reg")

    struct config {
        dect_registration_target master;
        uint16_t radios_port = 0; // port at which other radios register
        uint16_t master_port = 0; // port for this radio's own registration
        uint32_t test_index = 0;  // number of a registration for load tests
        // Called for each call from above, with this registration.
        std::function<void(dectradio_reg_if&, sig_event_setup)> on_call;
    };
    // `ordinary` is the ordinary registration at the same master. It must outlive this
    // registration, which uses its reference, settings and use count.
    dectradio_master_bc_reg(radio_context& radio, dectradio_reg_if& ordinary, config given);
    ~dectradio_master_bc_reg() override;

    void registration_up(); // call when the ordinary registration is up
    void registration_down();
    void change_key(const octets& key); // also for the radios below

    const ip_addr& address() const { return above_.address(); } // unspecified without a master
    std::string xml() const;                                    // "bc-regs": the radios below

    context_t reference() const override { return ordinary_.reference(); }
    const master_settings& settings() const override { return ordinary_.settings(); }
    shared_signaling master_signaling() const override { return above_.shared(); }
    call* listen_call() const override { return listener_; }
    broadcast_children* children() override { return &children_; }
    shared_signaling child_signaling() const override {
        return below_ ? below_->shared() : shared_signaling();
    }
    serial* keep_leg(std::unique_ptr<serial> leg) override;

private:
    enum class state : uint8_t { created, stopped, started };

    void inc_usage() override { ordinary_.inc_usage(); }
    void dec_usage() override { ordinary_.dec_usage(); }

    void serial_event(serial* sender, event& e) override;
    void on_up(ras_event_registration_up& e, serial*);
    void on_down(ras_event_registration_down& e, serial*);
    void on_setup(sig_event_setup& setup, serial*);
    void on_discovery(ras_event_discovery& e, serial*);
    void on_registration(ras_event_registration& e, serial*);
    void on_unregistration(ras_event_unregistration& e, serial*);
    void on_data(ras_event_tarvelonics_data& e, serial* sender);
    void on_leg_ended(serial_event_close& e, serial*);

    bool is_test() const { return config_.test_index; }
    std::string device_name() const;
    signaling_config config_above();
    signaling_config config_below();
    bool takes_radios() const;
    broadcast_child& add_radio(const ras_event_registration& e, std::string_view name);
    void send_away_all();
    void report_total();

    config config_;
    dectradio_reg_if& ordinary_;
    master_link above_;
    std::optional<master_link> below_; // separate signaling for the calls to the radios
    serial_ref gatekeeper_;
    serial_ptr<call> listener_;
    state state_ = state::created;

    broadcast_children children_;
    context_t last_child_ = 0;
    uint32_t reported_total_ = 0;
    uint32_t in_calls_ = 0;
    std::vector<std::unique_ptr<serial>> legs_; // legs whose radio calls have ended
};

} // namespace tarv_os
