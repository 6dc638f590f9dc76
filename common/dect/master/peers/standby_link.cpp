#include "common/dect/master/peers/standby_link.h"

namespace tarv_os {

void standby_link::start() {}

void standby_link::send_radio_info() {}

void standby_link::registration_event(event&) {}

void standby_link::message(ras_event_tarvelonics_data&) {}

} // namespace tarv_os
