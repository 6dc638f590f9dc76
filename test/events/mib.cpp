#include "common/os/mib.h"

#include "test/script_form.h"

namespace tarv_os {

static const plain_forms<mib_event_start, mib_event_register, mib_event_trap> mib_forms;

} // namespace tarv_os
