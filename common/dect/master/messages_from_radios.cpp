// Passes messages from radios and standby masters to the parts that handle them.
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/handsets/handset_requests.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/peers/standby_masters.h"
#include "common/dect/master/radios/radio_gatekeeper.h"
#include "common/dect/master/radios/radio_table.h"

namespace tarv_os {

void radio_gatekeeper::message(ras_event_tarvelonics_data& data) {
    std::optional<dect_message> received = data.cmd ? std::nullopt : read_dect_message(data.data);
    if (!received)
        return;
    if (dectmaster_reg* radio = master_.radios.find_handle(data.reference))
        radio_message(*radio, *received);
    else if (dectmaster_reg* standby = master_.standbys.find_handle(data.reference))
        standby_message(*standby, *received);
}

void radio_gatekeeper::standby_message(dectmaster_reg& standby, const dect_message& message) {
    if (const auto* users = std::get_if<users_message>(&message)) {
        master_.users.radio_message(*users, standby.handle());
    } else if (const auto* status = std::get_if<radio_status>(&message)) {
        standby.update_status(*status);
    }
}

void radio_gatekeeper::radio_message(dectmaster_reg& radio, dect_message& message) {
    if (const auto* users = std::get_if<users_message>(&message)) {
        master_.users.radio_message(*users, radio.handle());
    } else if (const auto* wanted = std::get_if<radio_request>(&message)) {
        master_.requests.request(radio, *wanted);
    } else if (const auto* status = std::get_if<radio_status>(&message)) {
        if (radio.update_status(*status))
            master_.radios.notify_airsync(
                radio, {.info = status->info, .block = octets(byte_view(radio.product().view()))});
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
            endpoint->monitors().notify(&dectmaster_ep_monitor::mwi_acknowledge, shown->ack);
    } else if (auto* airsync = std::get_if<airsync_message>(&message)) {
        if (master_.options.pari_active)
            master_.radios.notify_airsync(radio, {.data = std::move(airsync->whole)});
    } else if (const auto* key = std::get_if<cki_request>(&message)) {
        master_.requests.cipher_index(radio, *key);
    } else if (const auto* promised = std::get_if<cki_cancel>(&message)) {
        master_.requests.cancel_cipher_index(*promised);
    }
}

} // namespace tarv_os
