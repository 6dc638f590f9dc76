#include "common/voip/call_handle.h"

#include "common/voip/ras_event.h"

namespace tarv_os {

struct shared_signaling::closer {
    closer(serial& user, voip_provider& provider, signaling& made)
        : user(&user), provider(&provider), made(&made) {}
    ~closer() {
        unregister();
        if (user && made)
            user->send(provider, serial_event_close{.closing = made});
    }
    void unregister() {
        if (user && made && !std::exchange(unregistered, true))
            user->send(*made, ras_event_unregister{});
    }

    serial_ptr<serial> user;
    serial_ref provider;
    serial_ptr<signaling> made;
    bool unregistered = false;
};

shared_signaling::shared_signaling(signaling& of_another) : signaling_(&of_another) {}

shared_signaling::shared_signaling(serial& user, voip_provider& provider, signaling& made)
    : signaling_(&made), closer_(std::make_shared<closer>(user, provider, made)) {}

void shared_signaling::unregister() {
    if (closer_)
        closer_->unregister();
}

bool call_handle::create_call(shared_signaling on, uint32_t options, const char* name, bool trace) {
    close();
    if (on)
        call_ = on->create_call(user_, context_, options, name, trace);
    if (call_)
        signaling_ = std::move(on);
    return call_;
}

bool call_handle::create_channel(int kind, const char* name) {
    if (call_)
        channel_ = call_->create_channel(kind, user_, context_, name, 0);
    return channel_;
}

void call_handle::create_facility_entity(const char* name, bool trace) {
    if (signaling_)
        facilities_ =
            signaling_->create_facility_entity(user_, context_, user_.level(), name, trace);
}

void call_handle::send(event e) {
    if (call_)
        user_.send(*call_, std::move(e));
}

void call_handle::send_to_channel(event e) {
    if (channel_)
        user_.send(*channel_, std::move(e));
}

std::vector<event> call_handle::decode(const packet_list& packets) {
    return facilities_ ? facilities_->decode_list(packets) : std::vector<event>();
}

packet_list call_handle::encode(const std::vector<event>& facilities) {
    return facilities_ ? facilities_->encode_list(facilities) : packet_list();
}

void call_handle::close_channel() {
    if (serial* closing = channel_.take())
        send(serial_event_close{.closing = closing});
}

void call_handle::close() {
    channel_ = {};
    facilities_.reset();
    if (serial* closing = call_.take(); closing && signaling_)
        user_.send(*signaling_.get(), serial_event_close{.closing = closing});
    signaling_ = {};
}

} // namespace tarv_os
