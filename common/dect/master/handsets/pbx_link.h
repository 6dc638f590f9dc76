// The signaling by which an endpoint is known to the PBX, and the call that listens on it. In trunk
// mode only trunks have their own, and handsets use theirs.
#pragma once

#include "common/dect/master/handsets/gk_dummy_call.h"

namespace tarv_os {

struct dectuser_if;
struct master_context;

// Where a registration leads, and with what.
struct ep_registration_config {
    ip_addr gk;        // none: as configured for handsets
    uint16_t port = 0; // the own one
    uint16_t gk_port = 0;
    text name; // of the emergency number
    text number;
    text password;
};

class pbx_link {
public:
    explicit pbx_link(master_context& master) : master_(master) {}
    ~pbx_link();

    signaling* stack() const { return signaling_.get(); } // null: there is no way to the PBX
    const shared_signaling& shared() const { return signaling_; }
    bool owns_stack() const { return is_own_ && signaling_; }

    // A user's password and name serve where the registration has none of its own.
    void open(context_t context, const ep_registration_config& config, const dectuser_if* user);
    void use(const pbx_link& trunk) { signaling_ = trunk.signaling_; }

    // ---- Of its own signaling; each does nothing without one

    bool listen();         // whether it can
    bool register_there(); // and listens
    void unregister();
    void update_key(const dectuser_if* user, const text& own); // the password in force is another
    void close();
    // After close(); true: this was the last event.
    bool closing_event(serial* sender, event& e);

    // By the setup of such a call an H.323 gatekeeper learns what the endpoint is.
    const serial* add_dummy_call();
    void dummy_call_ended(const serial* call);
    const std::vector<std::unique_ptr<dectmaster_gk_dummy_call>>& dummy_calls() const {
        return dummy_calls_;
    }

private:
    void configure(voip_provider& provider, uint16_t gk_port);

    master_context& master_;
    bool is_own_ = false;
    shared_signaling signaling_;
    serial_ptr<call> listener_;
    // They close before the signaling does.
    std::vector<std::unique_ptr<dectmaster_gk_dummy_call>> dummy_calls_;
};

} // namespace tarv_os
