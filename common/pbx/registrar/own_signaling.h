// A signaling that the PBX makes on a stack, with the listener to which its calls are offered.
#pragma once

#include "common/pbx/pbx_receiver.h"
#include "common/voip/call_end.h"

#include <functional>

namespace tarv_os {

class pbx_registration;

class own_signaling : pbx_receiver {
public:
    explicit own_signaling(pbx_api& pbx);
    virtual ~own_signaling();

    bool open(voip_provider& provider, signaling_config config); // false when the stack makes none
    void listen(const char* name);
    // Calls go on until they end. `done` comes when the listener has gone, which may be at once.
    void close(std::function<void()> done = {});

    bool is_open() const { return static_cast<bool>(sig_); }
    const shared_signaling& sig() const { return sig_; }
    void send(event e) const;

protected:
    pbx_api& pbx() const { return pbx_; }
    virtual pbx_registration* caller(const sig_event_setup& setup) const; // by its reference
    virtual void on_signaling_event(event&) {}

private:
    void on_event(serial* sender, event& e) final;
    void finish_closing();

    pbx_api& pbx_;
    shared_signaling sig_;
    serial_ptr<call> listener_;
    bool closing_ = false;
    std::function<void()> closed_;
};

} // namespace tarv_os
