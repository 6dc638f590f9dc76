// The protocol stacks at which endpoints register with the PBX and offer it calls.
#pragma once

#include "common/pbx/registrar/own_signaling.h"

#include <list>

namespace tarv_os {

class voip_interface final : pbx_receiver {
public:
    voip_interface(pbx_api& pbx, voip_provider& provider);

    const std::string& name() const { return name_; } // of the stack's module instance
    voip_provider* provider() const { return provider_; }
    const shared_signaling& sig() const { return calls_.sig(); }
    void send_ras(event e) const; // to its gatekeeper

    void attach(); // unless it is
    void detach(std::function<void()> done);
    bool attached() const { return calls_.is_open(); }

private:
    void on_event(serial* sender, event& e) override;

    pbx_api& pbx_;
    const serial_ptr<voip_provider> provider_;
    const std::string name_;
    serial_ref gatekeeper_;
    own_signaling calls_;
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
