// The master of a DECT system: it admits the radios, locates the handsets, registers each handset
// at the PBX, and connects the PBX's calls with those of the radios.
//
//     USERS-MODULE dectmaster MASTER RADIO-PROVIDER MEMBER TEST-CALLS IP AIRSYNC DIRECTORY-SERVER
//         DIRECTORY [/OPTION ...]
//
// It is a sub-object of the module `dectusers`, and follows its database. The folders, from the
// lowest layer up:
//     context/        the options, the role, alarms, statistics; how the parts find each other
//     interface/      the interfaces of the master, its calls and their legs for the feature codes
//     radios/         the radios, their gatekeepers, admission and messages; broadcast
//                     registrations
//     peers/          standby masters, the mirror, and the mobility master above several systems
//     handsets/       the handsets' endpoints at the PBX, locations, cipher keys and idle displays
//     trunks/         trunk mode: a few supervised registrations serve all handsets
//     handover/       calls that move to another radio
//     system_call/    codes, emergency and test calls, which the master serves itself
//     call/           calls between the PBX and the radios
//     feature_codes/  the sub-object `dectfty`, between handset and PBX
//     form/           the configuration page
//     admin/          the commands of the administration
//     .               the master itself, the change of its role, and the distribution of
//                     notifications and requests to the parts
#pragma once

#include "common/dect/master/admin/master_commands.h"
#include "common/dect/master/call/incoming_calls.h"
#include "common/dect/master/call/master_call_table.h"
#include "common/dect/master/call/offered_calls.h"
#include "common/dect/master/call/paging.h"
#include "common/dect/master/context/directory_state.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/context/master_statistics.h"
#include "common/dect/master/context/role_change.h"
#include "common/dect/master/form/master_form.h"
#include "common/dect/master/handover/handover_table.h"
#include "common/dect/master/handsets/cki_reservations.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/handsets/handset_requests.h"
#include "common/dect/master/handsets/idle_displays.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/handsets/registration_supervision.h"
#include "common/dect/master/master_services.h"
#include "common/dect/master/peers/mirror_link.h"
#include "common/dect/master/peers/mobility_link.h"
#include "common/dect/master/peers/standby_link.h"
#include "common/dect/master/peers/standby_masters.h"
#include "common/dect/master/radios/broadcast_gatekeeper.h"
#include "common/dect/master/radios/radio_gatekeeper.h"
#include "common/dect/master/radios/radio_supervision.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/dect/master/system_call/system_calls.h"
#include "common/dect/master/trunks/registration_pace.h"
#include "common/dect/master/trunks/trunk_table.h"
#include "common/dect/master/users_link.h"
#include "common/os/kernel.h"
#include "common/os/modular.h"

namespace tarv_os {

// Owns the parts, and passes each event, command and notification to the part that handles it.
class dectmaster final : public modular_entity, public serial, config_context {
public:
    MEM_CLASS(dectmaster, "dectmaster")

    dectmaster(modular& module, dectusers_if& users, arguments args);
    ~dectmaster() override;

    dectmaster_if& services() { return services_; }

private:
    // ---- dectmaster.cpp
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }
    void serial_timeoutx(p_timer&, context_t timer) override { callback_timer::expire(timer); }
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
    void apply_call_options();
    bool restart_is_needed() const;
    void update_database();
    bool update_pari();
    void update_monitors(bool is_new);
    void update_gatekeeper(bool pari_changed);
    void update_mobility();
    void update_radios();
    void update_mirror(bool is_new);
    void update_endpoints(bool is_new);

    const uint32_t started_ = kernel::get_uptime();
    master_options options_{this};
    master_role role_{options_};
    master_log log_{*this};
    directory_state directory_;
    master_context context_;
    master_services services_{context_};
    users_link database_{context_};

    // Keep this order: scripts see in which order these start their timers.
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

    master_form form_{context_};
    master_commands commands_{context_};
};

} // namespace tarv_os
