// A call without number, made after each H.323 registration. Its setup describes the
// endpoint to the gatekeeper.
#pragma once

#include "common/voip/call_handle.h"

namespace tarv_os {

// Ends when the gatekeeper releases the call, and then sends SERIAL_CLOSE to the master.
class dectmaster_gk_dummy_call final : public serial {
public:
    MEM_CLASS(dectmaster_gk_dummy_call, "dectmaster_gk_dummy_call")
    dectmaster_gk_dummy_call(serial& master, const shared_signaling& on, uint32_t call_options);

private:
    void serial_event(serial* sender, event& e) override;

    serial& master_;
    call_handle call_{*this, 0};
};

} // namespace tarv_os
