// The control protocol between a DECT master, its radios, its standby masters, its mirror and its
// mobility master. Each message is one XML element in a RAS_TARVELONICS_DATA event:
//
//     const std::optional<dect_message> message = read_dect_message(e.data);
//     if (const auto* located = dect_message_as<handset_location>(message)) ...
//
//     send(signaling, ras_event_tarvelonics_data{
//                         .reference = radio, .data = write_dect_message(location_cancel{ipei})});
#pragma once

#include "common/dect/protocol/mirror_message.h"
#include "common/dect/protocol/mobility_messages.h"
#include "common/dect/protocol/users_message.h"

namespace tarv_os {

// An element that could be several of these is the first of them.
using dect_message =
    std::variant<users_message, radio_request, radio_status, handset_location, location_cancel,
                 location_cancel_confirm, handset_added_ack, mwi_shown, airsync_message,
                 cki_request, cki_cancel, broadcast_count, cki_answer, handset_reject,
                 mobility_info, radio_info, location_answer, referral_message, idle_display_message,
                 radio_setup, standby_radio, mobility_options, mobility_complete, mobility_handsets,
                 mobility_subscriptions, mobility_identity, mobility_handset_request,
                 mobility_master_request, mobility_cki_request, mobility_cki_cancel,
                 mobmaster_response, mobmaster_registration, mobmaster_delete,
                 mobmaster_subscriptions, mobmaster_delete_standby, mirror_message>;

constexpr int max_dect_message = 2047; // so many bytes of a message are read

// None for a text that is broken or longer, for an unknown message, and for one that lacks what its
// receiver needs.
std::optional<dect_message> read_dect_message(const packet& message);
packet write_dect_message(dect_message message);

template <class Message>
const Message* dect_message_as(const std::optional<dect_message>& message) {
    return message ? std::get_if<Message>(&*message) : nullptr;
}

} // namespace tarv_os
