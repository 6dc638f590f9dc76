#include "common/dect/master/peers/standby_link.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/context/role_change.h"
#include "common/dect/master/peers/standby_masters.h"
#include "common/lib/str.h"

namespace tarv_os {

standby_link::standby_link(master_context& master)
    : master_(master), registration_(master, master.self, standby_registration) {}

void standby_link::start() {
    if (master_.role.mode() != master_mode::standby || exists() || !master_.users.loaded())
        return;
    registration_.start("DECTMASTER-STANDBY", dect_role::standby,
                        {.addr = master_.options.pri_ip,
                         .gk_id = master_.gatekeeper_name(),
                         .key = master_.registration_key()});
}

void standby_link::send_radio_info() {
    const text& directory = master_.directory.status();
    if (master_.role.mode() != master_mode::standby || !directory)
        return;
    radio_status status;
    status.ldap = str::equal_nocase(directory, "disabled") ? "Server" : directory;
    status.standby_region_code = master_.options.region_code;
    registration_.send(std::move(status));
}

void standby_link::registration_event(event& e) {
    using l = standby_link;
    if (e.is<ras_event_unregister_confirm>())
        registration_.close();
    else
        dispatch<&l::on_up, &l::on_down, &l::on_message>(*this, e);
}

void standby_link::on_up(ras_event_registration_up&) {
    send_radio_info();
    if (master_.role.taken_over())
        master_.change.become_inactive();
}

void standby_link::on_down(ras_event_registration_down& e) {
    registration_.update_key(master_.registration_key());
    if (!other_still_serves(e.reason))
        master_.change.become_active();
}

void standby_link::on_message(ras_event_tarvelonics_data& data) {
    if (master_.role.acting())
        return; // an acting master keeps its own data
    const std::optional<dect_message> received =
        data.cmd ? std::nullopt : read_dect_message(data.data);
    if (const auto* radio = dect_message_as<standby_radio>(received))
        master_.standbys.on_listed_radio(*radio);
    else if (const auto* users = dect_message_as<users_message>(received))
        master_.users.radio_message(*users, 0);
}

} // namespace tarv_os
