// The endpoints of all handsets, by IPEI and by context, and the endpoint of the emergency number.
// Keeps them in step with the user database.
#pragma once

#include "common/dect/master/handsets/dectmaster_ep.h"
#include "common/dect/master/interface/dectmaster_if.h"

#include <map>

namespace tarv_os {

class master_endpoints {
public:
    using by_ipei = std::map<std::string, std::unique_ptr<dectmaster_ep>, std::less<>>;

    explicit master_endpoints(master_context& master);
    ~master_endpoints();

    const by_ipei& all() const { return endpoints_; }
    dectmaster_ep* find(std::string_view ipei) const; // null if the handset has no endpoint
    dectmaster_ep* find_number(std::string_view number) const;
    dectmaster_ep* find_context(context_t context) const; // also finds trunks and closing endpoints
    dectmaster_ep* emergency() const { return emergency_.get(); }

    // False if the handset is marked with another master's id. Only matters in trunk mode with a
    // WEX PBX, which knows a single location per handset.
    bool may_register(const dectendpoint& handset) const;

    // ---- Notifications from the database, in any mode

    void handset_added(const dectendpoint& handset);
    void handset_changed(const dectendpoint& handset, uint16_t mask);
    void handset_removed(const dectendpoint& handset);

    // ---- Changes by the master

    void update_keys();       // call when the system password has changed or is no longer used
    void rebuild_emergency(); // creates the emergency endpoint again, if needed
    // Refreshes the registration of the emergency number. With `only_on`, does so only if the
    // number is registered on that trunk.
    void refresh_emergency(const signaling* only_on);
    void add_all();    // when the master starts acting: as if the database added all handsets
    void remove_all(); // when the master stops acting

    // Creates the endpoint of a trunk. The trunk table owns the endpoint, but this class receives
    // its events.
    std::unique_ptr<dectmaster_ep> make_trunk(const ep_registration_config& config);

    void pbx_event(context_t context, serial* sender, event& e);
    void closed(serial* object); // call when a dummy call has sent SERIAL_CLOSE

    void add(dectmaster_eps_monitor& monitor); // also notifies the monitor of all endpoints

private:
    std::unique_ptr<dectmaster_ep> make(dectmaster_ep::serves what, const dectendpoint* handset,
                                        const ep_registration_config& config);
    // Null if the handset has no subscription.
    dectmaster_ep* add_endpoint(const dectendpoint& handset);
    void start(dectmaster_ep& made);
    void replace(const dectendpoint& handset);
    // Keeps the endpoint until its registration has ended.
    void close(std::unique_ptr<dectmaster_ep> endpoint);
    void forget(std::unique_ptr<dectmaster_ep> endpoint);
    void remove_closed(std::unique_ptr<dectmaster_ep> endpoint);

    void emergency_changed();
    void on_registration_up(dectmaster_ep& at, const ras_event_registration_up& up);
    void on_registration_down(dectmaster_ep& at, const ras_event_registration_down& down);
    void add_dummy_call(dectmaster_ep& registered);

    // ---- trunks/ep_trunk_mode.cpp
    void trunk_event(dectmaster_ep& trunk, event& e);
    void facility_received(dectmaster_ep& trunk, const sig_event_facility& e);

    master_context& master_;
    context_t last_context_;
    by_ipei endpoints_;
    std::map<context_t, dectmaster_ep*> by_context_;
    std::unique_ptr<dectmaster_ep> emergency_;
    std::map<context_t, std::unique_ptr<dectmaster_ep>> closing_;
    // Dummy calls, with the contexts of their endpoints.
    std::map<const serial*, context_t> dummy_calls_;
    observer_list<dectmaster_eps_monitor> monitors_;
};

} // namespace tarv_os
