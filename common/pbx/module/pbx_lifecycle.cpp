#include "common/pbx/module/pbx_lifecycle.h"

#include "common/lib/format.h"
#include "common/os/modular.h"
#include "common/os/vars.h"
#include "common/pbx/directory/pbx_replication.h"
#include "common/pbx/directory/user_store.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/module/pbx_options.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/pbx_filter.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

static void publish_variable(const char* module, const char* name, std::string_view value) {
    if (the_vars)
        the_vars->create(module, name, -1, value, vars_type::plain);
}

static void withdraw_variable(const char* module, const char* name) {
    if (the_vars)
        the_vars->remove(module, name);
}

bool pbx_lifecycle::on_event(event& e) {
    return dispatch<&pbx_lifecycle::on_start, &pbx_lifecycle::on_user_kill>(*this, e);
}

// ---- The start

void pbx_lifecycle::start() {
    state_ = state::running;
    user_table& users = pbx_.users();
    pbx_.numbers().start(pbx_.settings().location);
    users.add(built_in::moh);
    users.add(built_in::http);
    if (signaling* conference = pbx_.links().conference)
        pbx_.registrations().add(registration_origin::outgoing, users.add(built_in::conf), nullptr,
                                 *conference, {});
    pbx_.interfaces().attach_interfaces();
    users.add(built_in::standby);
    pbx_.peers().start();
    unknown_filter_ = pbx_.filters().acquire(*users.add(built_in::unknown).settings().filter);
    if (pbx_.settings().is_dyn_instance)
        publish_variable(pbx_.module().instance_name(), "STATE", "running");
    else
        publish_login();
    pbx_.own_serial().send(pbx_.own_serial(), pbx_event_start{});
}

void pbx_lifecycle::on_start(pbx_event_start&) {
    if (!running())
        return;
    pbx_.store().open();
    pbx_.peers().replication().offer_directory();
}

void pbx_lifecycle::publish_login() const {
    const char* instance = pbx_.module().instance_name();
    publish_variable("LOGIN", instance, xml_text_of([&](xml_body_node top) {
                         top.add("login")
                             .attribute("mod", instance)
                             .add("if")
                             .attribute("if", "ADMIN")
                             .attribute("file", "pbx_config.xml%3fxsl=admin.xsl")
                             .attribute("text", "PBX Administration");
                     }));
}

void pbx_lifecycle::write_info() const {
    const char* instance = pbx_.module().instance_name();
    if (!running())
        return withdraw_variable(instance, "INFO");
    const pbx_location& local = pbx_.numbers().local();
    const pbx_user* master = pbx_.users().find(built_in::master);
    const pbx_registration* at_master = master ? master->registrations().first() : nullptr;
    publish_variable(
        instance, "INFO", xml_text_of([&](xml_body_node top) {
            top.add("info")
                .attribute("state", pbx_mode_text(pbx_.settings().mode))
                .attribute("pbx", local.name())
                .attribute(
                    "node",
                    std::string(local.object() ? local.object()->address().number.digits() : ""))
                .text_if_any("reg", at_master ? lib_string("%a", at_master->endpoint().addr) : "");
        }));
}

// ---- The stop

void pbx_lifecycle::stop() {
    state_ = state::leaving;
    pbx_.peers().replication().stop();
    pbx_.store().close();
    pbx_.peers().stop();
    proceed();
}

void pbx_lifecycle::proceed() {
    if (state_ == state::running) {
        write_info();
    } else if (state_ == state::leaving && pbx_.store().closed() && pbx_.peers().stopped()) {
        state_ = state::deleting;
        delete_built_in_objects();
        pbx_.own_serial().send(pbx_.own_serial(), pbx_event_user_kill{});
    } else if (state_ == state::detaching && pbx_.interfaces().detached()) {
        state_ = state::stopped;
        pbx_.numbers().stop();
        withdraw_variable(pbx_.module().instance_name(), "STATE");
        pbx_.own_serial().trace("PBX Stopped");
    }
}

void pbx_lifecycle::delete_built_in_objects() {
    for (const built_in which :
         {built_in::moh, built_in::http, built_in::conf, built_in::standby, built_in::unknown})
        if (pbx_user* object = pbx_.users().find(which))
            pbx_.users().remove(*object);
    unknown_filter_.reset();
}

void pbx_lifecycle::on_user_kill(pbx_event_user_kill&) {
    if (state_ != state::deleting)
        return;
    pbx_.legs().release_all();
    pbx_.peers().stop_standby();
    pbx_.users().remove_all();
    state_ = state::detaching;
    pbx_.interfaces().detach([this] { proceed(); });
}

} // namespace tarv_os
