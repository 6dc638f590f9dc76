#include "common/dect/master/radios/radio_supervision.h"

#include "common/dect/master/master_context.h"

namespace tarv_os {

radio_supervision::radio_supervision(master_context& master)
    : master_(master), timer_(
                           master.self, [this] { time_over(); }, 15000) {}

void radio_supervision::check() {}

void radio_supervision::check_later() {}

void radio_supervision::give_time() {}

void radio_supervision::check_limit() {}

void radio_supervision::time_over() {}

} // namespace tarv_os
