// The two interfaces of a handset's call: the master call leads to the PBX, its legs lead to
// radios. The feature codes sit between the two and implement both.
#pragma once

#include "common/dect/master/interface/leg_offer.h"

namespace tarv_os {

class dectmaster_ep;
class facility_entity;

// A leg towards a handset. It belongs to one call at a time. When the leg or the call ends, the
// other one clears its pointer.
class dectmaster_radio_call_if {
public:
    dectmaster_call_if* call() const { return call_; } // null when no call needs the leg any more

    virtual const char* radio_name() const { return "no reference"; }
    // Handle of the radio; 0 when the radio has unregistered.
    virtual context_t radio() const { return 0; }

    virtual void selected() {}  // the call has selected this leg
    virtual void send(event) {} // sends an event to the handset
    virtual void send_channel(event) {}

    virtual std::vector<event> fty_decode(const packet_list&) { return {}; }
    virtual packet_list fty_encode(const std::vector<event>&) { return {}; }
    // Convert facilities from one side's encoding to the other's.
    virtual packet_list fty_to_pbx(const packet_list& from_radio) { return from_radio; }
    virtual packet_list fty_to_radio(const packet_list& from_pbx) { return from_pbx; }

    // Facilities from the handset's setup. The object that forwards the setup takes them.
    virtual std::vector<event> take_held_facilities() { return std::exchange(held_, {}); }
    void hold_facilities(std::vector<event> facilities) { held_ = std::move(facilities); }

protected:
    dectmaster_radio_call_if() = default;
    dectmaster_radio_call_if(const dectmaster_radio_call_if&) = delete;
    virtual ~dectmaster_radio_call_if(); // removes itself from its call

private:
    friend class leg_offer;
    dectmaster_call_if* call_ = nullptr;
    std::vector<event> held_;
};

class dectmaster_call_if {
public:
    // `leg` is null if the event comes from no leg.
    virtual void radio_event(dectmaster_radio_call_if* leg, event e) = 0;
    virtual void radio_channel_event(dectmaster_radio_call_if* leg, event e) = 0;

    virtual std::vector<event> fty_decode(const packet_list&) { return {}; }
    virtual packet_list fty_encode(const std::vector<event>&) { return {}; }
    virtual dectmaster_ep* get_ep() const { return nullptr; }

    leg_offer legs{*this};

protected:
    dectmaster_call_if() = default;
    dectmaster_call_if(const dectmaster_call_if&) = delete;
    ~dectmaster_call_if() = default;
};

} // namespace tarv_os
