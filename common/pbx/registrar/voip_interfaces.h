// The protocol stacks at which endpoints register with the PBX and offer it calls.
#pragma once

#include "common/pbx/registrar/listening_signaling.h"

#include <list>

namespace tarv_os {

// The gatekeeper and the signaling of an interface share one context, so one receiver gets the
// events of both.
class voip_interface final : listening_signaling {
public:
    voip_interface(pbx_api& pbx, voip_provider& provider);
    ~voip_interface() override;

    const std::string& name() const { return name_; } // name of the stack's module instance
    voip_provider* provider() const { return provider_; }
    using listening_signaling::sig;
    void send_ras(event e) const; // sends an event to the interface's gatekeeper
    // Returns the password in the form that the stack expects.
    octets protect_password(const std::string& password) const;

    void attach(); // does nothing if the interface is already attached
    void detach(const std::function<void()>& done);
    bool attached() const { return is_open(); }

private:
    pbx_registration* caller(const sig_event_setup& setup) const override;
    void on_signaling_event(event& e) override;

    const serial_ptr<voip_provider> provider_;
    const std::string name_;
    serial_ref gatekeeper_;
};

// Interfaces are kept for as long as the PBX exists.
class voip_interfaces {
public:
    static constexpr size_t max_interfaces = 8;

    explicit voip_interfaces(pbx_api& pbx) : pbx_(pbx) {}

    // Ignores a stack that is already known. Attaches it at once if the others are attached.
    void add(voip_provider& provider);
    const std::list<voip_interface>& all() const { return interfaces_; }
    voip_interface* find(std::string_view name); // an empty name finds the first interface

    void attach_interfaces();
    void detach(const std::function<void()>& each_done);
    bool detached() const;

private:
    pbx_api& pbx_;
    std::list<voip_interface> interfaces_;
    bool attaching_ = false;
};

} // namespace tarv_os
