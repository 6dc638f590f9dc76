#include "common/protocol/h323/call/h323_basic_call.h"

#include "common/protocol/h323/h450/h450_entity.h"
#include "common/protocol/h323/provider/h323_settings.h"

namespace tarv_os {

h323_call::verdict h323_basic_call::step(call_input& in) {
    using enum h323_call_state;
    using c = h323_basic_call;
    static constexpr state_row<c> rows[] = {
        {active, &c::in_active},
        {disconnect_request, &c::in_disconnect_request},
        {disconnect_indication, &c::in_disconnect_indication},
        {release_wait, &c::in_release_wait},
        {h323_call_state::disengage, &c::in_disengage},
    };
    return look_up(rows, in);
}

// A device of the same vendor sends PROGRESS when it has disconnected but still plays tones.
h323_call::verdict h323_basic_call::in_active(call_input& in) {
    if (in.is(q931_type::setup))
        return state();
    if (in.is(q931_type::progress))
        return decode(in) && in.message->is_from_same_vendor()
                   ? deliver(in.message->disc(), h323_call_state::disconnect_indication)
                   : state();
    if (in.is<sig_event_channels, sig_event_progress, sig_event_call_proc, sig_event_alert,
              sig_event_conn>())
        return send_media(in);
    return during_call(in);
}

// ---- Shared by several states

// Decodes any message but a SETUP. Returns false if the message can't be decoded, or if the event
// has no message, as when the connection is lost.
bool h323_basic_call::decode(call_input& in) {
    if (!in.message || !in.message->decode(data(), settings().layout(), trace))
        return false;
    if (in.message->is_decoded())
        in.message->media = channel().message_received(in.message->element().media);
    return true;
}

h323_call_state h323_basic_call::deliver(event e, h323_call_state next) {
    recipient().deliver(std::move(e));
    return next;
}

bool h323_basic_call::repeat_request() {
    if (!admission().repeat_ras_request())
        return false;
    start_timer();
    return true;
}

// The first answer with media starts the media channel. If no answer has media, SIG_CONN starts it.
bool h323_basic_call::start_channel_for(const call_input& in) {
    if (channel().is_started())
        return false;
    const call_media media = call_contents::of(in.e).media;
    return (media.channels || in.is<sig_event_conn>()) && channel().start(media);
}

h323_call_state h323_basic_call::send_media(call_input& in) {
    if (state() != h323_call_state::active && start_channel_for(in))
        return defer(in);
    messages().media_facility(in.e);
    return state();
}

h323_call::verdict h323_basic_call::during_call(call_input& in) {
    if (in.is<sig_event_disc>())
        return disconnect(in);
    if (in.is<sig_event_rel>())
        return release(in);
    for (const auto handler : {&h323_basic_call::facilities, &h323_basic_call::peer_clears,
                               &h323_basic_call::information, &h323_basic_call::user_information,
                               &h323_basic_call::status})
        if (const verdict next = (this->*handler)(in))
            return next;
    return {};
}

h323_call::verdict h323_basic_call::facilities(call_input& in) {
    if (in.is(q931_type::facility))
        return on_facility(in);
    const auto* facility = in.e.as<sig_event_facility>();
    if (!facility)
        return {};
    bool& is_held = channel().peer_media().is_held;
    is_held = h450_hold_by(facility->facilities).value_or(is_held);
    messages().facility(in.e);
    return state();
}

h323_call_state h323_basic_call::on_facility(call_input& in) {
    decode(in);
    bool& holds = channel().peer_media().holds;
    holds = h450_hold_by(in.message->element().h450).value_or(holds);
    recipient().deliver(in.message->facility());
    if (in.message->media.channels)
        recipient().deliver(sig_event_channels{.media = std::move(in.message->media)});
    return state();
}

h323_call::verdict h323_basic_call::information(call_input& in) {
    if (in.is<sig_event_info>()) {
        messages().information(in.e, message_sender::called_digits::omit);
        return state();
    }
    if (!in.is(q931_type::information))
        return {};
    sig_event_info info = in.message->info();
    if (is_incoming()) // the next admission request contains the digits
        data().add_called_digits(info.cdpn);
    return deliver(std::move(info), state());
}

h323_call::verdict h323_basic_call::user_information(call_input& in) {
    if (in.is(q931_type::user_information))
        return decode(in) ? deliver(in.message->user_info(), state()) : state();
    if (!in.is<sig_event_user_info>())
        return {};
    messages().user_information(in.e);
    return state();
}

h323_call::verdict h323_basic_call::status(call_input& in) {
    constexpr uint8_t response_to_enquiry = 30;
    if (in.is<sig_event_status_inq>()) {
        messages().status_enquiry();
        return state();
    }
    if (!in.is(q931_type::status))
        return {};
    const cause_ie cause = in.message->rel().cause;
    return cause.value() == response_to_enquiry ? deliver(sig_event_status{cause}, state())
                                                : state();
}

} // namespace tarv_os
