#include "common/pbx/legs/pbx_connector_intern.h"

#include "common/os/debug.h"

namespace tarv_os {

void pbx_connector_intern::send(event e) {
    const bool last = e.is<sig_event_rel>() || (e.is<sig_event_conn>() && !attached_);
    if (std::exchange(attached_, attached_ && !last))
        receiver_(e);
    if (last)
        end();
}

void pbx_connector_intern::on_end() {
    if (event release = sig_event_rel{}; std::exchange(attached_, false))
        receiver_(release);
    watch("_pbx_connector_intern");
}

} // namespace tarv_os
