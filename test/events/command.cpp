#include "common/os/command_events.h"

#include "test/script_form.h"

namespace tarv_os {

static const plain_forms<cmd_event_close, cmd_event_close_result> command_forms;

} // namespace tarv_os
