#include "common/dect/master/dectmaster.h"
#include "common/dect/master/handsets/endpoint_xml.h"

namespace tarv_os {

void dectmaster::admin_password_changed() {
    if (options_.reg_system_password)
        endpoints_.update_keys();
    mirror_.renew_access();
}

// The first time it is the sign that the system has a name, under which others can register.
void dectmaster::system_arguments_changed() {
    if (gatekeeper_.update_name()) {
        primary_.start();
        trunks_.apply_configuration();
        change_.monitors().tell(&master_state_monitor::trunks_changed, trunks_.in_use());
    } else {
        mobility_.announce();
    }
    mobility_.configure();
    if (role_.mode() == master_mode::mirror)
        mirror_.update();
    if (context_.users.roles.pari_active || !role_.member())
        broadcast_.update();
}

void dectmaster::users_loaded() {
    primary_.start();
    mobility_.users_complete();
}

void dectmaster::handset_added(const dectendpoint& handset) {
    endpoints_.handset_added(handset);
}

void dectmaster::handset_changed(const dectendpoint& handset, uint16_t mask) {
    endpoints_.handset_changed(handset, mask);
}

void dectmaster::handset_removed(const dectendpoint& handset) {
    endpoints_.handset_removed(handset);
}

void dectmaster::subscription_progress(std::string_view ipei, bool complete) {
    mobility_.send(mobility_subscriptions{{{std::string(ipei), complete}}});
}

void dectmaster::write_handset_extras(const dectendpoint& handset, xml_io& xml, xml_io::index gw) {
    const dectmaster_ep* endpoint = endpoints_.find(handset.ipei);
    if (!endpoint)
        return;
    write_endpoint_status(context_, *endpoint, xml, gw);
    endpoint->monitors().tell(&dectmaster_ep_monitor::write_xml, xml, gw);
}

packet dectmaster::check_handset_edit(const dectendpoint& handset, arguments form) {
    packet answer;
    if (const dectmaster_ep* endpoint = endpoints_.find(handset.ipei))
        endpoint->monitors().tell([&](dectmaster_ep_monitor& monitor) {
            if (!answer)
                answer = monitor.form_command(form);
        });
    return answer;
}

void dectmaster::send_to_radio(context_t radio, const packet& message) {
    radios_.send(radio, message);
}

std::vector<context_t> dectmaster::radios_of(std::string_view ipei) {
    return locations_.radios_of(ipei);
}

ip_addr dectmaster::pbx_of(std::string_view ipei) {
    const dectmaster_ep* endpoint = endpoints_.find(ipei);
    return endpoint ? endpoint->registered_at() : ip_addr();
}

} // namespace tarv_os
