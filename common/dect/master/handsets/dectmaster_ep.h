// A registration of the master at the PBX: for a handset, for the emergency number, or as a trunk,
// over which all handsets are reached in trunk mode.
#pragma once

#include "common/dect/dectendpoint.h"
#include "common/dect/master/handsets/pbx_link.h"
#include "common/dect/master/interface/leg_offer.h"
#include "common/lib/document/xml.h"
#include "common/lib/list.h"
#include "common/lib/observer_list.h"
#include "common/os/retire.h"
#include "common/voip/endpoint_addr.h"
#include "common/voip/ras_event.h"

#include <optional>

namespace tarv_os {

class dectmaster_call_if;
class dectmaster_ep;
struct master_context;

class dectmaster_ep_monitor : public observer {
public:
    // `replacement` is the handset's new endpoint. If it is null, the handset has no endpoint any
    // more, and the observer has been removed from the list.
    virtual void endpoint_changed(dectmaster_ep* replacement) = 0;
    virtual void location_changed() {}

    // Returning true holds the event back from all observers until release_deferred_up().
    virtual bool offer_registration_up(const ras_event_registration_up&) { return false; }
    virtual void registration_up(const ras_event_registration_up&) {}
    virtual void registration_update(const ras_event_registration_update&) {}
    virtual void registration_down(const ras_event_registration_down&) {}

    virtual void mwi_set(uint8_t /*count*/) {}
    virtual void mwi_acknowledge(uint8_t /*changes*/) {}
    virtual void write_xml(xml_io&, xml_io::index) {}
    // Handles a request for the form of the handset's features. Returns nothing if this observer
    // doesn't handle the request.
    virtual packet form_command(arguments) { return {}; }

protected:
    ~dectmaster_ep_monitor() = default;
};

enum class ep_state : uint8_t { idle, registering, failed, registered, closing };

class dectmaster_ep final : public retirable {
public:
    MEM_CLASS(dectmaster_ep, "dectmaster_ep")

    enum class serves : uint8_t { handset, emergency, trunk };
    // `context` identifies this endpoint in events that the PBX's side sends to the master.
    dectmaster_ep(master_context& master, context_t context, serves what,
                  const dectendpoint* handset, const ep_registration_config& config);

    serves what() const { return what_; }
    // Null for trunks, for the emergency number, and while the endpoint is closing.
    const dectendpoint* handset() const { return handset_; }
    const dectuser_if* user() const { return handset_ ? handset_->get_user() : nullptr; }
    const std::string& ipei() const { return ipei_; } // empty without a handset
    context_t context() const { return context_; }
    const pbx_link& pbx() const { return pbx_; }
    pbx_link& pbx() { return pbx_; }

    // ---- The registration

    ep_state state() const { return state_; }
    bool is_registered() const { return state_ == ep_state::registered; }
    bool is_reg_failed() const { return state_ == ep_state::failed; }
    const ip_addr& registered_at() const { return registered_at_; } // unspecified on a trunk

    void start_registration();
    void register_handset(); // does nothing if the handset is anonymous or the master isn't acting
    void unregister();       // also releases its calls
    struct refresh {
        bool start = false; // starts the registration if there is none
        bool force = false; // in trunk mode, chooses a trunk again even if the present one works
    };
    void refresh_registration(refresh how);
    // `over` selects another trunk than the endpoint's own.
    void send_location_registration(signaling* over = nullptr);
    // Call after a change of the password. `own` is the password of a trunk; a handset uses its
    // user's.
    void update_key(const text& own = {}) { pbx_.update_key(user(), own); }
    void close(); // also ends the registration; the handset's record may be deleted afterwards

    // Handle notifications from the signaling. registration_up() returns false if the registration
    // is no longer wanted.
    bool registration_up(const ras_event_registration_up& up);
    void registration_down(const ras_event_registration_down& down);
    void registration_update(const ras_event_registration_update& update);

    // Counts the user's active call forwardings. While there are any, the handset stays registered
    // even without a radio.
    void cf_counter_up();
    void cf_counter_down();
    uint16_t cf_counter() const { return cf_counter_; }

    // ---- Observers and offered calls

    void add(dectmaster_ep_monitor& monitor) { monitors_.add(monitor); }
    const observer_list<dectmaster_ep_monitor>& monitors() const { return monitors_; }
    void release_deferred_up();

    void add(leg_offer& call) { offered_calls_.put_tail(call); }
    // Calls offered to the handset, oldest first.
    const list<leg_offer, endpoint_offers_hook>& offered_calls() const { return offered_calls_; }

private:
    void enter(ep_state next);
    void offer_registration_up(const ras_event_registration_up& up);

    // ---- trunks/ep_trunk_mode.cpp
    bool adopt_trunk(); // switches to the next active trunk; false if no trunk is active
    void registered_over_trunk();

    master_context& master_;
    const serves what_;
    const context_t context_;
    const dectendpoint* handset_;
    const std::string ipei_;
    list<leg_offer, endpoint_offers_hook> offered_calls_;
    observer_list<dectmaster_ep_monitor> monitors_;
    ep_state state_ = ep_state::idle;
    ip_addr registered_at_;
    uint16_t cf_counter_ = 0;
    std::optional<ras_event_registration_up> deferred_up_;
    pbx_link pbx_{master_};
};

} // namespace tarv_os
