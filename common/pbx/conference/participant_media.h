// Negotiates media between a participant and the MCU devices of the room: asks the caller for a new
// offer, divides it among the devices, and merges their answers.
#pragma once

#include "common/pbx/conference/conference_legs.h"

namespace tarv_os {

// Owned by the participant's leg. leave() ends the calls to the devices.
class participant_media {
public:
    class listener {
    public:
        // Called when the caller can't take part any longer.
        virtual void finish(const cause_ie& cause) = 0;
        virtual void trace(const char* what, const event* e = nullptr) const = 0;

    protected:
        ~listener() = default;
    };

    participant_media(pbx_connector_api& leg, std::shared_ptr<conference_rooms> conference,
                      listener& to)
        : leg_(leg), conference_(std::move(conference)), to_(to) {}

    void announcement_begins() { phase_ = phase::announcement; }
    void enter(conference_rooms::room_ptr room);
    void leave(const cause_ie& cause);

    void on_channel_event(event& e); // handles an event from the caller's channel
    void on_channels(call_media& media);

    void device_changed(const mcu_share& share);
    bool uses_device(const mcu_share& share) const;

    // Number of the phase, for memory dumps.
    int phase_number() const { return static_cast<int>(phase_); }
    std::string dump() const;

private:
    enum class phase : uint8_t {
        none,
        announcement,
        unpausing,
        offer_requested,
        caller_offered,
        caller_selected,
        caller_answered,
    };
    using channel_state = pbx_conference_mcu_call::channel_state;

    void request_offer();
    enum class reoffer : bool { no, yes };
    void start_mcu_legs(reoffer existing);
    void place_mcu_leg(size_t slot, const pbx_registration& device, packet offer);
    void drop_mcu_leg(size_t slot, const cause_ie& cause);
    void forward_selection();
    void from_mcu(size_t slot, event& e);
    void lose_mcu_leg(size_t slot, const cause_ie& cause);
    void offer_to_caller();
    void answer_to_caller();
    void channels_to_caller(channels_command command, packet channels);
    std::vector<pbx_conference_mcu_call*> mcu_legs() const;

    pbx_connector_api& leg_;
    const std::shared_ptr<conference_rooms> conference_;
    listener& to_;
    conference_rooms::room_ptr room_; // null until the caller enters the room
    // Calls to the devices, by the index of the room's share.
    std::array<pbx_conference_mcu_call*, 3> mcu_{};
    phase phase_ = phase::none;
    packet caller_channels_; // the caller's last offer or selection
    // Shares whose device is being called for another participant. This one waits for the result.
    std::vector<const mcu_share*> awaited_;
};

} // namespace tarv_os
