// The two faces between which a handset's call runs: the master call, which has the PBX behind it,
// and its legs, which have radios behind them. The feature codes stand between the two with both.
#pragma once

#include "common/dect/master/interface/leg_offer.h"

namespace tarv_os {

class dectmaster_ep;
class facility_entity;

// One way to a handset. It belongs to one call at a time, and each forgets the other when it ends.
class dectmaster_radio_call_if {
public:
    dectmaster_call_if* call() const { return call_; } // null: no call wants it any more

    virtual const char* radio_name() const { return "no reference"; }
    virtual context_t radio() const { return 0; } // its handle; 0 when it has unregistered

    virtual void selected() {}  // by its call
    virtual void send(event) {} // towards the handset
    virtual void send_channel(event) {}

    virtual std::vector<event> fty_decode(const packet_list&) { return {}; }
    virtual packet_list fty_encode(const std::vector<event>&) { return {}; }
    // From the encoding of one side into that of the other.
    virtual packet_list fty_to_pbx(const packet_list& from_radio) { return from_radio; }
    virtual packet_list fty_to_radio(const packet_list& from_pbx) { return from_pbx; }

    // The facilities that came with the handset's setup, for whoever sends that on.
    virtual std::vector<event> take_held_facilities() { return std::exchange(held_, {}); }
    void hold_facilities(std::vector<event> facilities) { held_ = std::move(facilities); }

protected:
    dectmaster_radio_call_if() = default;
    dectmaster_radio_call_if(const dectmaster_radio_call_if&) = delete;
    virtual ~dectmaster_radio_call_if(); // leaves its call

private:
    friend class leg_offer;
    dectmaster_call_if* call_ = nullptr;
    std::vector<event> held_;
};

class dectmaster_call_if {
public:
    // From a leg, or from none.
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
