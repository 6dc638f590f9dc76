// This master's registration at another master: its primary, its mirror or a mobility master.
#pragma once

#include "common/dect/dect_registration.h"
#include "common/dect/protocol/dect_message.h"
#include "common/os/serial_ptr.h"

namespace tarv_os {

struct master_context;

// True if the other master still serves its radios: the registration was ended on purpose, or this
// master has restarted and the other one still has the old registration.
constexpr bool other_still_serves(uint16_t down_reason) {
    constexpr uint16_t rejected = 256;
    return down_reason == 2 || down_reason == 3 ||
           down_reason == rejected + static_cast<uint16_t>(dect_reason::duplicate);
}

class master_registration {
public:
    master_registration(master_context& master, serial& user, context_t context = 0)
        : master_(master), user_(user), context_(context) {}

    // Registers under this device's name in that role. Does nothing if registered already, or
    // without a stack.
    void start(const char* name, std::string_view role, const dect_registration_target& at);
    // Call after a change of the password. A new key would break an existing registration, so it is
    // used only when that has ended.
    void update_key(const octets& key);
    void unregister(); // RAS_UNREGISTER_CONFIRM follows; then call close()
    void close();

    bool exists() const { return signaling_; }
    bool is(const serial* sender) const { return sender && sender == signaling_.get(); }
    void send(packet message);
    void send(dect_message message) { send(write_dect_message(std::move(message))); }

private:
    master_context& master_;
    serial& user_;
    const context_t context_;
    serial_ptr<signaling> signaling_;
    octets key_;
};

} // namespace tarv_os
