#include "common/dect/master/call/incoming_calls.h"

namespace tarv_os {

void incoming_calls::offer(dectmaster_ep&, serial*, sig_event_setup&) {}

} // namespace tarv_os
