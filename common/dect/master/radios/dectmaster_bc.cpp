#include "common/dect/master/radios/dectmaster_bc.h"

#include "common/dect/dect_registration.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/protocol/dect_message.h"
#include "common/lib/str.h"

namespace tarv_os {

// ---- Construction

dectmaster_bc::dectmaster_bc(master_context& master)
    : serial(master.self, "DECTMASTER-BC", 0), master_(master) {
    voip_provider& provider = *master.neighbours.radios;
    gatekeeper_ = provider.create_gatekeeper(master.gatekeeper_name().c_str(), *this, 0, nullptr);
    if (!gatekeeper_.get())
        assertion_failed("can't create gatekeeper");
    send(gatekeeper_, ras_event_start{});
    signaling_ = provider.create_voip_signaling(
        dect_registrar("DECTMASTER-SIG-RADIO-BC", *this, dect_port::broadcast));
    if (signaling_)
        send(*signaling_, ras_event_stop{});
}

void dectmaster_bc::set_name(const std::string& name) {
    send(gatekeeper_, ras_event_set_gk_id{name});
}

void dectmaster_bc::activate() {
    if (state_ != state::closing)
        state_ = state::active;
}

void dectmaster_bc::deactivate() {
    if (state_ != state::active)
        return;
    state_ = state::inactive;
    send(gatekeeper_, ras_event_registration_verify{.unregister = true});
}

void dectmaster_bc::serial_event(serial*, event& e) {
    using b = dectmaster_bc;
    dispatch<&b::on_discovery, &b::on_registration, &b::on_unregistration, &b::on_data,
             &b::on_unregister_confirm, &b::on_stop_complete>(*this, e);
}

void dectmaster_bc::on_unregister_confirm(ras_event_unregister_confirm&) {
    state_ = state::closing;
    if (signaling* ended = signaling_.take(); ended && master_.neighbours.radios)
        send(*master_.neighbours.radios, serial_event_close{.closing = ended});
    send(gatekeeper_, ras_event_stop{});
    close_when_released();
}

void dectmaster_bc::on_stop_complete(ras_event_stop_complete&) {
    state_ = state::closing;
    gatekeeper_ = {};
    close_when_released();
}

void dectmaster_bc::close_when_released() {
    if (!gatekeeper_.get() && !signaling_)
        send(master_.self, serial_event_close{.closing = this});
}

// ---- Requests

// When the master is full, it refers a radio that registers to one of those registered here. The
// radio in the master's own device must be referred at its discovery: after a refused registration
// it would discover this master again each time.
void dectmaster_bc::on_discovery(ras_event_discovery& e) {
    ras_event_discovery_reject refusal{.context = e.context};
    if (state_ != state::active || !dect_broadcast_name(e.alias))
        return send(gatekeeper_, std::move(refusal));
    if (master_.is_own_device(e.addr) && children_.full()) {
        if (broadcast_child* other =
                children_.first_least_loaded(broadcast_children::loopback::left_out)) {
            refusal.addr = other->addr;
            ++other->count;
        }
        return send(gatekeeper_, std::move(refusal));
    }
    send(gatekeeper_, ras_event_discovery_confirm{.context = e.context,
                                                  .addr = e.addr,
                                                  .port = e.port,
                                                  .password = master_.registration_key()});
}

void dectmaster_bc::on_registration(ras_event_registration& e) {
    const text name = dect_broadcast_name(e.alias);
    ras_event_registration_reject refusal{.context = e.context, .other_role = !name};
    if (state_ != state::active || !e.authenticated || !name)
        return send(gatekeeper_, std::move(refusal));
    const broadcast_child* radio = e.verify ? children_.find(e.refreshed) : nullptr;
    if (!radio && children_.full()) { // refer it to a radio that has registered here
        broadcast_child& other = *children_.last_least_loaded();
        refusal.addr = other.addr;
        ++other.count;
        return send(gatekeeper_, std::move(refusal));
    }
    if (!radio)
        radio = &add_radio(name, e.addr);
    send(gatekeeper_, ras_event_registration_confirm{
                          .context = e.context,
                          .reference = radio->reference,
                          .sig = signaling_,
                          .alias = dect_alias(dect_role::broadcast, dect_device_id())});
}

broadcast_child& dectmaster_bc::add_radio(std::string_view name, const ip_addr& addr) {
    broadcast_child& radio = children_.add(
        std::make_unique<broadcast_child>(master_.new_handle(), str::take_until(name, ":"), addr));
    radios_.push_back(std::make_unique<dectmaster_bc_reg>(radio, signaling_));
    return radio;
}

void dectmaster_bc::on_unregistration(ras_event_unregistration& e) {
    std::erase_if(radios_, [&](const auto& radio) { return radio->handle() == e.reference; });
    children_.remove(e.reference);
}

void dectmaster_bc::on_data(ras_event_tarvelonics_data& e) {
    const std::optional<dect_message> message = read_dect_message(e.data);
    const auto* served = dect_message_as<broadcast_count>(message);
    if (broadcast_child* radio = children_.find(e.reference);
        radio && served && state_ != state::closing)
        radio->count = served->registrations;
}

std::string dectmaster_bc::document() const {
    return children_.xml(
        {.source = lib_string("%s.%u", name(), mem_stamp(this)), .count = children_.total()});
}

} // namespace tarv_os
