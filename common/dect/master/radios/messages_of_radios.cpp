// What radios and standby masters tell the master: each message goes to the part that it concerns.
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/handsets/handset_requests.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/master_context.h"
#include "common/dect/master/peers/standby_masters.h"
#include "common/dect/master/radios/radio_gatekeeper.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/lib/str.h"

namespace tarv_os {

void radio_gatekeeper::message(ras_event_tarvelonics_data& data) {
    std::optional<dect_message> told = data.cmd ? std::nullopt : read_dect_message(data.data);
    if (!told)
        return;
    if (dectmaster_reg* radio = master_.radios.find_handle(data.reference))
        radio_message(*radio, *told);
    else if (dectmaster_reg* standby = master_.standbys.find_handle(data.reference))
        standby_message(*standby, *told);
}

void radio_gatekeeper::standby_message(dectmaster_reg& standby, const dect_message& message) {
    if (const auto* users = std::get_if<users_message>(&message)) {
        master_.users.radio_message(*users, standby.handle());
    } else if (const auto* status = std::get_if<radio_status>(&message)) {
        standby.status.ldap = status->ldap;
        if (status->standby_region_code)
            standby.region_code = status->standby_region_code;
    }
}

void radio_gatekeeper::radio_message(dectmaster_reg& radio, dect_message& message) {
    if (const auto* users = std::get_if<users_message>(&message)) {
        master_.users.radio_message(*users, radio.handle());
    } else if (const auto* wanted = std::get_if<radio_request>(&message)) {
        master_.requests.request(radio, *wanted);
    } else if (const auto* status = std::get_if<radio_status>(&message)) {
        take_status(radio, *status);
    } else if (const auto* where = std::get_if<handset_location>(&message)) {
        master_.locations.reported(radio, *where);
    } else if (const auto* given_up = std::get_if<location_cancel>(&message)) {
        master_.locations.given_up(radio, given_up->ipei);
    } else if (const auto* confirmed = std::get_if<location_cancel_confirm>(&message)) {
        master_.locations.cancel_confirmed(radio, confirmed->ipei);
    } else if (std::holds_alternative<handset_added_ack>(message)) {
        master_.radios.send_to_all(message, &radio);
    } else if (const auto* shown = std::get_if<mwi_shown>(&message)) {
        const dectmaster_ep* endpoint = master_.endpoints.find(shown->ipei);
        if (endpoint && shown->ack)
            endpoint->monitors.tell(&dectmaster_ep_monitor::mwi_acknowledge, shown->ack);
    } else if (auto* airsync = std::get_if<airsync_message>(&message)) {
        if (master_.options.pari_active)
            master_.radios.tell_airsync(radio, {.data = std::move(airsync->whole)});
    } else if (const auto* key = std::get_if<cki_request>(&message)) {
        master_.requests.cipher_index(radio, *key);
    } else if (const auto* promised = std::get_if<cki_cancel>(&message)) {
        master_.requests.cancel_cipher_index(*promised);
    }
}

// ---- The state of a radio, of which it tells what has changed

static void take(text& known, const text& told) {
    if (told)
        known = told;
}

static text sync_source(const text& told) {
    constexpr size_t longest = 15;
    return told ? text(str::copy_utf8(told, longest)) : text();
}

static void take_sync(dectmaster_reg& radio, const radio_sync& told) {
    if (!radio.status.sync)
        radio.status.sync.emplace();
    radio_sync& known = *radio.status.sync;
    known.master = told.master;
    if (told.state && told.state != known.state) {
        radio.sync_lost_count += *told.state == 0;
        radio.sync_alternate_count += *told.state == 2;
        known.state = told.state;
    }
    take(known.primary, sync_source(told.primary));
    take(known.alternate, sync_source(told.alternate));
}

void radio_gatekeeper::take_status(dectmaster_reg& radio, const radio_status& told) {
    radio_status& known = radio.status;
    take(known.dect_version, told.dect_version);
    take(known.ldap, told.ldap);
    radio.busy_count += told.busy && !known.busy;
    known.busy = told.busy;
    if (told.info && told.info != known.info) {
        known.info = told.info;
        master_.radios.tell_airsync(
            radio, {.info = told.info, .block = octets(byte_view(radio.product.view()))});
    }
    take(radio.region_code, told.region_code);
    if (told.sync)
        take_sync(radio, *told.sync);
    if (told.stats)
        known.stats = told.stats;
}

} // namespace tarv_os
