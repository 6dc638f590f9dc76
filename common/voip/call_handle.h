// The call layer's handle for one call on a protocol stack, and the signaling shared by such calls.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/voip/signaling.h"

namespace tarv_os {

// Keeps a signaling open as long as a copy of this exists. A stack deletes the calls of a closed
// signaling without notice, so each call_handle holds a copy.
class shared_signaling {
public:
    shared_signaling() = default;
    shared_signaling(signaling& of_another); // for a signaling that another owner closes
    // For a signaling that the user has created. The last copy unregisters it by RAS_UNREGISTER,
    // which stacks expect first, and then closes it by SERIAL_CLOSE to the provider.
    shared_signaling(serial& user, voip_provider& provider, signaling& made);

    // Unregisters immediately, for a user that waits for the confirmation. The last copy then only
    // closes the signaling.
    void unregister();

    bool is_shared() const { return closer_.use_count() > 1; } // true if there are other copies
    signaling* get() const { return signaling_; } // null if there is none or it no longer exists
    signaling* operator->() const { return get(); }
    explicit operator bool() const { return get(); }

private:
    struct closer;
    serial_ptr<signaling> signaling_;
    std::shared_ptr<closer> closer_;
};

// A call with its channel and its facility entity, all bound to the same user and context. The
// stack determines the order of closing: call close_channel() on PH-DEACTIVATE, and close() on
// SIG_REL, which a stack may delay until then.
class call_handle {
public:
    call_handle(serial& user, context_t context) : user_(user), context_(context) {}
    call_handle(const call_handle&) = delete;
    call_handle& operator=(const call_handle&) = delete;
    ~call_handle() { close(); }

    // Call these functions in this order. The first two return false if the stack creates nothing.
    bool create_call(shared_signaling on, uint32_t options, const char* name, bool trace = false);
    bool create_channel(int kind, const char* name);
    void create_facility_entity(const char* name, bool trace = false);
    // Uses an entity that the same stack has already created to decode the SETUP.
    void use_facility_entity(std::unique_ptr<facility_entity> made) {
        facilities_ = std::move(made);
    }

    signaling* stack() const { return signaling_.get(); }
    call* get_call() const { return call_; }
    serial* channel() const { return channel_; }
    facility_entity* facilities() const { return facilities_.get(); }

    // These drop the event if the receiver doesn't exist.
    void send(event e);
    void send_to_channel(event e);

    // Convert between facility events and the stack's encoding. Without an entity they return
    // nothing.
    std::vector<event> decode(const packet_list& packets);
    packet_list encode(const std::vector<event>& facilities);

    void close_channel();
    void close(); // also closes the channel

private:
    serial& user_;
    context_t context_;
    shared_signaling signaling_;
    serial_ptr<call> call_;
    serial_ptr<serial> channel_;
    std::unique_ptr<facility_entity> facilities_;
};

} // namespace tarv_os
