#include "common/protocol/h323/call/h323_outgoing_call.h"

#include "common/protocol/h323/call/call_route.h"
#include "common/protocol/h323/gatekeeper/h323_ras.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/ras/ras_endpoint.h"

namespace tarv_os {

h323_call::verdict h323_outgoing_call::step(call_input& in) {
    using enum h323_call_state;
    using c = h323_outgoing_call;
    static constexpr state_row<c> rows[] = {
        {null, &c::in_null},
        {outgoing_admission, &c::in_outgoing_admission},
        {admission_incomplete, &c::in_admission_incomplete},
        {connecting, &c::in_connecting},
        {call_initiated, &c::in_call_initiated},
        {overlap_sending, &c::in_overlap_sending},
        {outgoing_proceeding, &c::in_outgoing_proceeding},
        {call_delivered, &c::in_call_delivered},
    };
    const verdict next = look_up(rows, in);
    return next ? next : h323_basic_call::step(in);
}

// ---- Routing

h323_call::verdict h323_outgoing_call::in_null(call_input& in) {
    const sig_event_setup& setup = *in.e.as<sig_event_setup>();
    data().read_setup(setup);
    const bool has_content =
        data().has_media || !setup.facilities.empty() || !setup.user_user.empty();
    // The call has gone in circles. After cause 44, the caller would try its next route.
    if (!hops_left(setup.hops))
        return fail(cause_routing_error);
    if (!has_content)
        return fail(cause_channel_unavailable);

    const bool by_gatekeeper = settings().registers() && ip_addr_is_any(setup.addr);
    const std::optional<call_route> route =
        by_gatekeeper
            ? call_route::by_gatekeeper(signaling(), data())
            : call_route::direct(signaling(), {setup.addr, setup.port}, setup.reference, data());
    if (!route)
        return fail(cause_channel_unavailable);
    connection().use(*route);
    if (!channel().reserve_srtp(setup.media))
        return fail(cause_channel_unavailable);
    if (by_gatekeeper && !signaling().ras()->is_pregranted()) {
        admission().send_arq();
        return defer(in, h323_call_state::outgoing_admission);
    }
    return defer(in, connect());
}

h323_call_state h323_outgoing_call::connect() {
    return connection().connect_out() ? h323_call_state::connecting
                                      : h323_call_state::call_initiated;
}

// The registration may be stale if a call can't be set up, so check whether the other side is still
// there.
void h323_outgoing_call::refresh_registration() {
    if (settings().registers())
        signaling().ras()->refresh();
    else if (h323_ras* gatekeeper = signaling().provider().gatekeeper())
        gatekeeper->calls().poll(signaling(), data().endpoint);
}

h323_call_state h323_outgoing_call::give_up() {
    const h323_call_state next = fail(cause_channel_unavailable);
    refresh_registration();
    return next;
}

// Whether the call layer's event must wait until the call has a connection.
static bool needs_connection(const call_input& in) {
    return in.is<sig_event_setup, sig_event_channels, sig_event_user_info, sig_event_facility>();
}

h323_call::verdict h323_outgoing_call::in_outgoing_admission(call_input& in) {
    if (needs_connection(in))
        return defer(in);
    if (in.is(q931_type::facility))
        return state();
    if (in.is<sig_event_timeout>())
        return repeat_request() ? state() : give_up();
    if (const auto* acf = in.e.as<sig_event_acf>()) {
        admission().confirmed();
        connection().redirect(acf->destination);
        return connect();
    }
    if (in.is<sig_event_arj_incomplete>()) {
        if (!data().digits_added)
            return h323_call_state::admission_incomplete;
        admission().send_arq();
        start_timer();
        return state();
    }
    if (in.is<sig_event_arj, sig_event_arj_not_registered>())
        return give_up();
    if (in.is_release() || in.is<sig_event_ll_disc>())
        return disengage();
    return {};
}

h323_call::verdict h323_outgoing_call::in_admission_incomplete(call_input& in) {
    if (needs_connection(in))
        return defer(in);
    if (in.is<sig_event_info>()) {
        admission().send_arq();
        return h323_call_state::outgoing_admission;
    }
    if (in.is(q931_type::facility)) {
        if (decode(in))
            return state();
        messages().release_complete();
        return end_at_once();
    }
    if (!in.is_release())
        return {};
    if (const auto* disc = in.e.as<sig_event_disc>())
        data().release = {.cause = disc->cause, .user_user = disc->user_user};
    return end_at_once();
}

h323_call::verdict h323_outgoing_call::in_connecting(call_input& in) {
    if (needs_connection(in))
        return defer(in);
    if (in.is<sig_event_ll_conn>())
        return h323_call_state::call_initiated;
    if (in.is<sig_event_ll_disc>())
        return give_up();
    if (in.is_release())
        return disengage();
    if (!in.is<sig_event_timeout>())
        return {};
    data().set_cause(cause_channel_unavailable);
    const h323_call_state next = disengage();
    refresh_registration();
    return next;
}

// ---- Answers of the peer

// An unreadable answer ends the call. If the connection stays open, the peer must be notified.
h323_call_state h323_outgoing_call::on_answer(call_input& in) {
    if (!decode(in))
        return connection().outlasts_call() ? release_by_itself() : end_media();
    const received_message& message = *in.message;
    if (state() == h323_call_state::call_initiated && data().has_digits() &&
        in.is(q931_type::setup_acknowledge, q931_type::connect))
        messages().information({}, message_sender::called_digits::send);

    if (in.is(q931_type::setup_acknowledge))
        return deliver(message.setup_ack(), h323_call_state::overlap_sending);
    if (in.is(q931_type::call_proceeding))
        return deliver(message.call_proc(), h323_call_state::outgoing_proceeding);
    if (in.is(q931_type::alerting))
        return deliver(message.alert(), h323_call_state::call_delivered);
    if (in.is(q931_type::connect))
        return deliver(message.conn(), h323_call_state::active);
    recipient().deliver(message.progress());
    if (state() == h323_call_state::overlap_sending ||
        state() == h323_call_state::outgoing_proceeding)
        stop_timer();
    return state();
}

h323_call::verdict h323_outgoing_call::in_call_initiated(call_input& in) {
    if (const auto* channel = in.e.as<sig_event_channel_initialized>())
        return channel->failed ? fail(cause_no_circuit) : state();
    if (const auto* offer = in.e.as<sig_event_setup>()) {
        if (!connection().get())
            return fail(cause_channel_unavailable);
        if (channel().start(offer->media))
            return defer(in);
        return messages().setup(in.e) ? state() : fail(cause_channel_unavailable);
    }
    if (in.is(q931_type::setup_acknowledge, q931_type::progress, q931_type::call_proceeding,
              q931_type::alerting, q931_type::connect))
        return on_answer(in);
    if (in.is<sig_event_ll_disc>())
        data().set_cause(cause_channel_unavailable);
    if (const verdict next = peer_clears(in))
        return next;
    if (in.is<sig_event_user_info, sig_event_channels>())
        return defer(in);
    if (in.is_release())
        return release(in);
    if (in.is<sig_event_timeout>()) {
        data().set_cause(cause_channel_unavailable);
        return release_by_itself();
    }
    return facilities(in);
}

h323_call::verdict h323_outgoing_call::in_overlap_sending(call_input& in) {
    return in.is(q931_type::call_proceeding) ? on_answer(in) : in_outgoing_proceeding(in);
}

h323_call::verdict h323_outgoing_call::in_outgoing_proceeding(call_input& in) {
    if (in.is(q931_type::alerting))
        return on_answer(in);
    if (!in.is<sig_event_info>())
        return in_call_delivered(in);
    messages().information(in.e, message_sender::called_digits::send);
    if (state() == h323_call_state::overlap_sending)
        prolong_timer();
    return state();
}

h323_call::verdict h323_outgoing_call::in_call_delivered(call_input& in) {
    if (in.is(q931_type::progress, q931_type::connect))
        return on_answer(in);
    if (in.is(q931_type::alerting))
        return state();
    if (in.is<sig_event_channels>())
        return send_media(in);
    return during_call(in);
}

} // namespace tarv_os
