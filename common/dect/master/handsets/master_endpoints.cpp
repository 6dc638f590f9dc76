#include "common/dect/master/handsets/master_endpoints.h"

#include "common/dect/master/call/incoming_calls.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/gk_dummy_call.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/handsets/idle_displays.h"
#include "common/dect/master/handsets/registration_supervision.h"
#include "common/dect/master/peers/mobility_link.h"
#include "common/dect/master/peers/standby_masters.h"
#include "common/dect/master/radios/radio_gatekeeper.h"
#include "common/dect/master/radios/radio_supervision.h"

namespace tarv_os {

master_endpoints::master_endpoints(master_context& master)
    : master_(master), last_context_(first_endpoint) {}

static void release_monitors(dectmaster_ep& endpoint) {
    while (dectmaster_ep_monitor* monitor = endpoint.monitors().first()) {
        monitor->stop_observing();
        monitor->endpoint_changed(nullptr);
    }
}

master_endpoints::~master_endpoints() {
    for (const auto& [ipei, endpoint] : endpoints_)
        release_monitors(*endpoint);
}

// ---- Lookup

dectmaster_ep* master_endpoints::find(std::string_view ipei) const {
    const auto found = endpoints_.find(ipei);
    return found == endpoints_.end() ? nullptr : found->second.get();
}

dectmaster_ep* master_endpoints::find_number(std::string_view number) const {
    const dectendpoint* handset =
        master_.users.handsets().find_number(party_number::from_text(number, 34));
    return handset ? find(handset->ipei) : nullptr;
}

dectmaster_ep* master_endpoints::find_context(context_t context) const {
    const auto found = by_context_.find(context);
    return found == by_context_.end() ? nullptr : found->second;
}

std::unique_ptr<dectmaster_ep> master_endpoints::make(dectmaster_ep::serves what,
                                                      const dectendpoint* handset,
                                                      const ep_registration_config& config) {
    const context_t context = ++last_context_;
    auto made = std::make_unique<dectmaster_ep>(master_, context, what, handset, config);
    by_context_.emplace(context, made.get());
    return made;
}

// ---- Notifications from the database

static void notify_standbys(master_context& master, const dectendpoint& handset,
                            standby_masters::handset_change change) {
    if (handset.is_anonymous())
        master.standbys.anonymous_handset(handset, change);
}

dectmaster_ep* master_endpoints::add_endpoint(const dectendpoint& handset) {
    master_.mobility.handset_added(handset);
    notify_standbys(master_, handset, standby_masters::handset_change::added);
    if (handset.subscription.empty())
        return nullptr;
    auto made = make(dectmaster_ep::serves::handset, &handset, {});
    return (endpoints_[handset.ipei] = std::move(made)).get();
}

// A handset without a master's id belongs to no master yet.
static bool is_of_other_master(const master_context& master, const dectendpoint& handset) {
    const text& own_id = master.options.id.value();
    const text& its_master = handset.get_master_id();
    return !own_id.empty() && !its_master.empty() && own_id != its_master;
}

bool master_endpoints::may_register(const dectendpoint& handset) const {
    return !master_.trunk_mode() || master_.options.pbx_kind() != pbx_type::wex ||
           !is_of_other_master(master_, handset);
}

// A master that shares handsets with others registers only those at its own radios.
void master_endpoints::start(dectmaster_ep& made) {
    if (!master_.role.started_as_member() ||
        (!master_.locations.radios_of(made.ipei()).empty() && may_register(*made.handset())))
        made.register_handset();
}

void master_endpoints::handset_added(const dectendpoint& handset) {
    if (!master_.role.keeps_endpoints())
        return;
    if (find(handset.ipei))
        return replace(handset);
    dectmaster_ep* const made = add_endpoint(handset);
    if (!made)
        return;
    start(*made);
    if (!handset.is_anonymous())
        master_.missing_radios.check_later();
    monitors_.notify(&dectmaster_eps_monitor::endpoint_added, *made);
}

// The old endpoint stays valid until the current event handler returns.
void master_endpoints::replace(const dectendpoint& handset) {
    master_.mobility.handset_removed(handset);
    dectmaster_ep* const old = find(handset.ipei);
    if (old)
        close(std::move(endpoints_.extract(handset.ipei).mapped()));
    dectmaster_ep* const now = add_endpoint(handset);
    if (!old) {
        if (!now)
            return;
        start(*now);
        return monitors_.notify(&dectmaster_eps_monitor::endpoint_added, *now);
    }
    if (!now) {
        master_.locations.forget(handset.ipei);
        return release_monitors(*old);
    }

    while (dectmaster_ep_monitor* monitor = old->monitors().first()) {
        now->add(*monitor); // the monitor leaves the old endpoint
        monitor->endpoint_changed(now);
    }
    start(*now);
    for (uint16_t forwarded = old->cf_counter(); forwarded; --forwarded)
        now->cf_counter_up();
}

void master_endpoints::handset_changed(const dectendpoint& handset, uint16_t mask) {
    using namespace handset_change;
    constexpr uint16_t registration = subscription_added | subscription_removed | user_h323 |
                                      user_number | user_password | handset_change::mcid;
    if (!master_.role.keeps_endpoints())
        return;
    if (mask == user_password) {
        dectmaster_ep* endpoint = find(handset.ipei);
        if (endpoint && !master_.options.reg_system_password)
            endpoint->update_key();
    } else if (mask & registration) {
        replace(handset);
    } else if (mask & (handset_change::cki | handset_change::cipher_key)) {
        master_.mobility.handset_removed(handset);
        master_.mobility.handset_added(handset);
        notify_standbys(master_, handset, standby_masters::handset_change::added);
    } else if (mask & handset_change::master_id && is_of_other_master(master_, handset)) {
        master_.locations.cancel(handset.ipei);
        if (dectmaster_ep* endpoint = find(handset.ipei))
            endpoint->unregister();
    }
    if (dectmaster_ep* endpoint = find(handset.ipei))
        master_.displays.set(*endpoint, key_name, handset.display_name);
}

// The handset's record is being deleted, so its endpoint must go, whatever the role of this master.
void master_endpoints::handset_removed(const dectendpoint& handset) {
    const bool keeps = master_.role.keeps_endpoints();
    if (keeps) {
        master_.mobility.handset_removed(handset);
        notify_standbys(master_, handset, standby_masters::handset_change::removed);
    }
    if (auto node = endpoints_.extract(handset.ipei))
        forget(std::move(node.mapped()));
    if (keeps)
        master_.missing_radios.check();
}

// ---- Changes by the master

void master_endpoints::update_keys() {
    for (const auto& [ipei, endpoint] : endpoints_)
        endpoint->update_key();
    if (emergency_)
        emergency_->update_key();
}

void master_endpoints::rebuild_emergency() {
    const text& name = master_.options.em_reg_name.value();
    const text& number = master_.options.em_reg_number.value();
    if (emergency_)
        close(std::move(emergency_));
    if (!master_.role.acting() || (name.empty() && number.empty()))
        return master_.registrations.emergency_up(); // nothing else would end the alarm
    emergency_ = make(dectmaster_ep::serves::emergency, nullptr, {.name = name, .number = number});
    emergency_->start_registration();
}

void master_endpoints::refresh_emergency(const signaling* only_on) {
    if (!emergency_ || (only_on && emergency_->pbx().stack() != only_on))
        return;
    const bool was_up = emergency_->is_registered();
    emergency_->refresh_registration({.start = true, .force = true});
    if (emergency_->is_registered() != was_up)
        emergency_changed();
}

void master_endpoints::add_all() {
    std::string last;
    while (const dectendpoint* next = master_.users.handsets().next(last)) {
        last = next->ipei;
        handset_added(*next);
    }
}

// The mirror takes over now. It and the standby masters keep their data of the handsets, so don't
// notify them.
void master_endpoints::remove_all() {
    for (auto& [ipei, endpoint] : std::exchange(endpoints_, {}))
        forget(std::move(endpoint));
}

std::unique_ptr<dectmaster_ep> master_endpoints::make_trunk(const ep_registration_config& config) {
    return make(dectmaster_ep::serves::trunk, nullptr, config);
}

void master_endpoints::add(dectmaster_eps_monitor& monitor) {
    for (const auto& [ipei, endpoint] : endpoints_)
        monitor.endpoint_added(*endpoint);
    monitors_.add(monitor);
}

// ---- Deleting endpoints

void master_endpoints::forget(std::unique_ptr<dectmaster_ep> endpoint) {
    dectmaster_ep& gone = *endpoint;
    master_.locations.forget(gone.ipei());
    release_monitors(gone);
    close(std::move(endpoint));
}

void master_endpoints::close(std::unique_ptr<dectmaster_ep> endpoint) {
    dectmaster_ep& gone = *endpoint;
    const bool waits = gone.pbx().owns_stack();
    gone.close();
    master_.displays.forget(gone.ipei());
    if (waits) {
        closing_[gone.context()] = std::move(endpoint);
        return;
    }
    remove_closed(std::move(endpoint));
}

void master_endpoints::remove_closed(std::unique_ptr<dectmaster_ep> endpoint) {
    for (const auto& call : endpoint->pbx().dummy_calls())
        dummy_calls_.erase(call.get());
    by_context_.erase(endpoint->context());
    retire(std::move(endpoint));
}

// ---- Events from the endpoints' signaling

void master_endpoints::pbx_event(context_t context, serial* sender, event& e) {
    dectmaster_ep* const at = find_context(context);
    if (!at)
        return;
    if (at->state() == ep_state::closing) {
        if (at->pbx().closing_event(sender, e))
            remove_closed(std::move(closing_.extract(context).mapped()));
    } else if (auto* setup = e.as<sig_event_setup>()) {
        master_.incoming.offer(*at, sender, *setup);
    } else if (const auto* up = e.as<ras_event_registration_up>()) {
        on_registration_up(*at, *up);
    } else if (const auto* down = e.as<ras_event_registration_down>()) {
        on_registration_down(*at, *down);
    } else if (const auto* update = e.as<ras_event_registration_update>()) {
        at->registration_update(*update);
    } else if (at->what() == dectmaster_ep::serves::trunk) {
        trunk_event(*at, e);
    }
}

void master_endpoints::emergency_changed() {
    if (emergency_->is_registered())
        return master_.registrations.emergency_up();
    if (master_.options.verify_pbx_conn)
        master_.gatekeeper.verify_all();
    master_.registrations.emergency_down();
}

void master_endpoints::on_registration_up(dectmaster_ep& at, const ras_event_registration_up& up) {
    if (at.handset())
        master_.displays.clear(at, key_not_registered);
    if (at.registration_up(up) && master_.trunk.protocol == pbx_protocol::h323)
        add_dummy_call(at);
    if (&at == emergency_.get())
        emergency_changed();
    master_.registrations.check();
}

void master_endpoints::on_registration_down(dectmaster_ep& at,
                                            const ras_event_registration_down& down) {
    if (at.handset())
        master_.displays.set_not_registered(at);
    at.registration_down(down);
    if (&at == emergency_.get())
        emergency_changed();
    master_.registrations.check_later();
}

// ---- Dummy calls after H.323 registrations

void master_endpoints::add_dummy_call(dectmaster_ep& registered) {
    if (registered.pbx().owns_stack())
        dummy_calls_[registered.pbx().add_dummy_call()] = registered.context();
}

void master_endpoints::closed(serial* object) {
    const auto call = dummy_calls_.extract(object);
    if (dectmaster_ep* owner = call ? find_context(call.mapped()) : nullptr)
        owner->pbx().dummy_call_ended(object);
}

} // namespace tarv_os
