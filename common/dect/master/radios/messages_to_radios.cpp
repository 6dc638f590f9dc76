// Messages from the master to its radios.
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/peers/standby_link.h"
#include "common/dect/master/peers/standby_masters.h"
#include "common/dect/master/radios/radio_gatekeeper.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

void radio_table::deliver(const dectmaster_reg& to, packet message) {
    if (signaling* stack = to.stack())
        master_.self.send(*stack, ras_event_tarvelonics_data{.reference = to.handle(),
                                                             .data = std::move(message)});
}

void radio_table::send(const dectmaster_reg& to, dect_message message) {
    if (to.kind() != radio_kind::unconfigured)
        deliver(to, write_dect_message(std::move(message)));
}

void radio_table::send(context_t handle, const packet& message) {
    if (!handle)
        return master_.primary.send(message);
    const dectmaster_reg* to = find_handle(handle);
    if (!to)
        to = master_.standbys.find_handle(handle);
    if (to)
        deliver(*to, message);
}

void radio_table::send_to_all(const dect_message& message, const dectmaster_reg* but) {
    const packet written = write_dect_message(message);
    for (const dectmaster_reg* radio : registered_)
        if (radio != but)
            deliver(*radio, written);
}

// ---- Settings for radios

static dect_directory_search directory_search(const master_options& o) {
    return {.server = o.search_server,
            .user = o.search_user,
            .password = o.search_pwd.value(),
            .base = o.search_base,
            .name_attributes = o.search_name_attrs,
            .number_attributes = o.search_num_attrs,
            .cc = o.dl_cc,
            .ac = o.dl_ac,
            .ntp = o.dl_ntp,
            .itp = o.dl_itp,
            .col = o.dl_col,
            .subscriber = o.dl_subscr};
}

static text text_if_any(const text& value) {
    return value.empty() ? text() : value;
}

// The more radios there are, the longer each one waits before it registers after its next start.
static uint32_t registration_delay(size_t radios) {
    return radios / 400 * 5;
}

void radio_table::send_info(const dectmaster_reg& to) {
    const master_options& o = master_.options;
    radio_info info{.id = o.id,
                    .region_code = o.region_code,
                    .mirror = master_.role.mode() == master_mode::mirror,
                    .dev_mm_support = master_.dev_mm_support,
                    .conference_unit = text_if_any(o.conf_unit_number),
                    .recording = text_if_any(o.record)};
    if (master_.trunk_mode())
        info.pbx_type = o.pbx_kind() == pbx_type::wex ? "WEX" : "ZUK";
    if (o.search_enable)
        info.search = directory_search(o);
    if (to.kind() == radio_kind::fixed)
        info.registration_delay = registration_delay(registered_fixed_count_);
    send(to, std::move(info));
}

void radio_table::send_info() {
    for (const dectmaster_reg* radio : registered_)
        send_info(*radio);
}

void radio_table::configure(dectmaster_reg& radio, radio_setup setup) {
    const std::string system = master_.users.system_name();
    if (!radio.registered() || system.empty())
        return;
    setup.master = master_.own_address_towards(radio.last_registration().addr);
    setup.name = system;
    setup.password = master_.users.admin_password().view();
    if (!master_.role.mobility_member() && !radio.id().empty())
        setup.radio_id = radio.id();
    master_.gatekeeper.send_unconfigured(ras_event_tarvelonics_data{
        .reference = radio.handle(), .data = write_dect_message(std::move(setup))});
    radio.configuration_sent();
}

void radio_table::notify_airsync(const dectmaster_reg& radio, sig_event_airsync_data what) {
    serial* const airsync = master_.neighbours.airsync;
    if (!airsync || radio.kind() == radio_kind::dynamic)
        return;
    what.name = radio.name();
    what.addr = radio.last_registration().addr;
    master_.self.send(*airsync, std::move(what));
}

} // namespace tarv_os
