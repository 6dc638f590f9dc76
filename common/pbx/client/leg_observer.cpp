#include "common/pbx/client/leg_observer.h"

namespace tarv_os {

class leg_observer::hook final : public pbx_intercept {
public:
    explicit hook(leg_observer& owner) : owner_(&owner) {}
    void leave() {
        owner_ = nullptr;
        remove();
    }

private:
    bool intercept_xmit(event& e) override {
        if (owner_)
            owner_->sent_to_endpoint(e);
        return true;
    }
    void new_state(uint16_t flags, const char*, bool) override {
        if (owner_)
            owner_->new_state(flags);
    }
    void leg_ended(pbx_connector_api&) override {
        if (leg_observer* owner = std::exchange(owner_, nullptr)) {
            owner->leg_ = nullptr;
            owner->hook_ = nullptr;
            owner->leg_ended();
        }
    }

    leg_observer* owner_; // null once the observer has left the leg
};

void leg_observer::observe_leg(pbx_connector_api& leg) {
    leave_leg();
    if (leg.ended())
        return leg_ended();
    auto made = std::make_unique<hook>(*this);
    leg_ = &leg;
    hook_ = made.get();
    leg.intercepts().add(std::move(made), leg.intercepts().find<pbx_intercept>());
    new_state(leg.state().call_flags());
}

void leg_observer::leave_leg() {
    leg_ = nullptr;
    if (hook* left = std::exchange(hook_, nullptr))
        left->leave();
}

} // namespace tarv_os
