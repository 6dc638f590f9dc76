// An endpoint's signaling towards the PBX, and the call that listens on it. In trunk mode, only
// trunks have signaling of their own, which the handsets share.
#pragma once

#include "common/dect/master/handsets/gk_dummy_call.h"

namespace tarv_os {

struct dectuser_if;
struct master_context;

// Address and credentials of a registration.
struct ep_registration_config {
    ip_addr gk;        // gatekeeper; unspecified: the one configured for handsets
    uint16_t port = 0; // our own port
    uint16_t gk_port = 0;
    text name; // name of the emergency number
    text number;
    text password;
};

class pbx_link {
public:
    explicit pbx_link(master_context& master) : master_(master) {}
    ~pbx_link();

    signaling* stack() const { return signaling_.get(); } // null: the PBX can't be reached
    const shared_signaling& shared() const { return signaling_; }
    bool owns_stack() const { return is_own_ && signaling_; }

    // A user's password and name are used if the configuration has none.
    void open(context_t context, const ep_registration_config& config, const dectuser_if* user);
    void use(const pbx_link& trunk) { signaling_ = trunk.signaling_; }

    // ---- For an endpoint with its own signaling; does nothing for others

    bool listen();         // false if the stack creates no listening call
    bool register_there(); // registers, and listens for calls
    void unregister();
    void update_key(const dectuser_if* user, const text& own); // after a change of the password
    void close();
    // Handles an event after close(). Returns true for the last event.
    bool closing_event(serial* sender, event& e);

    // The setup of a dummy call describes the endpoint to an H.323 gatekeeper.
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
    // These calls must end before the signaling is closed.
    std::vector<std::unique_ptr<dectmaster_gk_dummy_call>> dummy_calls_;
};

} // namespace tarv_os
