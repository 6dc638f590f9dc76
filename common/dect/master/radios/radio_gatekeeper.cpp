#include "common/dect/master/radios/radio_gatekeeper.h"

namespace tarv_os {

bool radio_gatekeeper::update_name() {
    return {};
}

void radio_gatekeeper::update_unconfigured(bool, bool) {}

void radio_gatekeeper::verify_all() {}

void radio_gatekeeper::verify(const ip_addr&, uint16_t) {}

void radio_gatekeeper::gatekeeper_event(event&) {}

void radio_gatekeeper::unconfigured_event(event&) {}

void radio_gatekeeper::message(ras_event_tarvelonics_data&) {}

} // namespace tarv_os
