#include "common/dect/master/handsets/idle_displays.h"

#include "common/dect/master/master_context.h"

namespace tarv_os {

class dectmaster_idle_display_pending {};

idle_displays::idle_displays(master_context& master) : master_(master) {}

idle_displays::~idle_displays() {}

void idle_displays::set(dectmaster_ep&, uint8_t, text) {}

void idle_displays::clear(dectmaster_ep&, uint8_t) {}

void idle_displays::set_not_registered(dectmaster_ep&) {}

} // namespace tarv_os
