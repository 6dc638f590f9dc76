#include "common/os/log_events.h"

#include "test/script_form.h"

namespace tarv_os {

static const script_form<log_event_error> log_error("log_error");

} // namespace tarv_os
