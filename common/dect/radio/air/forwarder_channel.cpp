#include "common/dect/radio/air/forwarder_channel.h"

#include "common/os/module.h"
#include "common/voip/channel_event.h"

namespace tarv_os {

bool forwarder_channel::open(int kind, const char* name) {
    close();
    channel_ = modman::create_channel(kind, user_, 0, name, nullptr);
    return channel_;
}

void forwarder_channel::attach_to(const forwarder_channel& master) {
    send(channel_event_fwd_attach{reinterpret_cast<context_t>(master.channel_.get())});
}

void forwarder_channel::send(event e) {
    if (usable())
        user_.send(*channel_, std::move(e));
}

void forwarder_channel::disconnect() {
    send(channel_event_disconnect{});
    ending_ = true;
}

void forwarder_channel::close() {
    ending_ = false;
    if (serial* closing = channel_.take())
        user_.send(modman::manager(), serial_event_close{.closing = closing});
}

} // namespace tarv_os
