#include "common/protocol/h323/call/messages_out.h"

#include "common/protocol/h323/call/call_elements.h"
#include "common/protocol/h323/call/h323_call.h"
#include "common/protocol/h323/call/h323_call_user.h"
#include "common/protocol/h323/call/qsig_tunnel.h"
#include "common/protocol/h323/channel/h323_channel.h"
#include "common/protocol/h323/h450/h450_entity.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

constexpr uint8_t cause_status_enquiry = 30;
constexpr uint8_t first_version_with_all_bodies = 4;

uint8_t hops_left(uint8_t hops) {
    return hops == 0 || hops > 64 ? 31 : static_cast<uint8_t>((hops + 1) / 2 - 1);
}

static std::optional<uint8_t> release_reason(const cause_ie& cause) {
    constexpr uint8_t subscriber_absent = 20;
    switch (cause.value()) {
    case cause_normal:
    case cause_call_rejected:
        return h225_reason::destination_rejection;
    case cause_user_busy:
        return h225_reason::in_conference;
    case subscriber_absent:
        return h225_reason::not_registered;
    default:
        return {};
    }
}

// ---- Common elements

message_sender::draft message_sender::begin(q931_type type, const event& e) const {
    return {q931_writer(type, call_.reference()), call_contents::of(e)};
}

// A call that tunnels QSIG sends its Facility elements in the QSIG message.
void message_sender::add_facility(draft& message) const {
    if (call_.settings().has(voip_option::send_facilities) &&
        !call_.has_option(call_option::annex_m1))
        add_facilities(message.q931, message.from.facilities);
}

void message_sender::add_indicators(draft& message) const {
    static constexpr uint8_t in_band_info[] = {0x82, 0x88};
    add_progress(message.q931, message.from.progress);
    if (message.from.in_band_info && !announces_in_band_info(message.from.progress))
        message.q931.add(q931_ie::progress, in_band_info);
}

user_user& message_sender::add_element(draft& message, h225_body body) const {
    const call_data& data = call_.data();
    user_user& element = message.element.emplace(user_user{.body = body,
                                                           .version = h323::h225_version(),
                                                           .call_id = data.call_id,
                                                           .has_media = data.has_media,
                                                           .user_data = message.from.user_user});
    element.media.tunneling = call_.has_option(call_option::h245_tunneling);
    if (call_.has_option(call_option::annex_m1))
        if (packet qsig = qsig_mirror(message.from, data, call_.reference()))
            element.qsig.add(std::move(qsig));
    if (call_.settings().has(voip_option::send_facilities))
        for (const packet& apdu : message.from.facilities)
            if (apdu.sort_key() == h450_standard_key ||
                (apdu.sort_key() == h450_vendor_key && data.same_vendor))
                element.h450.add(apdu);
    return element;
}

template <class Ask>
void message_sender::add_media(draft& message, Ask ask_channel) {
    h323_channel* channel = call_.channel().get();
    if (!channel || !call_.data().has_media)
        return;
    h323_media_message& media = message.element->media;
    const bool tunneling = media.tunneling;
    asking_channel_ = true;
    media = (channel->*ask_channel)(std::move(message.from.media));
    asking_channel_ = false;
    media.tunneling = tunneling;
    media.h245 = std::exchange(pending_h245_, {});
}

void message_sender::add_answer_element(draft& message, h225_body body) {
    user_user& element = add_element(message, body);
    element.endpoint = call_.settings().describe_endpoint();
    element.conference_id = call_.data().conference_id;
    element.destination.url = message.from.url;
    add_media(message, &h323_channel::local_channels);
}

void message_sender::add_facility_element(draft& message, uint8_t reason) const {
    const bool has_body = call_.data().peer_version >= first_version_with_all_bodies;
    add_element(message, has_body ? h225_body::facility : h225_body::empty).reason = reason;
}

void message_sender::add_release_element(draft& message) const {
    add_element(message, h225_body::release_complete).reason = release_reason(message.from.cause);
}

// The hash in the H.235 token covers the whole message, so the user-user element, which contains
// the token, is encoded last.
bool message_sender::send(draft message) {
    const h235_credentials& credentials = call_.data().credentials;
    if (!call_.connection().get()) {
        following_messages_ = {};
        return true;
    }
    if (message.element)
        message.q931.add_user_user(user_user_encode(*message.element, call_.settings().layout(),
                                                    credentials, call_.trace));
    if (call_.data().same_vendor)
        message.q931.add(q931_ie::own_extension, message.from.extra_ie.view());
    packet written = message.q931.finish(credentials.key);
    const bool fits = static_cast<bool>(written);
    transmit(std::move(written));
    return fits;
}

void message_sender::transmit(packet message) {
    if (asking_channel_)
        return following_messages_.add(std::move(message));
    call_.connection().get()->send_tpkt(std::move(message));
    for (packet& next : std::exchange(following_messages_, {}))
        call_.connection().get()->send_tpkt(std::move(next));
}

// ---- Placing a call

void message_sender::fill_setup(user_user& element, const sig_event_setup& setup) const {
    const call_data& data = call_.data();
    const h323_settings& settings = call_.settings();
    const h323_socket& connection = *call_.connection().get();
    element.conference_id = data.conference_id;
    element.source = {std::string(data.calling.digits()), data.calling_name, setup.src_url};
    element.destination = {std::string(data.called.digits()), data.called_name, setup.dst_url};
    if (const auto number = data.calling.view(); number.size() > 1 && !(number[0] & 0x80)) {
        constexpr uint8_t reserved = 3;
        if (const uint8_t presentation = number[1] >> 5 & 3; presentation != reserved)
            element.presentation = presentation;
        element.screening = number[1] & 3;
    }

    if (settings.type == voip_type::gateway)
        element.destination_address = connection.remote_end();
    const ip_addr own = ip_addr_is_any(setup.addr2) ? connection.local_end().ip : setup.addr2;
    element.source_address = {own, settings.local_port ? settings.local_port
                                                       : call_.signaling().own_port(own)};

    element.endpoint = settings.describe_endpoint();
    element.can_overlap_send = !setup.sending_complete;
    if (data.same_vendor)
        element.hop_count = hops_left(setup.hops);
    element.own_data = setup.extra_data;
}

bool message_sender::setup(const event& e) {
    const sig_event_setup& setup = *e.as<sig_event_setup>();
    const h323_settings& settings = call_.settings();
    call_data& data = call_.data();
    const bool subaddresses = settings.has(voip_option::send_subaddress);
    const bearer_element bearer = !setup.bc.empty() ? setup.bc
                                  : data.has_media  ? speech_bearer
                                                    : bearer_without_media;

    draft message = begin(q931_type::setup, e);
    q931_writer& out = message.q931;
    if (setup.sending_complete)
        out.add_sending_complete();
    out.add(q931_ie::bearer_capability, bearer.view());
    add_facility(message);
    add_indicators(message);
    out.add(q931_ie::display, setup.display)
        .add(q931_ie::keypad, std::exchange(data.keypad, {}))
        .add(q931_ie::signal, std::exchange(data.signal, {}).view())
        .add(q931_ie::calling_number, data.calling.view())
        .add(q931_ie::calling_subaddress, subaddresses ? setup.cgps.view() : byte_view())
        .add(q931_ie::called_number, data.called.if_digits().view())
        .add(q931_ie::called_subaddress, subaddresses ? setup.cdps.view() : byte_view())
        .add(q931_ie::llc, setup.llc);
    if (settings.has(voip_option::send_hlc))
        out.add(q931_ie::hlc, setup.hlc);

    user_user& element = add_element(message, h225_body::setup);
    element.call_independent = bearer == bearer_without_media;
    fill_setup(element, setup);
    add_media(message, &h323_channel::setup_faststart);
    const bool fits = send(std::move(message));
    data.called = {};
    return fits;
}

// ---- Answering a call

void message_sender::setup_acknowledge(const event& e) {
    draft message = begin(q931_type::setup_acknowledge, e);
    add_indicators(message);
    message.q931.add(q931_ie::signal, message.from.signal.view());
    if (call_.data().peer_version >= first_version_with_all_bodies)
        add_element(message, h225_body::setup_acknowledge);
    send(std::move(message));
}

void message_sender::call_proceeding(const event& e) {
    draft message = begin(q931_type::call_proceeding, e);
    add_indicators(message);
    add_answer_element(message, h225_body::call_proceeding);
    send(std::move(message));
}

void message_sender::progress(const event& e) {
    draft message = begin(q931_type::progress, e);
    const cause_ie& cause = message.from.cause;
    message.q931.add(q931_ie::cause, (cause.empty() ? call_.data().release.cause : cause).view());
    add_facility(message);
    add_indicators(message);
    add_answer_element(message, h225_body::progress);
    send(std::move(message));
}

void message_sender::alerting(const event& e) {
    constexpr uint8_t restricted = 1;
    draft message = begin(q931_type::alerting, e);
    add_facility(message);
    add_indicators(message);
    message.q931.add(q931_ie::signal, message.from.signal.view());
    add_answer_element(message, h225_body::alerting);
    if (e.as<sig_event_alert>()->number.is_restricted())
        message.element->presentation = restricted;
    send(std::move(message));
}

bool message_sender::connect(const event& e) {
    const sig_event_conn& conn = *e.as<sig_event_conn>();
    call_data& data = call_.data();
    data.conference_id = conn.conf_id.value_or(data.conference_id);
    draft message = begin(q931_type::connect, e);
    add_facility(message);
    message.q931.add(q931_ie::display, conn.display).add(q931_ie::date_time, conn.datetime.view());
    if (call_.settings().has(voip_option::send_facilities) &&
        (conn.cn.digit_count() || conn.cn.is_restricted()))
        message.q931.add(q931_ie::connected_number, conn.cn.view());
    add_answer_element(message, h225_body::connect);
    return send(std::move(message));
}

// ---- During a call

void message_sender::information(const event& e, called_digits digits) {
    call_data& data = call_.data();
    draft message = begin(q931_type::information, e);
    message.q931.add(q931_ie::display, message.from.display)
        .add(q931_ie::keypad, std::exchange(data.keypad, {}))
        .add(q931_ie::signal, std::exchange(data.signal, {}).view());
    if (digits == called_digits::send)
        message.q931.add(q931_ie::called_number, std::exchange(data.called, {}).if_digits().view());
    add_element(message, h225_body::information);
    send(std::move(message));
}

void message_sender::user_information(const event& e) {
    draft message = begin(q931_type::user_information, e);
    add_element(message, h225_body::information);
    send(std::move(message));
}

void message_sender::facility(const event& e) {
    draft message = begin(q931_type::facility, e);
    add_facility(message);
    message.q931.add_all(q931_ie::notification, message.from.notify);
    add_facility_element(message, h225_reason::undefined);
    if (const auto& conference = message.from.conference_id)
        message.element->conference_id = call_.data().conference_id = *conference;
    send(std::move(message));
}

void message_sender::media_facility(const event& e) {
    draft message = begin(q931_type::facility, e);
    message.from.extra_ie = {};
    add_facility_element(message, h225_reason::undefined);
    add_media(message, e.is<sig_event_channels>() ? &h323_channel::user_channels_command
                                                  : &h323_channel::local_channels);
    send(std::move(message));
}

void message_sender::call_independent_facility(const event& e) {
    draft message = begin(q931_type::facility, e);
    add_facility(message);
    message.q931.add(q931_ie::calling_number, e.as<sig_event_facility>()->cgpn.view());
    send(std::move(message));
}

void message_sender::status_enquiry() {
    draft message = begin(q931_type::status_enquiry);
    if (call_.data().peer_version >= first_version_with_all_bodies)
        add_element(message, h225_body::status_inquiry);
    send(std::move(message));
}

void message_sender::status(uint8_t state) {
    draft message = begin(q931_type::status);
    message.q931.add(q931_ie::cause, cause_ie::of(cause_status_enquiry).view())
        .add(q931_ie::h323_call_state, {&state, 1});
    send(std::move(message));
}

// ---- Clearing

void message_sender::disconnect(const event& e) {
    draft message = begin(q931_type::disconnect, e);
    call_contents& from = message.from;
    if (from.cause.empty())
        from.cause = call_.data().release.cause;
    message.q931.add(q931_ie::cause, from.cause.view());
    add_facility(message);
    add_indicators(message);
    message.q931.add(q931_ie::display, from.display).add(q931_ie::signal, from.signal.view());
    add_release_element(message);
    send(std::move(message));
}

void message_sender::release_complete(const event& e) {
    draft message = begin(q931_type::release_complete, e);
    call_contents& from = message.from;
    if (from.cause.empty())
        from.cause = call_.data().release.cause;
    const cause_ie cause = from.cause;
    message.q931.add(q931_ie::cause, cause.view());
    add_facility(message);
    message.q931.add(q931_ie::display, from.display);
    add_release_element(message);
    if (!send(std::move(message))) // the message is too long, but the peer must be notified
        release_complete(cause);
}

void message_sender::release_complete(cause_ie cause) {
    draft message = begin(q931_type::release_complete);
    message.from.cause = cause;
    message.q931.add(q931_ie::cause, cause.view());
    add_release_element(message);
    send(std::move(message));
}

// ---- For the channel

void message_sender::tunnel(packet_list h245) {
    const bool one_by_one =
        call_.has_option(asking_channel_ ? call_option::h245_apart : call_option::h245_after_conn);
    if (!one_by_one && !asking_channel_)
        return send_tunnelled(std::move(h245));
    for (packet& each : h245)
        one_by_one ? send_tunnelled({{std::move(each)}}) : pending_h245_.add(std::move(each));
}

void message_sender::send_tunnelled(packet_list h245) {
    draft message = begin(q931_type::facility);
    add_facility_element(message, h225_reason::transported_information);
    message.element->has_media = true;
    message.element->media = {.tunneling = true, .h245 = std::move(h245)};
    send(std::move(message));
}

void message_sender::efc(h323_media_message media) {
    draft message = begin(q931_type::facility);
    user_user& element = add_element(message, h225_body::facility);
    element.reason = h225_reason::transported_information;
    media.tunneling = element.media.tunneling;
    element.media = std::move(media);
    send(std::move(message));
}

} // namespace tarv_os
