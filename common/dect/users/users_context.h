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

    text directory;         // module that offers the directory
    text pbx;               // "PBX0": the PBX whose part of the directory is used
    text log;               // module that receives alarms
    uint32_t operation = 0; // 0: each radio knows all handsets; 1 or 2: only its own
    text login_page;        // for the administration pages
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
