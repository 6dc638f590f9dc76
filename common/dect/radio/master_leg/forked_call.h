// A call of a master at this radio, and who may have it: a leg of the radio, and for a broadcast
// call also the radios below.
#pragma once

#include "common/dect/radio/broadcast/dectradio_bc_reg_call.h"
#include "common/voip/call_end.h"

namespace tarv_os {

class dectradio_reg_call;
class dectradio_reg_if;

// The first side that sends media, alerts or answers is selected; the others hear that the call was
// answered elsewhere, and are heard no more. A part of its leg. Between the sides facilities travel
// as local packets.
class forked_call final : public serial {
public:
    forked_call(dectradio_reg_call& leg, const radio_context& radio, dectradio_reg_if& registration,
                std::unique_ptr<facility_entity> entity, bool to_all);

    void take_setup(sig_event_setup setup, dectradio_reg_if& registration);
    void from_leg(event e, std::vector<event> facilities);
    void from_child(dectradio_bc_reg_call& child, event e);

    // What the leg has of it; null once it has heard SIG_REL.
    call_end* leg_end() { return leg_has_call() ? &end_ : nullptr; }
    bool leg_has_call() const { return leg_state_ != leg_state::over && end_.get_call(); }
    bool leg_has_channel() const { return leg_has_call() && end_.channel(); }

    // Neither the master nor any radio below has to do with it any more.
    bool has_ended() const { return !end_.get_call() && children_.empty(); }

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

    dectradio_reg_call& leg_;
    const bool to_all_;
    call_end end_;
    std::unique_ptr<facility_entity> entity_;
    std::vector<std::unique_ptr<dectradio_bc_reg_call>> children_; // those that haven't released

    leg_state leg_state_ = leg_state::open;
    bool selected_; // from the start when nobody competes with the leg
    const dectradio_bc_reg_call* winner_ = nullptr; // when selected: null for the leg
    bool released_ = false;                         // towards the master
};

} // namespace tarv_os
