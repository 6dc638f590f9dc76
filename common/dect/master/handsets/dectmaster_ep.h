// A registration that the master keeps at the PBX: of a handset, of the emergency number, or a
// trunk, over which in trunk mode all handsets are reached.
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
    // The handset has another endpoint from now on; null: none, and the observer is out of the
    // list.
    virtual void endpoint_changed(dectmaster_ep* replacement) = 0;
    virtual void location_changed() {}

    // True holds the event back from all observers until release_deferred_up().
    virtual bool offer_registration_up(const ras_event_registration_up&) { return false; }
    virtual void registration_up(const ras_event_registration_up&) {}
    virtual void registration_update(const ras_event_registration_update&) {}
    virtual void registration_down(const ras_event_registration_down&) {}

    virtual void mwi_set(uint8_t /*count*/) {}
    virtual void mwi_acknowledge(uint8_t /*changes*/) {}
    virtual void write_xml(xml_io&, xml_io::index) {}
    virtual packet form_command(arguments) { return {}; } // an answer refuses the change

protected:
    ~dectmaster_ep_monitor() = default;
};

enum class ep_state : uint8_t { idle, registering, failed, registered, closing };

class dectmaster_ep final : public retirable {
public:
    MEM_CLASS(dectmaster_ep, "dectmaster_ep")

    enum class serves : uint8_t { handset, emergency, trunk };
    // The master's serial is bound with the context to what the endpoint has at the PBX.
    dectmaster_ep(master_context& master, context_t context, serves what,
                  const dectendpoint* handset, const ep_registration_config& config);

    serves what() const { return what_; }
    const dectendpoint* handset() const { return handset_; } // null when closing, and without one
    const dectuser_if* user() const { return handset_ ? handset_->get_user() : nullptr; }
    const std::string& ipei() const { return ipei_; } // its key; empty without a handset
    context_t context() const { return context_; }
    const pbx_link& pbx() const { return pbx_; }
    pbx_link& pbx() { return pbx_; }

    // ---- The registration

    ep_state state() const { return state_; }
    bool is_registered() const { return state_ == ep_state::registered; }
    bool is_reg_failed() const { return state_ == ep_state::failed; }
    const ip_addr& registered_at() const { return registered_at_; } // unspecified on a trunk

    void start_registration();
    void register_handset(); // unless it is anonymous, or the master doesn't act
    void unregister();       // releases its calls
    void refresh_registration(bool start, bool force);
    void send_location_registration(signaling* over = nullptr); // another trunk than the own
    // The password in force is another one. A trunk has its own, a handset that of its user.
    void update_key(const text& own = {}) { pbx_.update_key(user(), own); }
    void close(); // with its registration; the record of the handset may end

    // What its signaling tells of it. False: nobody wants it any more.
    bool registration_up(const ras_event_registration_up& up);
    void registration_down(const ras_event_registration_down& down);
    void registration_update(const ras_event_registration_update& update);

    // While its user has forwarding active, a handset without location stays registered.
    void cf_counter_up();
    void cf_counter_down();
    uint16_t cf_counter() const { return cf_counter_; }

    // ---- Who follows it

    void add(dectmaster_ep_monitor& monitor) { monitors_.add(monitor); }
    const observer_list<dectmaster_ep_monitor>& monitors() const { return monitors_; }
    void release_deferred_up();

    void add(leg_offer& call) { offered_calls_.put_tail(call); }
    // The oldest first.
    const list<leg_offer, offer_of_handset>& offered_calls() const { return offered_calls_; }

private:
    void enter(ep_state next);
    void offer_registration_up(const ras_event_registration_up& up);

    // ---- trunks/ep_trunk_mode.cpp
    bool take_trunk(); // the next one in use; false without any
    void registered_over_trunk();

    master_context& master_;
    const serves what_;
    const context_t context_;
    const dectendpoint* handset_;
    const std::string ipei_;
    list<leg_offer, offer_of_handset> offered_calls_;
    observer_list<dectmaster_ep_monitor> monitors_;
    ep_state state_ = ep_state::idle;
    ip_addr registered_at_;
    uint16_t cf_counter_ = 0;
    std::optional<ras_event_registration_up> deferred_up_;
    pbx_link pbx_{master_};
};

} // namespace tarv_os
