#include "common/dect/master/handsets/dectmaster_ep.h"

#include "common/dect/master/call/master_call_table.h"
#include "common/dect/master/handsets/gk_dummy_call.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/handsets/idle_displays.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/master_context.h"
#include "common/dect/master/registration_supervision.h"

namespace tarv_os {

dectmaster_ep::dectmaster_ep(master_context& master, serves what, dectendpoint_if* handset,
                             const ep_registration_config& config)
    : master_(master), what_(what), context_(master.endpoints.enter(*this)), handset_(handset),
      ipei_(handset ? handset->ipei : "") {
    if (what == serves::trunk || !master.trunk_mode())
        create_signaling(config);
}

// One that closed in time has no listener any more, and may outlive the master.
dectmaster_ep::~dectmaster_ep() {
    if (listener_ && owns_signaling())
        master_.self.send(*signaling_.get(), serial_event_close{.closing = listener_});
}

void dectmaster_ep::enter(ep_state next) {
    const auto counts = [this] { return what_ == serves::handset && is_reg_failed(); };
    master_.endpoints.failed_count_ -= counts();
    state_ = next;
    master_.endpoints.failed_count_ += counts();
}

void dectmaster_ep::set_registered_address(const ip_addr& addr) {
    registered_address_ = addr;
    if (handset_)
        handset_->registered_at = addr;
}

// ---- The registration

void dectmaster_ep::start_registration() {
    if (state_ != ep_state::idle)
        return;
    if (!master_.trunk_mode() && signaling_ && listener_) {
        master_.self.send(*listener_, sig_event_listen{});
        master_.self.send(*signaling_.get(), ras_event_start{});
        enter(ep_state::registering);
        return master_.registrations.check_later();
    }
    if (master_.trunk_mode()) {
        if (take_trunk())
            registered_over_trunk();
    } else if (handset_) {
        monitors.tell(&dectmaster_ep_monitor::registration_down, ras_event_registration_down{});
    }
}

void dectmaster_ep::unregister() {
    set_registered_address({});
    master_.calls.release_pbx(*this);
    if (owns_signaling())
        master_.self.send(*signaling_.get(), ras_event_stop{});
    if (state_ != ep_state::closing)
        enter(ep_state::idle);
    master_.registrations.check();
}

void dectmaster_ep::registration_up(const ras_event_registration_up& up) {
    if (state_ == ep_state::idle || state_ == ep_state::closing || master_.trunk_mode())
        return;
    enter(ep_state::registered);
    set_registered_address(up.addr);
    offer_registration_up(up);
    if (owns_signaling() && master_.trunk.protocol == pbx_protocol::h323)
        master_.endpoints.add_dummy_call(*this);
}

void dectmaster_ep::offer_registration_up(const ras_event_registration_up& up) {
    if (!handset_)
        return;
    deferred_up_.reset();
    bool deferred = false;
    monitors.tell(
        [&](dectmaster_ep_monitor& monitor) { deferred |= monitor.offer_registration_up(up); });
    if (deferred)
        deferred_up_ = up;
    else
        monitors.tell(&dectmaster_ep_monitor::registration_up, up);
}

void dectmaster_ep::release_deferred_up() {
    if (const auto up = std::exchange(deferred_up_, {}); up && handset_)
        monitors.tell(&dectmaster_ep_monitor::registration_up, *up);
}

void dectmaster_ep::registration_down(const ras_event_registration_down& down) {
    if (state_ == ep_state::idle || state_ == ep_state::closing || master_.trunk_mode())
        return;
    enter(ep_state::failed);
    set_registered_address({});
    if (handset_)
        monitors.tell(&dectmaster_ep_monitor::registration_down, down);
}

void dectmaster_ep::registration_update(const ras_event_registration_update& update) {
    if (state_ != ep_state::idle && state_ != ep_state::closing && handset_)
        monitors.tell(&dectmaster_ep_monitor::registration_update, update);
}

void dectmaster_ep::close() {
    enter(ep_state::closing);
    unregister();
    handset_ = nullptr;
    if (!owns_signaling()) // the trunk listens on for the others
        return;
    if (listener_)
        master_.self.send(*listener_, sig_event_listen_cancel{});
    else
        signaling_.unregister();
}

// ---- Forwarding

static void note_counter(const master_context& master, const std::string& ipei, uint16_t counter) {
    if (master.self.trace)
        debug::printf("DECTMASTER_EP: ipei = %s, cf_counter = %u", ipei, counter);
}

void dectmaster_ep::cf_counter_up() {
    ++cf_counter_;
    if (handset_ && !handset_->is_anonymous() && master_.role.acting())
        start_registration();
    note_counter(master_, ipei_, cf_counter_);
}

void dectmaster_ep::cf_counter_down() {
    cf_counter_ -= cf_counter_ > 0;
    if (!cf_counter_ && master_.role.started_as_member() &&
        master_.locations.radios_of(ipei_).empty())
        unregister();
    note_counter(master_, ipei_, cf_counter_);
}

} // namespace tarv_os
