#include "common/dect/radio/registration/master_link.h"

namespace tarv_os {

master_link::master_link(serial& user, voip_provider* provider, const signaling_config& config)
    : user_(user), provider_(provider) {
    if (provider)
        signaling_ = provider->create_voip_signaling(config);
}

master_link::~master_link() {
    send_event(ras_event_unregister{});
    close();
}

shared_signaling master_link::shared() const {
    return signaling_ ? shared_signaling(*signaling_) : shared_signaling();
}

void master_link::send_event(event e) {
    if (signaling_)
        user_.send(*signaling_, std::move(e));
}

void master_link::tune(const signaling_tuning& how) const {
    if (signaling_)
        provider_->tune(*signaling_, how);
}

void master_link::transmit(packet message) {
    send_event(ras_event_tarvelonics_data{.data = std::move(message)});
}

void master_link::send(packet message) {
    if (registered())
        transmit(std::move(message));
    else
        waiting_.push_back(std::move(message));
}

void master_link::came_up(const ras_event_registration_up& e) {
    address_ = e.addr;
    reason_ = 0;
    state_ = e.standby ? state::standby : state::up;
    for (packet& message : std::exchange(waiting_, {}))
        transmit(std::move(message));
}

void master_link::went_down(uint16_t reason) {
    constexpr uint16_t known_reasons = 0x3f;
    address_ = {};
    reason_ = reason & known_reasons;
    state_ = state::down;
    waiting_.clear();
    if (const auto key = std::exchange(next_key_, {}))
        send_event(ras_event_update_key{.key{byte_view(*key)}});
}

void master_link::close() {
    if (signaling* closing = signaling_.take())
        user_.send(serial_ref(provider_.get()), serial_event_close{.closing = closing});
}

} // namespace tarv_os
