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
#include "common/lib/document/xml.h"

namespace tarv_os {

// The order matters: an element that matches several types is read as the first of them.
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

constexpr size_t max_dect_message = 2047; // in bytes; longer messages aren't read

// None if the text is malformed or too long, or if the message is unknown or incomplete.
std::optional<dect_message> read_dect_message(const packet& message);
packet write_dect_message(dect_message message);

// The element "ep", on its own or inside another one.
xml_io::index write_handset_entry(xml_io& into, xml_io::index parent, handset_entry handset);

template <class Message>
const Message* dect_message_as(const std::optional<dect_message>& message) {
    return message ? std::get_if<Message>(&*message) : nullptr;
}

// Collects handsets for one message, up to max_dect_message.
template <class Message>
class handset_batch {
public:
    using handset = typename decltype(Message::handsets)::value_type;

    handset_batch(decltype(Message::command) command, size_t most) : most_(most) {
        message_.command = command;
    }

    // False if the message is full: the handset is left out. The first one always fits.
    bool add(handset next) {
        constexpr size_t flags = std::string_view(" first=\"true\" last=\"true\"").size();
        if (full())
            return false;
        std::vector<handset>& all = message_.handsets;
        all.push_back(std::move(next));
        if (all.size() == 1 || write_dect_message(message_).length() + flags <= max_dect_message)
            return true;
        all.pop_back();
        return false;
    }

    bool full() const { return message_.handsets.size() == most_; }
    const std::vector<handset>& handsets() const { return message_.handsets; }
    Message take() { return std::move(message_); }

private:
    size_t most_;
    Message message_;
};

using users_batch = handset_batch<users_handsets>;
using mobility_batch = handset_batch<mobility_handsets>;

} // namespace tarv_os
