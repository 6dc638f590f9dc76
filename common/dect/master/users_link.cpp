#include "common/dect/master/users_link.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/context/role_change.h"
#include "common/dect/master/handsets/endpoint_xml.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/peers/mirror_link.h"
#include "common/dect/master/peers/mobility_link.h"
#include "common/dect/master/peers/standby_link.h"
#include "common/dect/master/radios/broadcast_gatekeeper.h"
#include "common/dect/master/radios/radio_gatekeeper.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/dect/master/trunks/trunk_table.h"

namespace tarv_os {

void users_link::admin_password_changed() {
    if (master_.options.reg_system_password) {
        master_.endpoints.update_keys();
        master_.trunks.update_keys();
    }
    master_.mirror.renew_access();
}

// Called for the first time when the system has got its name. Only then can radios and other
// masters register.
void users_link::system_arguments_changed() {
    if (master_.gatekeeper.update_name()) {
        master_.primary.start();
        master_.trunks.apply_configuration();
        master_.change.monitors().notify(&master_state_monitor::trunks_changed,
                                         master_.trunks.in_use());
    } else {
        master_.mobility.send_identity();
    }
    master_.mobility.send_options();
    if (master_.role.mode() == master_mode::mirror)
        master_.mirror.update();
    if (master_.users.roles().pari_active || !master_.role.mobility_member())
        master_.broadcast.update();
}

void users_link::users_loaded() {
    master_.primary.start();
    master_.mobility.users_complete();
}

void users_link::handset_added(const dectendpoint& handset) {
    master_.endpoints.handset_added(handset);
}

void users_link::handset_changed(const dectendpoint& handset, uint16_t mask) {
    master_.endpoints.handset_changed(handset, mask);
}

void users_link::handset_removed(const dectendpoint& handset) {
    master_.endpoints.handset_removed(handset);
}

void users_link::subscription_progress(std::string_view ipei, bool complete) {
    master_.mobility.send(mobility_subscriptions{{{std::string(ipei), complete}}});
}

void users_link::write_handset_extras(const dectendpoint& handset, xml_io& xml, xml_io::index gw) {
    const dectmaster_ep* endpoint = master_.endpoints.find(handset.ipei);
    if (!endpoint)
        return;
    write_status_xml(master_, *endpoint, xml, gw);
    endpoint->monitors().notify(&dectmaster_ep_monitor::write_xml, xml, gw);
}

packet users_link::check_handset_edit(const dectendpoint& handset, arguments form) {
    packet answer;
    if (const dectmaster_ep* endpoint = master_.endpoints.find(handset.ipei))
        endpoint->monitors().notify([&](dectmaster_ep_monitor& monitor) {
            if (!answer)
                answer = monitor.form_command(form);
        });
    return answer;
}

void users_link::send_to_radio(context_t radio, const packet& message) {
    master_.radios.send(radio, message);
}

std::vector<context_t> users_link::radios_of(std::string_view ipei) {
    return master_.locations.radios_of(ipei);
}

ip_addr users_link::pbx_of(std::string_view ipei) {
    const dectmaster_ep* endpoint = master_.endpoints.find(ipei);
    return endpoint ? endpoint->registered_at() : ip_addr();
}

pbx_type users_link::pbx() {
    return master_.options.pbx_kind();
}

} // namespace tarv_os
