#include "common/dect/master/dectmaster_if.h"

#include "common/dect/master/dectmaster.h"

namespace tarv_os {

static dectmaster_if* master_in(const modular& module, const char* name) {
    return dynamic_cast<dectmaster_if*>(module.find_entity(name));
}

dectmaster_if* dectmaster_if::find(const modular& own, const char* name) {
    if (!name)
        return nullptr;
    if (dectmaster_if* found = master_in(own, name))
        return found;
    const auto* other = dynamic_cast<const modular*>(modman::find(name));
    return other ? master_in(*other, "dectmaster") : nullptr;
}

// ---- Observers

void dectmaster::add_state_monitor(master_state_monitor& monitor) {
    change_.add(monitor);
}

void dectmaster::add_radios_monitor(dectmaster_radios_monitor& monitor) {
    radios_.add(monitor);
}

void dectmaster::add_eps_monitor(dectmaster_eps_monitor& monitor) {
    endpoints_.add(monitor);
}

void dectmaster::add_call_monitor(dectmaster_call_monitor& monitor) {
    call_monitors_.add(monitor);
}

bool dectmaster::call_monitor_claims(dectmaster_ep& endpoint, const text& status, uint32_t a,
                                     uint32_t b) {
    bool claimed = false;
    call_monitors_.tell([&](dectmaster_call_monitor& monitor) {
        claimed = claimed || monitor.claims(endpoint, status, a, b);
    });
    return claimed;
}

// ---- Calls

void dectmaster::start_radio_legs(dectmaster_call_if& call, dectmaster_ep* endpoint,
                                  const sig_event_setup& setup,
                                  const std::vector<event>& facilities) {
    pages_.start(call, endpoint, setup, facilities);
}

dectmaster_call_if* dectmaster::create_master_call(dectmaster_radio_call_if& leg,
                                                   dectmaster_ep& endpoint, sig_event_setup& setup,
                                                   const std::vector<event>& facilities) {
    return calls_.add_for_leg(leg, endpoint, setup, facilities);
}

// ---- Handsets

dectmaster_ep* dectmaster::find_ep(const dectendpoint& handset) {
    return endpoints_.find(handset.ipei);
}

dectmaster_ep* dectmaster::find_ep_by_number(std::string_view number) {
    return endpoints_.find_number(number);
}

void dectmaster::set_handset_fc(const dectendpoint& handset, text state) {
    context_.users.store_handset_fc(handset.ipei, std::move(state));
}

void dectmaster::set_handset_text(const dectendpoint& handset, std::string_view pin) {
    context_.users.store_handset_ac(handset.ipei, pin);
}

bool dectmaster::unassign_endpoint_handset(dectmaster_ep& endpoint) {
    return !endpoint.ipei().empty() && context_.users.unassign_handset(endpoint.ipei());
}

void dectmaster::set_idle_display(dectmaster_ep& endpoint, uint8_t key, text shown) {
    displays_.set(endpoint, key, std::move(shown));
}

void dectmaster::clear_idle_display(dectmaster_ep& endpoint, uint8_t key) {
    displays_.clear(endpoint, key);
}

uint8_t dectmaster::language_of(const dectmaster_ep& endpoint) {
    return locations_.language_of(endpoint.ipei());
}

// ---- The master itself

bool dectmaster::trunk_not_skinny() {
    return options_.prot != pbx_protocol::skinny;
}

bool dectmaster::trunk_is_sip() {
    return options_.speaks_sip();
}

const char* dectmaster::trunk_protocol() {
    return options_.prot.chosen();
}

trunk_use dectmaster::trunk_state() {
    return trunks_.in_use();
}

pbx_type dectmaster::pbx() {
    return options_.pbx_kind();
}

const char* dectmaster::system_id() {
    return options_.id.c_str();
}

bool dectmaster::messaging() {
    return options_.messaging;
}

bool dectmaster::resiliency_enabled() {
    return options_.resiliency_enabled;
}

bool dectmaster::ccm_available() {
    return true;
}

void dectmaster::set_dev_mm_support(uint32_t support) {
    if (std::exchange(context_.dev_mm_support, support) != support)
        radios_.send_info();
}

} // namespace tarv_os
