// The call logic's end of one call on a stack, and the signaling that such calls keep open.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/voip/signaling.h"

namespace tarv_os {

// A signaling that stays as long as a copy of this does. A stack deletes the calls of a closed
// signaling without a word, so each call_end holds a copy.
class shared_signaling {
public:
    shared_signaling() = default;
    shared_signaling(signaling& of_another); // which its owner closes, if anybody does
    // The last copy that goes sends RAS_UNREGISTER from the user, which a stack wants first, and
    // then SERIAL_CLOSE to the provider.
    shared_signaling(serial& user, voip_provider& provider, signaling& made);

    // At once, for who waits for the confirm: the last copy then only closes.
    void unregister();

    signaling* get() const { return signaling_; } // null when there is none, or it is gone
    signaling* operator->() const { return get(); }
    explicit operator bool() const { return get(); }

private:
    struct closer;
    serial_ptr<signaling> signaling_;
    std::shared_ptr<closer> closer_;
};

// One call with its channel and its facility entity, all bound to one user and context. A call
// ends in the stack's order: PH-DEACTIVATE asks for close_channel(), and SIG_REL, which a stack may
// hold back until then, for close().
class call_end {
public:
    call_end(serial& user, context_t context) : user_(user), context_(context) {}
    call_end(const call_end&) = delete;
    call_end& operator=(const call_end&) = delete;
    ~call_end() { close(); }

    // In this order. The first two are false when the stack makes none.
    bool create_call(shared_signaling on, uint32_t options, const char* name, bool trace = false);
    bool create_channel(int kind, const char* name);
    void create_facility_entity(const char* name, bool trace = false);
    // One that the same stack has made already, to read the setup.
    void use_facility_entity(std::unique_ptr<facility_entity> made) {
        facilities_ = std::move(made);
    }

    signaling* stack() const { return signaling_.get(); }
    call* get_call() const { return call_; }
    serial* channel() const { return channel_; }
    facility_entity* facilities() const { return facilities_.get(); }

    // Each drops the event when its receiver isn't there.
    void send(event e);
    void send_to_channel(event e);

    // Between facility events and the stack's encoding; without an entity there are none.
    std::vector<event> decode(const packet_list& packets);
    packet_list encode(const std::vector<event>& facilities);

    void close_channel();
    void close(); // the call takes its channel along

private:
    serial& user_;
    context_t context_;
    shared_signaling signaling_;
    serial_ptr<call> call_;
    serial_ptr<serial> channel_;
    std::unique_ptr<facility_entity> facilities_;
};

} // namespace tarv_os
