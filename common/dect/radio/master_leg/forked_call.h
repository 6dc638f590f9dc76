// A call of a master at this radio, and who may have it: a leg of the radio, and for a broadcast
// call also the radios below.
#pragma once

#include "common/dect/radio/broadcast/dectradio_bc_reg_call.h"
#include "common/voip/call_end.h"

#include <list>

namespace tarv_os {

class dectradio_reg_call;
class dectradio_reg_if;

// The first side that sends media, alerts or answers is selected; the others hear that the call was
// answered elsewhere, and are heard no more. Owned by its leg, and by the registration when the leg
// has ended before it. Between the sides facilities travel as local packets.
class forked_call final : public serial {
public:
    MEM_CLASS(forked_call, "forked_call")

    forked_call(dectradio_reg_call& leg, const radio_context& radio, dectradio_reg_if& registration,
                std::unique_ptr<facility_entity> entity, bool to_all);

    void take_setup(sig_event_setup setup, dectradio_reg_if& registration);
    void from_leg(event e, std::vector<event> facilities);
    void from_child(dectradio_bc_reg_call& child, event e);

    // What the leg has of it; null once it has heard SIG_REL.
    call_end* leg_end() {
        return leg_state_ != leg_state::over && end_.get_call() ? &end_ : nullptr;
    }

    // The leg is gone; the call goes on while any radio below has to do with it.
    static void leave(std::unique_ptr<forked_call> call, dectradio_reg_if& registration);

private:
    enum class leg_state : uint8_t { open, disc_sent, rel_sent, over };

    void serial_event(serial* sender, event& e) override;
    void from_master(event e);
    void from_channel(event e);
    void answer_media_info(event info);
    void tell_leg(event e);

    bool passes(const dectradio_bc_reg_call* side, const event& e);
    bool clearing_passes(const cause_ie& cause) const;
    void select(const dectradio_bc_reg_call* side);
    void to_master(event e);
    void remove(dectradio_bc_reg_call& child);
    void end_check();

    const radio_context& radio_;
    dectradio_reg_call* leg_; // null when it is gone
    const bool to_all_;
    call_end end_;
    std::unique_ptr<facility_entity> entity_;
    std::list<std::unique_ptr<dectradio_bc_reg_call>> children_; // those that haven't released

    leg_state leg_state_ = leg_state::open;
    bool selected_ = true; // nobody competes with the leg for a call that is no broadcast
    const dectradio_bc_reg_call* winner_ = nullptr; // when selected: null for the leg
    bool released_ = false;                         // towards the master
    serial_ref keeper_;                             // the registration, once the leg is gone
};

} // namespace tarv_os
