// A call that carries nothing but facilities, such as message waiting, between handset and master.
#pragma once

#include "common/dect/radio/master_leg/dectradio_reg_call.h"

namespace tarv_os {

// The radio owns this call until the call sends SERIAL_CLOSE.
class dectradio_fty_call final : public dectradio_reg_call {
public:
    MEM_CLASS_DESCRIBED(dectradio_fty_call, "dectradio_fty_call", describe)

    // `entity` has decoded the facilities of the SETUP, and belongs to the side that sent it. A
    // call from a handset is accepted at the air side's listener, and a call from a master at the
    // listener of its registration.
    dectradio_fty_call(radio_context& radio, dectradio_reg_if& registration, std::string ipei,
                       call_direction direction, std::unique_ptr<facility_entity> entity,
                       sig_event_setup setup);

private:
    static void describe(const void* object, packet& into);
    void serial_event(serial* sender, event& e) override;
    void on_master_signal(event e, std::vector<event> facilities) override;
    bool busy() const override { return air_.get_call(); }
    void from_handset(event e);

    const std::string ipei_; // "*": all handsets
    call_handle air_;
};

} // namespace tarv_os
