// A master's call at this radio. It is offered to a leg of the radio, and a broadcast also to the
// radios below.
#pragma once

#include "common/dect/radio/broadcast/dectradio_bc_reg_call.h"
#include "common/voip/call_handle.h"

namespace tarv_os {

class dectradio_reg_call;
class dectradio_reg_if;

// Selects the first side that sends media, alerts or answers. The others get "answered elsewhere",
// and their events are ignored. Owned by its leg. Facilities between the sides are local packets.
class forked_call final : public serial {
public:
    forked_call(dectradio_reg_call& leg, const radio_context& radio, dectradio_reg_if& registration,
                std::unique_ptr<facility_entity> entity, bool to_all);

    void handle_setup(sig_event_setup setup, dectradio_reg_if& registration);
    void from_leg(event e, std::vector<event> facilities);
    void from_child(dectradio_bc_reg_call& child, event e);

    // The leg's access to the call; null after it has received SIG_REL.
    call_handle* leg_handle() { return leg_has_call() ? &handle_ : nullptr; }
    bool leg_has_call() const { return leg_state_ != leg_state::over && handle_.get_call(); }
    bool leg_has_channel() const { return leg_has_call() && handle_.channel(); }

    // True when the master and all radios below have released.
    bool has_ended() const { return !handle_.get_call() && children_.empty(); }

private:
    enum class leg_state : uint8_t { open, disc_sent, rel_sent, over };

    void serial_event(serial* sender, event& e) override;
    void from_master(event e);
    void from_channel(event e);
    void answer_media_info(event info);
    void report_to_leg(event e);

    bool passes(const dectradio_bc_reg_call* side, const event& e);
    bool clearing_passes(const cause_ie& cause) const;
    void select(const dectradio_bc_reg_call* side);
    void to_master(event e);
    void remove(dectradio_bc_reg_call& child);

    dectradio_reg_call& leg_;
    const bool to_all_;
    call_handle handle_;
    std::unique_ptr<facility_entity> entity_;
    std::vector<std::unique_ptr<dectradio_bc_reg_call>> children_; // calls not released yet

    leg_state leg_state_ = leg_state::open;
    bool selected_; // from the start if no radio competes with the leg
    // The selected radio below, or null if this radio's own leg was selected.
    const dectradio_bc_reg_call* winner_ = nullptr;
    bool released_ = false; // SIG_REL was sent to the master
};

} // namespace tarv_os
