#include "common/dect/master/handsets/dectmaster_ep.h"

#include "common/dect/master/call/master_call_table.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/handsets/registration_supervision.h"

namespace tarv_os {

dectmaster_ep::dectmaster_ep(master_context& master, context_t context, serves what,
                             const dectendpoint* handset, const ep_registration_config& config)
    : master_(master), what_(what), context_(context), handset_(handset),
      ipei_(handset ? handset->ipei : "") {
    if (what != serves::trunk && master.trunk_mode())
        return;
    pbx_.open(context, config, user());
    if (what == serves::trunk && pbx_.listen())
        enter(ep_state::registered);
    else
        pbx_.unregister();
}

void dectmaster_ep::enter(ep_state next) {
    const bool had_failed = std::exchange(state_, next) == ep_state::failed;
    if (what_ == serves::handset)
        master_.registrations.count_failed((next == ep_state::failed) - had_failed);
}

// ---- The registration

void dectmaster_ep::start_registration() {
    if (state_ != ep_state::idle)
        return;
    if (pbx_.register_there()) {
        enter(ep_state::registering);
        return master_.registrations.check_later();
    }
    if (master_.trunk_mode()) {
        if (adopt_trunk())
            registered_over_trunk();
    } else if (handset_) {
        monitors_.notify(&dectmaster_ep_monitor::registration_down, ras_event_registration_down{});
    }
}

void dectmaster_ep::register_handset() {
    if (handset_ && !handset_->is_anonymous() && master_.role.acting())
        start_registration();
}

void dectmaster_ep::unregister() {
    registered_at_ = {};
    master_.calls.release_pbx(*this);
    pbx_.unregister();
    if (state_ != ep_state::closing)
        enter(ep_state::idle);
    master_.registrations.check();
}

bool dectmaster_ep::registration_up(const ras_event_registration_up& up) {
    if (state_ == ep_state::idle || state_ == ep_state::closing || master_.trunk_mode())
        return false;
    enter(ep_state::registered);
    registered_at_ = up.addr;
    offer_registration_up(up);
    return true;
}

void dectmaster_ep::offer_registration_up(const ras_event_registration_up& up) {
    if (!handset_)
        return;
    deferred_up_.reset();
    bool deferred = false;
    monitors_.notify(
        [&](dectmaster_ep_monitor& monitor) { deferred |= monitor.offer_registration_up(up); });
    if (deferred)
        deferred_up_ = up;
    else
        monitors_.notify(&dectmaster_ep_monitor::registration_up, up);
}

void dectmaster_ep::release_deferred_up() {
    if (const auto up = std::exchange(deferred_up_, {}); up && handset_)
        monitors_.notify(&dectmaster_ep_monitor::registration_up, *up);
}

void dectmaster_ep::registration_down(const ras_event_registration_down& down) {
    if (state_ == ep_state::idle || state_ == ep_state::closing || master_.trunk_mode())
        return;
    enter(ep_state::failed);
    registered_at_ = {};
    if (handset_)
        monitors_.notify(&dectmaster_ep_monitor::registration_down, down);
}

void dectmaster_ep::registration_update(const ras_event_registration_update& update) {
    if (state_ != ep_state::idle && state_ != ep_state::closing && handset_)
        monitors_.notify(&dectmaster_ep_monitor::registration_update, update);
}

void dectmaster_ep::close() {
    enter(ep_state::closing);
    if (pbx_.owns_stack())
        unregister(); // a handset that uses a trunk leaves the trunk registered
    handset_ = nullptr;
    pbx_.close();
}

// ---- Forwarding

static void trace_counter(const master_context& master, const std::string& ipei, uint16_t counter) {
    master.self.trace("DECTMASTER_EP: ipei = %s, cf_counter = %u", ipei, counter);
}

void dectmaster_ep::cf_counter_up() {
    ++cf_counter_;
    register_handset();
    trace_counter(master_, ipei_, cf_counter_);
}

void dectmaster_ep::cf_counter_down() {
    cf_counter_ -= cf_counter_ > 0;
    if (!cf_counter_ && master_.role.started_as_member() &&
        master_.locations.radios_of(ipei_).empty())
        unregister();
    trace_counter(master_, ipei_, cf_counter_);
}

} // namespace tarv_os
