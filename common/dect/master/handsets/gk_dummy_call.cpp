#include "common/dect/master/handsets/gk_dummy_call.h"

#include "common/voip/port_identification.h"

namespace tarv_os {

dectmaster_gk_dummy_call::dectmaster_gk_dummy_call(serial& master, const shared_signaling& on,
                                                   uint32_t call_options)
    : serial("DECTMASTER-GK-DUMMY-CALL", 0, master.trace, master.owner()), master_(master) {
    if (!call_.create_call(on, call_options, "GK-DUMMY-CALL", master.trace))
        return;
    call_.send(sig_event_bind{});
    call_.send(port_identification());
}

void dectmaster_gk_dummy_call::serial_event(serial* sender, event& e) {
    if (!e.is<sig_event_rel>() || !call_.get_call() || sender != call_.get_call())
        return;
    call_.close();
    send(master_, serial_event_close{.closing = this});
}

} // namespace tarv_os
