#include "common/os/mib.h"

#include "test/script_form.h"

namespace tarv_os {

static const script_form<mib_event_start> mib_start("mib_start");
static const script_form<mib_event_register> mib_register("mib_register");
static const script_form<mib_event_trap> mib_trap("mib_trap");

} // namespace tarv_os
