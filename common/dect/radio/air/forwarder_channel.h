// A channel of the media forwarder, a driver of the module manager.
#pragma once

#include "common/os/serial_ptr.h"

namespace tarv_os {

// The active slave sends what its master channel receives, and the other way round.
namespace forwarder_kind {
constexpr int master = 14, slave = 15, handover_slave = 8;
}

class forwarder_channel {
public:
    explicit forwarder_channel(serial& user) : user_(user) {}
    forwarder_channel(const forwarder_channel&) = delete;
    ~forwarder_channel() { close(); }

    bool open(int kind, const char* name); // false if unavailable
    void attach_to(const forwarder_channel& master);
    void send(event e); // does nothing if the channel isn't usable
    void disconnect();  // the channel answers with PH-DEACTIVATE; then call close()
    void close();

    bool exists() const { return channel_; }
    bool usable() const { return channel_ && !ending_; }
    bool is(const serial* sender) const { return sender && sender == channel_.get(); }

private:
    serial& user_;
    serial_ptr<serial> channel_;
    bool ending_ = false;
};

} // namespace tarv_os
