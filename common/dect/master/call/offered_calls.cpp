#include "common/dect/master/call/offered_calls.h"

namespace tarv_os {

void offered_calls::offer(serial*, sig_event_setup&) {}

} // namespace tarv_os
