// A registration that the master keeps at the PBX: of a handset, of the emergency number, or a
// trunk, over which in trunk mode all handsets are reached.
#pragma once

#include "common/dect/dectendpoint_if.h"
#include "common/dect/master/call/leg_offer.h"
#include "common/lib/document/xml.h"
#include "common/lib/list.h"
#include "common/lib/observer_list.h"
#include "common/os/retire.h"
#include "common/voip/call_end.h"
#include "common/voip/endpoint_addr.h"
#include "common/voip/ras_event.h"

#include <map>
#include <optional>

namespace tarv_os {

class dectmaster_call_if;
class dectmaster_ep;
class dectmaster_gk_dummy_call;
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

// Where a registration leads, and with what.
struct ep_registration_config {
    ip_addr gk;        // none: as configured for handsets
    uint16_t port = 0; // the own one
    uint16_t gk_port = 0;
    text name; // of the emergency number
    text number;
    text password;
};

class dectmaster_ep final : public retirable {
public:
    MEM_CLASS(dectmaster_ep, "dectmaster_ep")

    enum class serves : uint8_t { handset, emergency, trunk };
    dectmaster_ep(master_context& master, serves what, dectendpoint_if* handset,
                  const ep_registration_config& config);
    ~dectmaster_ep() override;

    serves what() const { return what_; }
    dectendpoint_if* handset() const { return handset_; } // null when closing, and without one
    const std::string& ipei() const { return ipei_; }     // its key; empty without a handset
    context_t context() const { return context_; }        // what the master's serial is bound with

    // ---- The registration

    ep_state state() const { return state_; }
    bool is_registered() const { return state_ == ep_state::registered; }
    bool is_reg_failed() const { return state_ == ep_state::failed; }
    signaling* stack() const { return signaling_.get(); } // null: no registration at the PBX
    const shared_signaling& pbx() const { return signaling_; }
    call* listener() const { return listener_; }
    const ip_addr& registered_address() const { return registered_address_; }

    void start_registration();
    void unregister(); // releases its calls
    void refresh_registration(bool start, bool force);
    void send_location_registration(signaling* over = nullptr); // another trunk than the own
    // The password in force is another one. A trunk has its own, a handset that of its user.
    void update_key(const text& own = {});
    void release_deferred_up();

    // While its user has forwarding active, a handset without location stays registered.
    void cf_counter_up();
    void cf_counter_down();
    uint16_t cf_counter() const { return cf_counter_; }

    // What its signaling tells of the registration, and in trunk mode of the handset.
    void registration_up(const ras_event_registration_up& up);
    void registration_down(const ras_event_registration_down& down);
    void registration_update(const ras_event_registration_update& update);
    void facility_received(const sig_event_facility& e);

    // ---- What the parts of the master keep with it

    list<leg_offer, offer_of_handset> calls; // offered to it, the oldest first
    observer_list<dectmaster_ep_monitor> monitors;

    void send_status(); // whether the trunk is in use

private:
    friend class master_endpoints;

    // ---- ep_signaling.cpp
    void create_signaling(const ep_registration_config& config);
    void configure_signaling(voip_provider& provider, uint16_t gk_port);
    endpoint_addr identity(const ep_registration_config& config) const;
    text password(const text& given) const; // in force; none for none
    bool owns_signaling() const;            // it isn't a trunk's

    void enter(ep_state next);
    void set_registered_address(const ip_addr& addr);
    void offer_registration_up(const ras_event_registration_up& up);
    void close(); // with its registration; the record of the handset may end

    // ---- ep_trunk_mode.cpp
    bool take_trunk(); // the next one in use; false without any
    void registered_over_trunk();

    master_context& master_;
    const serves what_;
    const context_t context_;
    dectendpoint_if* handset_;
    const std::string ipei_;
    ep_state state_ = ep_state::idle;
    shared_signaling signaling_;
    serial_ptr<call> listener_;
    ip_addr registered_address_;
    uint16_t cf_counter_ = 0;
    std::optional<ras_event_registration_up> deferred_up_;
    // Their calls close before the signaling does.
    std::vector<std::unique_ptr<dectmaster_gk_dummy_call>> dummy_calls_;
};

} // namespace tarv_os
