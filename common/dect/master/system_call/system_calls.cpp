#include "common/dect/master/system_call/system_calls.h"

#include "common/dect/master/master_context.h"

namespace tarv_os {

class dectmaster_sys_call {};

system_calls::system_calls(master_context& master) : master_(master) {}

system_calls::~system_calls() {}

void system_calls::start(const dectmaster_reg&, dectmaster_ep&, serial*, sig_event_setup&) {}

bool system_calls::serves(const dectmaster_ep&) const {
    return {};
}

context_t system_calls::radio_of(const dectmaster_ep&) const {
    return {};
}

void system_calls::closed(serial*) {}

} // namespace tarv_os
