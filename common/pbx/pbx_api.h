// The interface of the PBX to its parts, its special objects and its user interfaces, and the map
// of this folder. The PBX only owns its parts and gives access to them: include the header of the
// part you use.
//
// The folders, the lowest layer first. Each includes only those before it, with a few exceptions
// that the test "subsystems" lists; users/ and directory/ know each other.
//
//   record/     what the directory stores of a user, as plain values, and the number filters
//   settings/   this PBX's options, modules and secrets (in admin/pbx_secrets.h)
//   phone/      the settings of a user's phone, as a plain value
//   forms/      what applications show on a phone's display
//   appshare/   meetings for application sharing, at outside services
//
//   users/      the users in memory, their indexes, the number plan, locations and groups
//   directory/  where their records are stored, and its copies at other PBXs
//   registrar/  the VoIP interfaces, the registrations on them, and the other PBXs
//   legs/       call legs (pbx_connector_api.h) and their intercepts
//   routing/    where a call goes: diversions, forks, transfer, park, pickup, wake-up calls
//   watch/      monitors of presence and calls, call completion, and instant messages
//
//   trunk/      the object for a line to another network
//   objects/    booleans, group indications, and the binding of further protocol stacks
//   conference/ rooms that callers dial into, and their calls to the MCUs
//   mobility/   mobile phones that ring along with a user's phones, and control calls by keys
//
//   admin/      the administrators' commands and pages, listings, import and export
//   soap/, client/, websocket/   for applications, clients and browsers
//   module/     the module "pbx", which owns all others: its options, its start and its stop
//
// The directory owns the users' records, and the PBX has copies. An administrator's change is
// written to the directory (user_store), and applied when the directory reports it
// (pbx_user::update). What users change themselves takes effect at once, and is then written
// (pbx_user::rewrite).
//
// During a notification, an observer may end any leg, user or observer. An object that ends leaves
// all lists at once, and is deleted when the running handler has returned (os/retire.h).
#pragma once

#include "common/lib/command_line.h"

namespace tarv_os {

class call_router;
class dyn_instances;
class filter_table;
class leg_table;
class modular;
class number_plan;
class packet;
class pbx_bool;
class pbx_config_template;
class pbx_mobility;
class pbx_receivers;
class pbx_secrets;
class peer_systems;
class registrar;
class serial;
class soap_appl;
class user_store;
class user_table;
class voip_interfaces;
class wakeup_clock;
enum class admin_level : uint8_t;
struct pbx_links;
struct pbx_settings;
template <class T>
class named_table;

// Exists as long as the module instance, even while the PBX is stopped.
class pbx_api {
public:
    virtual modular& module() = 0;
    virtual serial& own_serial() = 0;
    virtual pbx_receivers& receivers() = 0;
    virtual soap_appl& soap() = 0;

    virtual const pbx_settings& settings() const = 0;
    virtual pbx_links& links() = 0; // the modules that it works with
    virtual pbx_secrets& secrets() = 0;
    virtual bool is_started() const = 0; // the PBX runs and has read its users
    virtual dyn_instances& instances() = 0;
    // Runs a command of the module, such as "xml-info", for an administrator. If the result is
    // empty, the requester gets the answer later.
    virtual packet admin_cmd(serial& requester, arguments words, admin_level level) = 0;

    virtual user_table& users() = 0;
    virtual number_plan& numbers() = 0;
    virtual filter_table& filters() = 0;
    virtual named_table<pbx_config_template>& templates() = 0;
    virtual named_table<pbx_bool>& booleans() = 0;
    virtual named_table<pbx_mobility>& mobilities() = 0;
    virtual user_store& store() = 0;

    virtual voip_interfaces& interfaces() = 0;
    virtual registrar& registrations() = 0;
    virtual peer_systems& peers() = 0;

    virtual leg_table& legs() = 0;
    virtual call_router& router() = 0;
    virtual wakeup_clock& wakeups() = 0;

protected:
    ~pbx_api() = default;
};

pbx_api* modular_to_api(modular* module); // null if `module` is null or isn't a PBX
pbx_api* pbx_api_from_soap_appl(soap_appl* appl);

} // namespace tarv_os
