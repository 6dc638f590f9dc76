// The protocol stacks at which endpoints register with the PBX and offer it calls.
#pragma once

#include "common/pbx/registrar/own_signaling.h"

#include <list>

namespace tarv_os {

// Its gatekeeper and its signaling have one context.
class voip_interface final : own_signaling {
public:
    voip_interface(pbx_api& pbx, voip_provider& provider);
    ~voip_interface() override;

    const std::string& name() const { return name_; } // of the stack's module instance
    voip_provider* provider() const { return provider_; }
    using own_signaling::sig;
    void send_ras(event e) const;                               // to its gatekeeper
    octets protect_password(const std::string& password) const; // as its stack wants it

    void attach(); // unless it is
    void detach(const std::function<void()>& done);
    bool attached() const { return is_open(); }

private:
    pbx_registration* caller(const sig_event_setup& setup) const override;
    void on_signaling_event(event& e) override;

    const serial_ptr<voip_provider> provider_;
    const std::string name_;
    serial_ref gatekeeper_;
};

// An interface stays for as long as the PBX.
class voip_interfaces {
public:
    static constexpr size_t max_interfaces = 8;

    explicit voip_interfaces(pbx_api& pbx) : pbx_(pbx) {}

    void add(voip_provider& provider); // once; attached at once while the others are
    const std::list<voip_interface>& all() const { return interfaces_; }
    voip_interface* find(std::string_view name); // the empty name stands for the first

    void attach_interfaces();
    void detach(const std::function<void()>& each_done);
    bool detached() const;

private:
    pbx_api& pbx_;
    std::list<voip_interface> interfaces_;
    bool attaching_ = false;
};

} // namespace tarv_os
