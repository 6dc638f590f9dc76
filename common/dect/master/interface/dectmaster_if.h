// What the other objects of a DECT system, such as the feature codes, ask of the master, and the
// observers that it tells.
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

// Also takes calls, in place of the PBX or of the radios.
class dectmaster_radios_monitor : public observer {
public:
    virtual void radio_added(const dectmaster_reg&) {} // or changed
    virtual void radio_removed(const dectmaster_reg&) {}

    // The master call of the leg that a radio's setup will get; null: it doesn't take the call.
    virtual dectmaster_call_if* take_radio_call(dectmaster_ep&, const sig_event_setup&) {
        return nullptr;
    }
    // Whether a leg of its own, which it has made the selected one, stands for all radios in a call
    // from the PBX.
    virtual bool take_pbx_call(dectmaster_ep&, dectmaster_call_if&, const sig_event_setup&) {
        return false;
    }

protected:
    ~dectmaster_radios_monitor() = default;
};

class dectmaster_call_monitor : public observer {
public:
    // The status line that the PBX wants a handset to show, with its two values.
    virtual bool claims(dectmaster_ep& endpoint, const text& status, uint32_t a, uint32_t b) = 0;

protected:
    ~dectmaster_call_monitor() = default;
};

class dectmaster_if {
public:
    // The first three tell the observer what is there already.
    virtual void add_state_monitor(master_state_monitor& monitor) = 0;
    virtual void add_radios_monitor(dectmaster_radios_monitor& monitor) = 0;
    virtual void add_eps_monitor(dectmaster_eps_monitor& monitor) = 0;
    virtual void add_call_monitor(dectmaster_call_monitor& monitor) = 0;
    virtual bool call_monitor_claims(dectmaster_ep& endpoint, const text& status, uint32_t a,
                                     uint32_t b) = 0;

    // Gives the call its legs at the radios of the endpoint; without one it is broadcast.
    virtual void start_radio_legs(dectmaster_call_if& call, dectmaster_ep* endpoint,
                                  const sig_event_setup& setup,
                                  const std::vector<event>& facilities) = 0;
    // A call to the PBX, of which the leg is the selected one. The setup follows as radio_event.
    virtual dectmaster_call_if* create_master_call(dectmaster_radio_call_if& leg,
                                                   dectmaster_ep& endpoint, sig_event_setup& setup,
                                                   const std::vector<event>& facilities) = 0;

    virtual dectmaster_ep* find_ep(const dectendpoint& handset) = 0; // null for none
    virtual dectmaster_ep* find_ep_by_number(std::string_view number) = 0;

    virtual void set_handset_fc(const dectendpoint& handset, text state) = 0;
    virtual void set_handset_text(const dectendpoint& handset, std::string_view pin) = 0;
    virtual bool unassign_endpoint_handset(dectmaster_ep& endpoint) = 0;
    // Of the texts of a handset that is idle, the one with the smallest key is shown.
    virtual void set_idle_display(dectmaster_ep& endpoint, uint8_t key, text shown) = 0;
    virtual void clear_idle_display(dectmaster_ep& endpoint, uint8_t key) = 0;

    virtual uint8_t language_of(const dectmaster_ep& endpoint) = 0; // that of the handset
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

    // The master of that name in the own module, else the one in the module of that name.
    static dectmaster_if* find(const modular& own, const char* name);

protected:
    ~dectmaster_if() = default;
};

} // namespace tarv_os
