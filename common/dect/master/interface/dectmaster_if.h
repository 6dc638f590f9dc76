// The master's interface for other objects of a DECT system, such as the feature codes, and its
// observers.
#pragma once

#include "common/dect/master_state.h"
#include "common/lib/observer_list.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

class dectendpoint;
class dectmaster_call_if;
class dectmaster_ep;
class dectmaster_radio_call_if;
class dectmaster_reg;
class modular;

class dectmaster_eps_monitor : public observer {
public:
    virtual void endpoint_added(dectmaster_ep& endpoint) = 0;

protected:
    ~dectmaster_eps_monitor() = default;
};

// Observes the radios. It can also take calls in place of the PBX or the radios.
class dectmaster_radios_monitor : public observer {
public:
    virtual void radio_added(const dectmaster_reg&) {} // the radio was added or changed
    virtual void radio_removed(const dectmaster_reg&) {}

    // Offers the observer a call from a radio. An observer that takes the call returns its own
    // master call for the radio's leg; others return null.
    virtual dectmaster_call_if* accept_radio_call(dectmaster_ep&, const sig_event_setup&) {
        return nullptr;
    }
    // Offers the observer a call from the PBX. Returns true if the observer has selected a leg of
    // its own in that call; this leg then represents all radios.
    virtual bool accept_pbx_call(dectmaster_ep&, dectmaster_call_if&, const sig_event_setup&) {
        return false;
    }

protected:
    ~dectmaster_radios_monitor() = default;
};

class dectmaster_call_monitor : public observer {
public:
    // Offers a status line that the PBX sends to a handset, with its two values. Returning true
    // means that the observer handles the status.
    virtual bool claims(dectmaster_ep& endpoint, const text& status, uint32_t a, uint32_t b) = 0;

protected:
    ~dectmaster_call_monitor() = default;
};

class dectmaster_if {
public:
    // add_state_monitor(), add_radios_monitor() and add_eps_monitor() also notify the new observer
    // of the present state.
    virtual void add_state_monitor(master_state_monitor& monitor) = 0;
    virtual void add_radios_monitor(dectmaster_radios_monitor& monitor) = 0;
    virtual void add_eps_monitor(dectmaster_eps_monitor& monitor) = 0;
    virtual void add_call_monitor(dectmaster_call_monitor& monitor) = 0;
    virtual bool call_monitor_claims(dectmaster_ep& endpoint, const text& status, uint32_t a,
                                     uint32_t b) = 0;

    // Offers the call to the radios that have the endpoint's handset. Without an endpoint, the call
    // is broadcast to all handsets.
    virtual void start_radio_legs(dectmaster_call_if& call, dectmaster_ep* endpoint,
                                  const sig_event_setup& setup,
                                  const std::vector<event>& facilities) = 0;
    // Creates a call to the PBX with `leg` as selected leg. The setup follows through
    // radio_event().
    virtual dectmaster_call_if* create_master_call(dectmaster_radio_call_if& leg,
                                                   dectmaster_ep& endpoint, sig_event_setup& setup,
                                                   const std::vector<event>& facilities) = 0;

    // Null if the handset has no endpoint.
    virtual dectmaster_ep* find_ep(const dectendpoint& handset) = 0;
    virtual dectmaster_ep* find_ep_by_number(std::string_view number) = 0;

    virtual void set_handset_fc(const dectendpoint& handset, text state) = 0;
    virtual void set_handset_text(const dectendpoint& handset, std::string_view pin) = 0;
    virtual bool unassign_endpoint_handset(dectmaster_ep& endpoint) = 0;
    // An idle handset can have several texts, and shows the one with the smallest key.
    virtual void set_idle_display(dectmaster_ep& endpoint, uint8_t key, text shown) = 0;
    virtual void clear_idle_display(dectmaster_ep& endpoint, uint8_t key) = 0;

    // Language of the handset, or the system's default language.
    virtual uint8_t language_of(const dectmaster_ep& endpoint) = 0;
    virtual bool trunk_not_skinny() = 0;
    virtual bool trunk_is_sip() = 0;
    virtual const char* trunk_protocol() = 0; // "H323", as on the command line
    virtual trunk_use trunk_state() = 0;
    virtual pbx_type pbx() = 0;
    virtual const char* system_id() = 0;
    virtual bool messaging() = 0;
    virtual bool resiliency_enabled() = 0;
    virtual bool ccm_available() = 0;
    virtual void set_dev_mm_support(uint32_t support) = 0;

    // Finds the master called `name` in the module `own`, or else the master in the module called
    // `name`.
    static dectmaster_if* find(const modular& own, const char* name);

protected:
    ~dectmaster_if() = default;
};

} // namespace tarv_os
