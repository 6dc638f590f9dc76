// A call from its first event on, and an outgoing one until it is answered.
#include "common/protocol/h323/call/h323_call.h"
#include "common/protocol/h323/gatekeeper/h323_ras.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/ras/ras_endpoint.h"

namespace tarv_os {

constexpr uint8_t cause_invalid_call_reference = 81;

h323_call::row h323_call::in_null(call_input& in) {
    if (in.is(q931_type::setup))
        return take_setup(in);
    if (in.is<sig_event_setup>())
        return place_call(in);
    if (in.is<sig_event_facility, sig_event_status_inq>())
        return begin_independent(in);
    if (in.is(q931_type::facility))
        signaling_.send_bound(in.message->facility());
    else if (in.message && !in.is(q931_type::release_complete))
        send_.release_complete(cause_ie::of(cause_invalid_call_reference));
    return h323_call_state::null;
}

// ---- Finding the way

h323_call_state h323_call::place_call(call_input& in) {
    const sig_event_setup& setup = *in.e.as<sig_event_setup>();
    data_.take_setup(setup);
    const bool has_content = data_.voice || !setup.facilities.empty() || !setup.user_user.empty();
    if (!hops_left(setup.hops) || !has_content)
        return fail(cause_channel_unavailable);

    const bool by_gatekeeper = needs_admission() && ip_addr_is_any(setup.addr);
    if (!take_route(by_gatekeeper ? call_route::by_gatekeeper(signaling_, data_)
                                  : call_route::direct(signaling_, {setup.addr, setup.port},
                                                       setup.reference, data_)) ||
        !reserve_srtp(setup.media))
        return fail(cause_channel_unavailable);
    if (by_gatekeeper && !signaling_.ras()->is_pregranted()) {
        send_arq();
        return defer(in, h323_call_state::outgoing_admission);
    }
    return defer(in, connect_out() ? h323_call_state::connecting : h323_call_state::call_initiated);
}

bool h323_call::take_route(const std::optional<call_route>& route) {
    if (!route)
        return false;
    peer_ = route->destination;
    tls_ = route->tls;
    if (route->connection)
        use_connection(*route->connection);
    return true;
}

// False when it has a connection already, or can get none.
bool h323_call::connect_out() {
    if (connection_ || signaling_.is_closing())
        return false;
    h323& provider = signaling_.provider();
    h323_socket* made = signaling_.connections().connect(
        provider.sockets(h323_transport_to(peer_.ip, tls_)), peer_, "H323_OUT");
    if (!made)
        return false;
    use_connection(*made);
    if (data_.endpoint && settings().keeps_connections())
        provider.gatekeeper()->attach_connection(signaling_, data_.endpoint, *made);
    return true;
}

h323_call_state h323_call::give_up_placing() {
    const h323_call_state next = fail(cause_channel_unavailable);
    refresh_registration();
    return next;
}

h323_call::row h323_call::in_outgoing_admission(call_input& in) {
    if (in.is<sig_event_setup, sig_event_channels, sig_event_user_info>())
        return defer(in);
    if (in.is(q931_type::facility))
        return state_;
    if (in.is<sig_event_timeout>())
        return repeat_ras_request() ? state_ : give_up_placing();
    if (const auto* acf = in.e.as<sig_event_acf>()) {
        drop_ras_request();
        if (!connection_)
            peer_ = acf->destination;
        return connect_out() ? h323_call_state::connecting : h323_call_state::call_initiated;
    }
    if (in.is<sig_event_arj_incomplete>()) {
        if (!data_.digits_added)
            return h323_call_state::admission_incomplete;
        send_arq();
        start_timer();
        retries_ = 0;
        return state_;
    }
    if (in.is<sig_event_arj, sig_event_arj_not_registered>())
        return give_up_placing();
    if (in.is_release() || in.is<sig_event_ll_disc>())
        return disengage();
    return {};
}

h323_call::row h323_call::in_admission_incomplete(call_input& in) {
    if (in.is<sig_event_setup, sig_event_channels, sig_event_user_info>())
        return defer(in);
    if (in.is<sig_event_info>()) {
        send_arq();
        return h323_call_state::outgoing_admission;
    }
    if (in.is(q931_type::facility)) {
        if (decode(in))
            return state_;
        send_.release_complete();
        return end_at_once();
    }
    if (!in.is_release())
        return {};
    if (const auto* disc = in.e.as<sig_event_disc>())
        data_.release = {.cause = disc->cause, .user_user = disc->user_user};
    return end_at_once();
}

h323_call::row h323_call::in_connecting(call_input& in) {
    if (in.is<sig_event_setup, sig_event_channels, sig_event_user_info>())
        return defer(in);
    if (in.is<sig_event_ll_conn>())
        return h323_call_state::call_initiated;
    if (in.is<sig_event_ll_disc>())
        return give_up_placing();
    if (in.is_release())
        return disengage();
    if (!in.is<sig_event_timeout>())
        return {};
    data_.set_cause(cause_channel_unavailable);
    const h323_call_state next = disengage();
    refresh_registration();
    return next;
}

// ---- Waiting for the answer

// One that can't be read ends the call. A peer that keeps the connection must be told.
h323_call_state h323_call::on_answer(call_input& in) {
    if (!decode(in))
        return connection_ && (connection_->kept || settings().keeps_connections())
                   ? release_by_itself()
                   : end_media();
    const received_message& message = *in.message;
    if (state_ == h323_call_state::call_initiated && data_.has_digits() &&
        in.is(q931_type::setup_acknowledge, q931_type::connect))
        send_.information({}, message_sender::called_digits::go);

    if (in.is(q931_type::setup_acknowledge))
        return deliver(message.setup_ack(), h323_call_state::overlap_sending);
    if (in.is(q931_type::call_proceeding))
        return deliver(message.call_proc(), h323_call_state::outgoing_proceeding);
    if (in.is(q931_type::alerting))
        return deliver(message.alert(), h323_call_state::call_delivered);
    if (in.is(q931_type::connect))
        return deliver(message.conn(), h323_call_state::active);
    deliver(message.progress());
    if (state_ == h323_call_state::overlap_sending ||
        state_ == h323_call_state::outgoing_proceeding)
        timer_.stop();
    return state_;
}

h323_call::row h323_call::in_call_initiated(call_input& in) {
    if (const auto* channel = in.e.as<sig_event_channel_initialized>())
        return channel->failed ? fail(cause_no_circuit) : state_;
    if (const auto* offer = in.e.as<sig_event_setup>()) {
        if (!connection_)
            return fail(cause_channel_unavailable);
        if (start_channel(offer->media))
            return defer(in);
        send_.setup(in.e);
        return state_;
    }
    if (in.is(q931_type::setup_acknowledge, q931_type::progress, q931_type::call_proceeding,
              q931_type::alerting, q931_type::connect))
        return on_answer(in);
    if (in.is<sig_event_ll_disc>())
        data_.set_cause(cause_channel_unavailable);
    if (const row next = peer_clears(in))
        return next;
    if (in.is<sig_event_user_info>())
        return defer(in);
    if (in.is_release())
        return release(in);
    if (in.is<sig_event_timeout>()) {
        data_.set_cause(cause_channel_unavailable);
        return release_by_itself();
    }
    return facilities(in);
}

h323_call::row h323_call::in_overlap_sending(call_input& in) {
    return in.is(q931_type::call_proceeding) ? on_answer(in) : in_outgoing_proceeding(in);
}

h323_call::row h323_call::in_outgoing_proceeding(call_input& in) {
    if (in.is(q931_type::alerting))
        return on_answer(in);
    if (!in.is<sig_event_info>())
        return in_call_delivered(in);
    send_.information(in.e, message_sender::called_digits::go);
    if (state_ == h323_call_state::overlap_sending && timer_.running())
        start_timer();
    return state_;
}

h323_call::row h323_call::in_call_delivered(call_input& in) {
    if (in.is(q931_type::progress, q931_type::connect))
        return on_answer(in);
    if (in.is(q931_type::alerting))
        return state_;
    if (in.is<sig_event_channels>())
        return send_media(in);
    return during_call(in);
}

} // namespace tarv_os
