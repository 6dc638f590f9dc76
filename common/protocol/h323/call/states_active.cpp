// A call that is answered, what all established states have in common, and signalling outside
// calls.
#include "common/protocol/h323/call/h323_call.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

constexpr uint32_t error_unexpected_message = 0x60001, error_status_inquiry = 0x60002,
                   error_connection_failed = 0x60003;

// A device of the own make says by PROGRESS that it has disconnected and still plays tones.
h323_call::row h323_call::in_active(call_input& in) {
    if (in.is(q931_type::setup))
        return state_;
    if (in.is(q931_type::progress))
        return decode(in) && in.message->is_from_own_make()
                   ? deliver(in.message->disc(), h323_call_state::disconnect_indication)
                   : state_;
    if (in.is<sig_event_channels, sig_event_progress, sig_event_call_proc, sig_event_alert,
              sig_event_conn>())
        return send_media(in);
    return during_call(in);
}

// ---- What many states have

h323_call::row h323_call::during_call(call_input& in) {
    if (in.is<sig_event_disc>())
        return disconnect(in);
    if (in.is<sig_event_rel>())
        return release(in);
    for (const auto rows :
         {&h323_call::facilities, &h323_call::peer_clears, &h323_call::information,
          &h323_call::user_information, &h323_call::status})
        if (const row next = (this->*rows)(in))
            return next;
    return {};
}

h323_call::row h323_call::facilities(call_input& in) {
    if (in.is(q931_type::facility))
        return on_facility(in);
    if (!in.is<sig_event_facility>())
        return {};
    send_.facility(in.e);
    return state_;
}

h323_call_state h323_call::on_facility(call_input& in) {
    decode(in);
    deliver(in.message->facility());
    if (in.message->media.channels)
        deliver(sig_event_channels{.media = std::move(in.message->media)});
    return state_;
}

h323_call::row h323_call::information(call_input& in) {
    if (in.is<sig_event_info>()) {
        send_.information(in.e, message_sender::called_digits::stay);
        return state_;
    }
    if (!in.is(q931_type::information))
        return {};
    sig_event_info info = in.message->info();
    if (is_incoming()) // for its admission
        data_.add_called_digits(info.cdpn);
    return deliver(std::move(info), state_);
}

h323_call::row h323_call::user_information(call_input& in) {
    if (in.is(q931_type::user_information))
        return decode(in) ? deliver(in.message->user_info(), state_) : state_;
    if (!in.is<sig_event_user_info>())
        return {};
    send_.user_information(in.e);
    return state_;
}

h323_call::row h323_call::status(call_input& in) {
    constexpr uint8_t response_to_enquiry = 30;
    if (in.is<sig_event_status_inq>()) {
        send_.status_enquiry();
        return state_;
    }
    if (!in.is(q931_type::status))
        return {};
    const cause_ie cause = in.message->rel().cause;
    return cause.value() == response_to_enquiry ? deliver(sig_event_status{cause}, state_) : state_;
}

// For what a state has no answer to.
h323_call_state h323_call::by_default(call_input& in) {
    using enum q931_type;
    if (in.is<sig_event_ll_disc>()) {
        const h323_call_state next = fail(cause_channel_unavailable);
        report_error(error_connection_failed, "Signaling TCP failed");
        return next;
    }
    if (in.is(status_enquiry)) {
        send_.status(static_cast<uint8_t>(state_));
        report_error(error_status_inquiry, "Status Inquiry");
        return state_;
    }
    if (!in.message ||
        in.is(release_complete, notify, q931_type::information, q931_type::status, escape))
        return state_;

    send_.release_complete();
    if (data_.release.cause.empty())
        data_.release.cause = in.message->rel().cause;
    const h323_call_state next = end_at_once();
    if (state_ != h323_call_state::disconnect_request && state_ != h323_call_state::disengage &&
        state_ != h323_call_state::release_wait)
        report_error(error_unexpected_message,
                     lib_string("Unexpected Message(%x), State=%u", in.message->type(), state_));
    return next;
}

// ---- A FACILITY or a STATUS ENQUIRY outside calls

h323_call_state h323_call::begin_independent(call_input& in) {
    if (!take_route(call_route::direct(signaling_, {}, 0, data_)))
        return h323_call_state::null;
    if (connect_out())
        return defer(in, h323_call_state::independent_connecting);
    return connection_ ? defer(in, h323_call_state::independent_connected) : end_independent();
}

// Only who has sent a FACILITY hears that its connection has gone.
h323_call_state h323_call::end_independent() {
    if (!reference_.length)
        signaling_.send_bound(sig_event_cei_disconnect{});
    return h323_call_state::null;
}

h323_call::row h323_call::in_independent_connecting(call_input& in) {
    if (in.is<sig_event_facility, sig_event_status_inq>())
        return defer(in);
    if (in.is<sig_event_ll_conn>())
        return h323_call_state::independent_connected;
    return in.is<sig_event_ll_disc>() ? end_independent() : row();
}

h323_call::row h323_call::in_independent_connected(call_input& in) {
    if (in.is<sig_event_status_inq>()) {
        send_.status_enquiry();
        return h323_call_state::independent_waiting;
    }
    if (!in.is<sig_event_facility>())
        return in.is<sig_event_ll_disc>() ? end_independent() : row();
    send_.call_independent_facility(in.e);
    if (settings().keeps_connections())
        return h323_call_state::null;
    connection_->shut_down();
    return h323_call_state::independent_waiting;
}

h323_call::row h323_call::in_independent_waiting(call_input& in) {
    if (in.is(q931_type::release_complete)) {
        signaling_.send_bound(in.message->rel());
        return h323_call_state::null;
    }
    if (!in.is(q931_type::facility))
        return in.is<sig_event_ll_disc>() ? end_independent() : row();
    signaling_.send_bound(in.message->facility());
    return state_;
}

} // namespace tarv_os
