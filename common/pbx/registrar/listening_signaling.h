// A signaling that the PBX creates on a protocol stack, with a listener for its incoming calls.
#pragma once

#include "common/os/retire.h"
#include "common/pbx/pbx_receiver.h"
#include "common/voip/call_handle.h"

#include <functional>

namespace tarv_os {

class pbx_registration;

class listening_signaling : public retirable, pbx_receiver {
public:
    explicit listening_signaling(pbx_api& pbx);
    ~listening_signaling() override { drop(); }

    // False if the stack creates no signaling.
    bool open(voip_provider& provider, signaling_config config);
    void listen(const char* name);
    // close() and drop() don't end calls under way. close() calls `done` when the listener has
    // confirmed its end, maybe at once.
    void close(std::function<void()> done);
    void drop();
    void unregister() { sig_.unregister(); }

    bool is_open() const { return static_cast<bool>(sig_); }
    const shared_signaling& sig() const { return sig_; }
    void send(event e) const;

protected:
    using pbx_receiver::context;
    pbx_api& pbx() const { return pbx_; }
    // Null if the caller isn't registered.
    virtual pbx_registration* caller(const sig_event_setup& setup) const = 0;
    virtual void on_signaling_event(event& e) = 0; // handles all events but those of the listener

private:
    void on_event(serial* sender, event& e) final;
    void finish_closing();

    pbx_api& pbx_;
    shared_signaling sig_;
    serial_ptr<call> listener_;
    std::function<void()> closed_; // set while it closes
};

} // namespace tarv_os
