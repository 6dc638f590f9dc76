// The master of a DECT system: it admits the radios, knows the handsets and where they are,
// registers each at the PBX, and joins the PBX's calls with those of the radios.
//
//     USERS-MODULE dectmaster MASTER RADIO-PROVIDER MEMBER TEST-CALLS IP AIRSYNC DIRECTORY-SERVER
//         DIRECTORY [/OPTION ...]
//
// It is a sub-object of the module `dectusers`, whose database it follows. The map of this room:
//     .               the options, the role and its changes, alarms, statistics; what the parts see
//                     of each other (master_context.h), and others of the master (dectmaster_if.h)
//     admin/          the commands of the administration
//     form/           the configuration page
//     radios/         the radios, their gatekeepers, admission and messages; broadcast
//                     registrations
//     handsets/       the handsets' endpoints at the PBX, locations, cipher keys and idle displays
//     call/           calls between the PBX and the radios
//     handover/       calls that move to another radio
//     system_call/    codes, emergency and test calls, which the master serves itself
//     feature_codes/  the sub-object `dectfty`, which stands between handset and PBX
//     trunks/         trunk mode: all handsets behind a few registrations, and their supervision
//     peers/          standby masters, the mirror, and the mobility master above several systems
#pragma once

#include "common/dect/dectusers_if.h"
#include "common/dect/location_provider.h"
#include "common/dect/master/admin/master_commands.h"
#include "common/dect/master/call/incoming_calls.h"
#include "common/dect/master/call/master_call_table.h"
#include "common/dect/master/call/offered_calls.h"
#include "common/dect/master/call/paging.h"
#include "common/dect/master/directory_state.h"
#include "common/dect/master/form/master_form.h"
#include "common/dect/master/handover/handover_table.h"
#include "common/dect/master/handsets/cki_reservations.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/handsets/handset_requests.h"
#include "common/dect/master/handsets/idle_displays.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/master_context.h"
#include "common/dect/master/master_statistics.h"
#include "common/dect/master/peers/mirror_link.h"
#include "common/dect/master/peers/mobility_link.h"
#include "common/dect/master/peers/standby_link.h"
#include "common/dect/master/peers/standby_masters.h"
#include "common/dect/master/radios/broadcast_gatekeeper.h"
#include "common/dect/master/radios/radio_gatekeeper.h"
#include "common/dect/master/radios/radio_supervision.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/dect/master/registration_supervision.h"
#include "common/dect/master/role_change.h"
#include "common/dect/master/system_call/system_calls.h"
#include "common/dect/master/trunks/registration_pace.h"
#include "common/dect/master/trunks/trunk_table.h"
#include "common/os/kernel.h"
#include "common/os/modular.h"

namespace tarv_os {

// Owns the parts, and hands each event, command and notice to the one that it concerns.
class dectmaster final : public modular_entity,
                         public serial,
                         public dectmaster_if,
                         dectusers_monitor,
                         location_provider,
                         config_context {
public:
    MEM_CLASS(dectmaster, "dectmaster")

    dectmaster(modular& module, dectusers_if& users, arguments args);
    ~dectmaster() override;

private:
    // ---- dectmaster.cpp
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override { part_timer::expire(timer); }
    void serial_timeoutx(p_timer&, context_t timer) override { part_timer::expire(timer); }
    void on_closed(serial_event_close& e);
    void on_config_result(module_event_config_result& e);
    void on_directory_state(vars_notify& e);
    void on_cei_disconnect(sig_event_cei_disconnect& e);
    packet path_cmd(serial& requester, arguments words, const char* path) override;
    modular_account lookup(const char* user, bool create_session, uint8_t level) override {
        return modular_entity::owner().lookup(user, create_session, level);
    }
    modular_session* login(modular_login& login) override;
    packet xml_info(arguments words) override;
    void form_option_unknown(arguments group, config_lines& lines) override;

    // ---- dectmaster_update.cpp
    bool cmd(bool is_new, arguments args) override;
    void parse_option_unknown(arguments group) override;
    void keep_trunk_settings();
    void start(arguments args);
    void find_neighbours(arguments args);
    void take_call_options();
    bool restart_is_needed() const;
    void tell_database();
    void update_pari(bool is_new);
    void update_mobility();
    void tell_radios();

    // ---- dectmaster_users.cpp: what the database tells, and asks
    void admin_password_changed() override;
    void system_arguments_changed() override;
    void users_loaded() override;
    void handset_added(const dectendpoint& handset) override;
    void handset_changed(const dectendpoint& handset, uint16_t mask) override;
    void handset_removed(const dectendpoint& handset) override;
    void subscription_progress(std::string_view ipei, bool complete) override;
    void write_handset_extras(const dectendpoint& handset, xml_io& xml, xml_io::index gw) override;
    packet check_handset_edit(const dectendpoint& handset, arguments form) override;
    void send_to_radio(context_t radio, const packet& message) override;
    std::vector<context_t> radios_of(std::string_view ipei) override;
    ip_addr pbx_of(std::string_view ipei) override;

    // ---- dectmaster_if.cpp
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

    const uint32_t started_ = kernel::get_uptime();
    master_options options_{this};
    master_role role_{options_};
    master_log log_{*this};
    directory_state directory_;
    master_context context_;

    // Scripts see in which order these start their timers.
    radio_supervision missing_radios_{context_};
    registration_supervision registrations_{context_};
    trunk_table trunks_{context_};
    master_statistics statistics_{*this, started_};
    paging pages_{context_};
    registration_pace pace_{context_};

    role_change change_{context_, role_};
    standby_masters standbys_{context_};
    standby_link primary_{context_};
    mirror_link mirror_{context_};
    mobility_link mobility_{context_};

    radio_table radios_{context_};
    radio_gatekeeper gatekeeper_{context_};
    broadcast_gatekeeper broadcast_{context_};

    master_endpoints endpoints_{context_};
    handset_locations locations_{context_};
    handset_requests requests_{context_};
    cki_reservations reservations_{context_};
    idle_displays displays_{context_};

    master_call_table calls_{context_};
    incoming_calls incoming_{context_};
    offered_calls offered_{context_};
    handover_table handovers_{context_};
    system_calls system_{context_};
    observer_list<dectmaster_call_monitor> call_monitors_;

    master_form form_{context_};
    master_commands commands_{context_};
};

} // namespace tarv_os
