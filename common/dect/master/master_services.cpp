#include "common/dect/master/master_services.h"

#include "common/dect/master/call/master_call_table.h"
#include "common/dect/master/call/paging.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/context/role_change.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/handsets/idle_displays.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/dect/master/trunks/trunk_table.h"

namespace tarv_os {

// ---- Observers

void master_services::add_state_monitor(master_state_monitor& monitor) {
    master_.change.add(monitor);
}

void master_services::add_radios_monitor(dectmaster_radios_monitor& monitor) {
    master_.radios.add(monitor);
}

void master_services::add_eps_monitor(dectmaster_eps_monitor& monitor) {
    master_.endpoints.add(monitor);
}

void master_services::add_call_monitor(dectmaster_call_monitor& monitor) {
    call_monitors_.add(monitor);
}

bool master_services::call_monitor_claims(dectmaster_ep& endpoint, const text& status, uint32_t a,
                                          uint32_t b) {
    bool claimed = false;
    call_monitors_.notify([&](dectmaster_call_monitor& monitor) {
        claimed = claimed || monitor.claims(endpoint, status, a, b);
    });
    return claimed;
}

// ---- Calls

void master_services::start_radio_legs(dectmaster_call_if& call, dectmaster_ep* endpoint,
                                       const sig_event_setup& setup,
                                       const std::vector<event>& facilities) {
    master_.pages.start(call, endpoint, setup, facilities);
}

dectmaster_call_if* master_services::create_master_call(dectmaster_radio_call_if& leg,
                                                        dectmaster_ep& endpoint,
                                                        sig_event_setup& setup,
                                                        const std::vector<event>& facilities) {
    return master_.calls.add_for_leg(leg, endpoint, setup, facilities);
}

// ---- Handsets

dectmaster_ep* master_services::find_ep(const dectendpoint& handset) {
    return master_.endpoints.find(handset.ipei);
}

dectmaster_ep* master_services::find_ep_by_number(std::string_view number) {
    return master_.endpoints.find_number(number);
}

void master_services::set_handset_fc(const dectendpoint& handset, text state) {
    master_.users.handsets().store_handset_fc(handset.ipei, std::move(state));
}

void master_services::set_handset_text(const dectendpoint& handset, std::string_view pin) {
    master_.users.handsets().store_handset_ac(handset.ipei, pin);
}

bool master_services::unassign_endpoint_handset(dectmaster_ep& endpoint) {
    return !endpoint.ipei().empty() && master_.users.handsets().unassign_handset(endpoint.ipei());
}

void master_services::set_idle_display(dectmaster_ep& endpoint, uint8_t key, text shown) {
    master_.displays.set(endpoint, key, std::move(shown));
}

void master_services::clear_idle_display(dectmaster_ep& endpoint, uint8_t key) {
    master_.displays.clear(endpoint, key);
}

uint8_t master_services::language_of(const dectmaster_ep& endpoint) {
    return master_.locations.language_of(endpoint.ipei());
}

// ---- The master itself

bool master_services::trunk_not_skinny() {
    return master_.options.prot != pbx_protocol::skinny;
}

bool master_services::trunk_is_sip() {
    return master_.options.uses_sip();
}

const char* master_services::trunk_protocol() {
    return master_.options.prot.chosen();
}

trunk_use master_services::trunk_state() {
    return master_.trunks.in_use();
}

pbx_type master_services::pbx() {
    return master_.options.pbx_kind();
}

const char* master_services::system_id() {
    return master_.options.id.c_str();
}

bool master_services::messaging() {
    return master_.options.messaging;
}

bool master_services::resiliency_enabled() {
    return master_.options.resiliency_enabled;
}

bool master_services::ccm_available() {
    return true;
}

void master_services::set_dev_mm_support(uint32_t support) {
    if (std::exchange(master_.dev_mm_support, support) != support)
        master_.radios.send_info();
}

} // namespace tarv_os
