// Implements the master's interface for the other objects of its system.
#pragma once

#include "common/dect/master/interface/dectmaster_if.h"

namespace tarv_os {

struct master_context;

class master_services final : public dectmaster_if {
public:
    explicit master_services(master_context& master) : master_(master) {}

    void add_state_monitor(master_state_monitor& monitor) override;
    void add_radios_monitor(dectmaster_radios_monitor& monitor) override;
    void add_eps_monitor(dectmaster_eps_monitor& monitor) override;
    void add_call_monitor(dectmaster_call_monitor& monitor) override;
    bool call_monitor_claims(dectmaster_ep& endpoint, const text& status, uint32_t a,
                             uint32_t b) override;
    void start_radio_legs(dectmaster_call_if& call, dectmaster_ep* endpoint,
                          const sig_event_setup& setup,
                          const std::vector<event>& facilities) override;
    dectmaster_call_if* create_master_call(dectmaster_radio_call_if& leg, dectmaster_ep& endpoint,
                                           sig_event_setup& setup,
                                           const std::vector<event>& facilities) override;
    dectmaster_ep* find_ep(const dectendpoint& handset) override;
    dectmaster_ep* find_ep_by_number(std::string_view number) override;
    void set_handset_fc(const dectendpoint& handset, text state) override;
    void set_handset_text(const dectendpoint& handset, std::string_view pin) override;
    bool unassign_endpoint_handset(dectmaster_ep& endpoint) override;
    void set_idle_display(dectmaster_ep& endpoint, uint8_t key, text shown) override;
    void clear_idle_display(dectmaster_ep& endpoint, uint8_t key) override;
    uint8_t language_of(const dectmaster_ep& endpoint) override;
    bool trunk_not_skinny() override;
    bool trunk_is_sip() override;
    const char* trunk_protocol() override;
    trunk_use trunk_state() override;
    pbx_type pbx() override;
    const char* system_id() override;
    bool messaging() override;
    bool resiliency_enabled() override;
    bool ccm_available() override;
    void set_dev_mm_support(uint32_t support) override;

private:
    master_context& master_;
    observer_list<dectmaster_call_monitor> call_monitors_;
};

} // namespace tarv_os
