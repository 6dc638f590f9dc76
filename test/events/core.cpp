#include "test/script_form.h"

namespace tarv_os {

static const script_form serial_close([](serial_event_close& e, script_fields& f) {
    f("serial", e.closing, as::not_compared);
});

} // namespace tarv_os
