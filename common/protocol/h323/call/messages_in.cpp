#include "common/protocol/h323/call/messages_in.h"

#include "common/protocol/h323/call/call_elements.h"
#include "common/protocol/h323/call/qsig_tunnel.h"
#include "common/protocol/h323/h450/h450_entity.h"

namespace tarv_os {

constexpr uint8_t presentation_restricted = 1;

// ---- The user-user element

bool received_message::body_fits() const {
    using enum q931_type;
    static constexpr q931_type by_body[] = {
        setup,    call_proceeding,     connect,  alerting, user_information, release_complete,
        facility, q931_type::progress, facility, status,   status_enquiry,   setup_acknowledge,
        notify};
    if (type() == setup_acknowledge || type() == disconnect)
        return true;
    if (element_.body == h225_body::release_complete)
        return type() != setup;
    return element_.body != h225_body::unknown &&
           type() == by_body[static_cast<size_t>(element_.body)];
}

bool received_message::decode(call_data& call, generic_layout layout, bool trace) {
    const packet octets = message_.user_user();
    if (!octets)
        return type() == q931_type::setup_acknowledge;
    std::optional<user_user> element = user_user_decode(octets, layout, trace);
    element_ = element ? std::move(*element) : user_user{};
    decoded_ = element && body_fits();
    if (!decoded_) {
        element_ = {};
        return false;
    }

    if (element_.version)
        call.peer_version = element_.version;
    if (element_.conference_id && element_.conference_id != call.conference_id)
        new_conference_ = call.conference_id = *element_.conference_id;
    if (type() == q931_type::setup)
        call.call_id = element_.call_id.value_or(call.conference_id);
    qsig_ = qsig_unwrap(element_, call);

    using carrier = h323_media_message::carrier;
    element_.media.in = type() == q931_type::connect    ? carrier::connect
                        : type() == q931_type::facility ? carrier::facility
                                                        : carrier::other;
    return true;
}

// ---- Elements

// Returns the message that contains the element: the received one, or the QSIG message tunnelled in
// it.
const q931_message& received_message::carrier_of(q931_ie id) const {
    return qsig_ && !message_.has(id) ? *qsig_ : message_;
}

packet received_message::progress_indicators() const {
    return get_progress(carrier_of(q931_ie::progress));
}

packet_list received_message::notifications() const {
    return carrier_of(q931_ie::notification).all(q931_ie::notification);
}

packet_list received_message::facilities() const {
    packet_list all = carrier_of(q931_ie::facility).all(q931_ie::facility);
    for (packet apdu : element_.h450) {
        apdu.set_sort_key(h450_kind_of(apdu));
        all.add(std::move(apdu));
    }
    return all;
}

octets received_message::octets_of(q931_ie id) const {
    const byte_view contents = message_.first(id);
    return contents.empty() ? octets() : octets(contents);
}

party_number received_message::number_of(q931_ie id, std::string_view alias) const {
    constexpr size_t max_alias_digits = 29;
    if (const byte_view contents = message_.first(id); !contents.empty())
        return party_number(contents);
    if (alias.empty() || alias.size() > max_alias_digits)
        return {};
    party_number number(party_number::unknown, alias);
    if (id != q931_ie::called_number && element_.presentation == presentation_restricted)
        number.set_restricted(true);
    return number;
}

call_media received_message::answer_media() const {
    call_media answer = media;
    const uint8_t bits = element_.media.efc_command;
    if (answer.command == channels_command::none)
        answer.command = bits & efc::proposal  ? channels_command::proposal
                         : bits & efc::request ? channels_command::request
                                               : channels_command::select;
    return answer;
}

bool received_message::is_voice_setup() const {
    return bearer_element(message_.first(q931_ie::bearer_capability)) != bearer_without_media;
}

// ---- Events

// Doubles the hop count of the SETUP, since hops_left() halves that of the event.
sig_event_setup received_message::setup() const {
    sig_event_setup e{.bc = {message_.first(q931_ie::bearer_capability)},
                      .cgpn = number_of(q931_ie::calling_number, element_.source.digits),
                      .cgps = number_of(q931_ie::calling_subaddress),
                      .cdps = number_of(q931_ie::called_subaddress),
                      .sending_complete =
                          message_.has(q931_ie::sending_complete) || !element_.can_overlap_send,
                      .source_email = element_.source.name,
                      .dest_email = element_.destination.name,
                      .user_user = element_.user_data,
                      .llc = octets_of(q931_ie::llc),
                      .hlc = octets_of(q931_ie::hlc),
                      .display = octets_of(q931_ie::display),
                      .extra_ie = {message_.first(q931_ie::own_extension)},
                      .facilities = facilities(),
                      .extra_data = element_.own_data,
                      .progress = progress_indicators(),
                      .media = media,
                      .signal = {message_.first(q931_ie::signal)},
                      .src_url = element_.source.url,
                      .dst_url = element_.destination.url,
                      .hops = static_cast<uint8_t>(2 * element_.hop_count.value_or(32))};
    e.set_called(number_of(q931_ie::called_number, element_.destination.digits));
    return e;
}

sig_event_setup_ack received_message::setup_ack() const {
    return {
        announces_in_band_info(progress_indicators()), {message_.first(q931_ie::signal)}, media};
}

sig_event_call_proc received_message::call_proc() const {
    return {answer_media(), announces_in_band_info(progress_indicators())};
}

sig_event_progress received_message::progress() const {
    const packet indicators = progress_indicators();
    return {facilities(), answer_media(), announces_in_band_info(indicators), get_cause(message_),
            indicators};
}

sig_event_alert received_message::alert() const {
    const packet indicators = progress_indicators();
    sig_event_alert e{.user_user = element_.user_data,
                      .extra_ie = {message_.first(q931_ie::own_extension)},
                      .facilities = facilities(),
                      .media = answer_media(),
                      .in_band_info = announces_in_band_info(indicators),
                      .progress = indicators,
                      .notify = notifications(),
                      .signal = {message_.first(q931_ie::signal)},
                      .url = element_.destination.url};
    if (element_.presentation == presentation_restricted)
        e.number = party_number::from_text("R");
    return e;
}

sig_event_conn received_message::conn() const {
    return {.datetime = {message_.first(q931_ie::date_time)},
            .cn = number_of(q931_ie::connected_number),
            .user_user = element_.user_data,
            .extra_ie = {message_.first(q931_ie::own_extension)},
            .facilities = facilities(),
            .media = media,
            .conf_id = new_conference_,
            .display = octets_of(q931_ie::display),
            .url = element_.destination.url};
}

sig_event_info received_message::info() const {
    return {.cdpn = number_of(q931_ie::called_number),
            .keypad = octets_of(q931_ie::keypad),
            .signal = {message_.first(q931_ie::signal)},
            .display = octets_of(q931_ie::display),
            .sending_complete = message_.has(q931_ie::sending_complete)};
}

sig_event_user_info received_message::user_info() const {
    return {element_.user_data};
}

sig_event_facility received_message::facility() const {
    return {facilities(), notifications(), new_conference_, number_of(q931_ie::calling_number),
            number_of(q931_ie::called_number)};
}

sig_event_disc received_message::disc() const {
    const packet indicators = progress_indicators();
    return {.cause = get_cause(message_),
            .in_band_info = announces_in_band_info(indicators),
            .user_user = element_.user_data,
            .facilities = facilities(),
            .progress = indicators,
            .display = octets_of(q931_ie::display),
            .signal = {message_.first(q931_ie::signal)}};
}

sig_event_rel received_message::rel() const {
    return {.cause = get_cause(message_),
            .user_user = element_.user_data,
            .facilities = facilities(),
            .display = octets_of(q931_ie::display)};
}

sig_event_facility call_independent_facility(const q931_message& message) {
    return received_message(message).facility();
}

} // namespace tarv_os
