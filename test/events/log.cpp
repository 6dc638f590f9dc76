#include "common/os/log_events.h"

#include "test/script_form.h"

namespace tarv_os {

static const plain_forms<log_event_error> log_forms;

} // namespace tarv_os
