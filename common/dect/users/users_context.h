// Everything that the parts of the database share, and the references by which they find each
// other.
#pragma once

#include "common/dect/dectusers_if.h"
#include "common/os/config.h"
#include "common/os/serial_ptr.h"

namespace tarv_os {

class credentials;
class directory_link;
class directory_status;
class handset_subscriptions;
class handset_table;
class dectuser_table;
class ldapapi;
class radio_distribution;
class system_object;
class user_writer;

// The module's start arguments after the kind, the name and a number. Each may be missing.
struct users_start_line {
    explicit users_start_line(arguments words);

    text directory; // module that offers the directory
    text pbx;       // "PBX0": the PBX whose part of the directory is used
    text log;       // module that receives alarms
    uint32_t operating_mode = 0;
    text login_page; // for the administration pages

    // In modes 1 and 2 handsets roam between masters, and a radio knows only those located at it.
    bool radios_know_all_handsets() const { return operating_mode == 0; }
    // In mode 1 SRTP is off by default, and the pages name the ways to subscribe differently.
    bool is_simple() const { return operating_mode == 1; }
};

// Contexts of the notifications about changed variables.
enum class users_variable : context_t { key = 1, password, directory_status, local_attributes };

// State reported by the master and the radio of this device.
struct device_state {
    location_provider* master = nullptr; // null: there is none
    // Roles, protocol towards the PBX, and id of the master.
    dect_roles roles;
    text protocol;
    text master_id;
    bool radio = false;
};

struct users_context {
    serial& self; // owns connections and timers
    const char* instance_name;
    const users_start_line& start;
    const config_text& system_name;
    const serial_ptr<serial>& log; // receives alarms; may be null
    const device_state& device;
    observer_list<dectusers_monitor>& monitors;

    credentials& secrets;
    directory_status& replication;
    directory_link& directory;
    system_object& system;
    dectuser_table& users;
    user_writer& writer;
    handset_table& handsets;
    handset_subscriptions& subscriptions;
    radio_distribution& radios;
};

} // namespace tarv_os
