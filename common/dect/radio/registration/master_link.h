// A radio's signaling to a master's gatekeeper: the state of its registration, and messages that
// wait until it is registered.
#pragma once

#include "common/dect/protocol/dect_message.h"
#include "common/os/serial_ptr.h"
#include "common/voip/call_handle.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

class master_link {
public:
    enum class state : uint8_t { down, up, standby };

    // The link stays down if there is no provider, or if the provider creates no signaling.
    master_link(serial& user, voip_provider* provider, const signaling_config& config);
    master_link(const master_link&) = delete;
    ~master_link(); // closes the signaling, if close() hasn't

    signaling* stack() const { return signaling_; }
    shared_signaling shared() const; // signaling for calls, which must end before this link

    bool registered() const { return state_ != state::down; } // also at a standby master
    bool up() const { return state_ == state::up; }
    const ip_addr& address() const { return address_; } // address of the gatekeeper
    uint16_t reason() const { return reason_; } // reason of the last loss; 0 when registered

    void came_up(const ras_event_registration_up& e); // sends the waiting messages
    void went_down(uint16_t reason);                  // drops the waiting messages
    void send(packet message); // sent at once if registered, otherwise after came_up()
    void send(dect_message message) { send(write_dect_message(std::move(message))); }

    void send_event(event e); // sends RAS_START and similar events
    // The stack gets the new key when the registration is lost. If it got the key at once, scripts
    // that change a password would receive an event that they don't expect.
    void change_key(const octets& key) { next_key_ = key; }
    void tune(const signaling_tuning& how) const;
    void close(); // call after RAS_UNREGISTER_CONFIRM

private:
    void transmit(packet message);

    serial& user_;
    serial_ptr<voip_provider> provider_;
    serial_ptr<signaling> signaling_;
    state state_ = state::down;
    ip_addr address_;
    uint16_t reason_ = 0;
    std::vector<packet> waiting_;
    std::optional<octets> next_key_;
};

} // namespace tarv_os
