#include "common/os/command_events.h"

#include "test/script_form.h"

namespace tarv_os {

static const script_form<cmd_event_close> cmd_close("cmd_close");
static const script_form<cmd_event_close_result> cmd_close_result("cmd_close_result");

} // namespace tarv_os
