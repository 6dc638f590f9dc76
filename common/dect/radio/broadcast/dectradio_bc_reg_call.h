// The copy of a broadcast call for another radio, which is registered at this radio.
#pragma once

#include "common/dect/broadcast_children.h"
#include "common/dect/radio/context/radio_context.h"
#include "common/os/retire.h"
#include "common/voip/call_handle.h"

namespace tarv_os {

class forked_call;

// Owned by the original call, which gets the events of the copy. SIG_REL is the last one.
class dectradio_bc_reg_call final : public serial, public retirable {
public:
    MEM_CLASS(dectradio_bc_reg_call, "dectradio_bc_reg_call")

    dectradio_bc_reg_call(forked_call& of, const radio_context& radio, shared_signaling on,
                          broadcast_child& child);

    void to_child(event e); // SIG_SETUP first; nothing after SIG_REL

private:
    void serial_event(serial* sender, event& e) override;
    void prepare(sig_event_setup& setup);

    forked_call& original_;
    const context_t radio_; // registration of the radio below
    const std::string radio_name_;
    const trace_switch trace_setup_;
    call_handle handle_;
    bool released_ = false;
};

} // namespace tarv_os
