// This master's registration at another one: at its primary, its mirror or a mobility master.
#pragma once

#include "common/dect/dect_registration.h"
#include "common/dect/protocol/dect_message.h"
#include "common/os/serial_ptr.h"

namespace tarv_os {

struct master_context;

// The other master still serves its radios: one of the two has ended the registration on purpose,
// or this one has restarted and the other knows its old registration yet.
constexpr bool other_still_serves(uint16_t down_reason) {
    constexpr uint16_t rejected = 256;
    return down_reason == 2 || down_reason == 3 ||
           down_reason == rejected + static_cast<uint16_t>(dect_reason::duplicate);
}

class master_registration {
public:
    master_registration(master_context& master, serial& user, context_t context = 0)
        : master_(master), user_(user), context_(context) {}

    // Under the own device's name in that role. Nothing when there is one already, or no stack.
    void start(const char* name, std::string_view role, const dect_registrar_place& at);
    // The password may have changed. One that stands would be lost by another key, so wait for its
    // end.
    void update_key(const octets& key);
    void unregister(); // confirmed by RAS_UNREGISTER_CONFIRM, after which it is to be closed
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
