// Release of a call, in this order: end of the media session, DRQ, RELEASE COMPLETE, DCF, SIG_REL.
#include "common/protocol/h323/call/h323_basic_call.h"

namespace tarv_os {

// ---- Release by the peer

h323_call::verdict h323_basic_call::peer_clears(call_input& in) {
    if (in.is(q931_type::release_complete) || in.is<sig_event_ll_disc>())
        return on_peer_release(in);
    if (!in.is(q931_type::disconnect))
        return {};
    decode(in);
    return deliver(in.message->disc(), h323_call_state::disconnect_indication);
}

h323_call_state h323_basic_call::on_peer_release(call_input& in) {
    store_release(in);
    return disengage();
}

void h323_basic_call::store_release(call_input& in) {
    decode(in);
    if (in.message)
        data().release = in.message->rel();
}

// ---- Release by the call layer

// Only devices of the same vendor understand DISCONNECT. For others, PROGRESS announces the tones.
h323_call_state h323_basic_call::disconnect(call_input& in) {
    const bool is_active = state() == h323_call_state::active;
    if (data().same_vendor && (channel().get() || !is_active)) {
        messages().disconnect(in.e);
        return h323_call_state::disconnect_request;
    }
    if (!in.e.as<sig_event_disc>()->in_band_info || !(is_incoming() || is_active))
        return release(in);
    messages().progress(in.e);
    return state();
}

// The deferred event is handled again when RELEASE COMPLETE is due.
h323_call_state h323_basic_call::release(call_input& in) {
    defer(in);
    return end_media();
}

// ---- Steps

h323_call_state h323_basic_call::release_by_itself() {
    defer(sig_event_rel{});
    return end_media();
}

h323_call_state h323_basic_call::end_media() {
    channel().end_session();
    return h323_call_state::release_wait;
}

h323_call_state h323_basic_call::disengage() {
    channel().close();
    admission().send_drq();
    return h323_call_state::disengage;
}

// ---- States

h323_call::verdict h323_basic_call::in_disconnect_request(call_input& in) {
    if (in.is(q931_type::disconnect)) {
        store_release(in);
        return end_media();
    }
    if (in.is<sig_event_disc>())
        return state();
    if (in.is<sig_event_timeout>())
        return release_by_itself();
    return in.is(q931_type::call_proceeding) ? verdict() : in_disconnect_indication(in);
}

h323_call::verdict h323_basic_call::in_disconnect_indication(call_input& in) {
    if (in.is(q931_type::disconnect, q931_type::call_proceeding))
        return state();
    if (in.is_release())
        return release(in);
    if (in.is(q931_type::user_information) || in.is<sig_event_user_info>())
        return {};
    return during_call(in);
}

h323_call::verdict h323_basic_call::in_release_wait(call_input& in) {
    if (in.is_release())
        return defer(in);
    // A tunnelled session can't go on after the peer's last message.
    const bool session_is_over =
        in.is(q931_type::release_complete) && !channel().has_h245_connection();
    if (!in.is<sig_event_end_session, sig_event_timeout, sig_event_ll_disc>() && !session_is_over)
        return facilities(in);
    admission().send_drq();
    return h323_call_state::disengage;
}

h323_call::verdict h323_basic_call::in_disengage(call_input& in) {
    if (in.is<sig_event_timeout>())
        return repeat_request() ? state() : end_at_once();
    if (in.is<sig_event_dcf, sig_event_unreg>())
        return end_at_once();
    if (in.is_release()) {
        channel().close();
        messages().release_complete(in.e);
        return state();
    }
    if (in.is<sig_event_ll_disc>() ||
        in.is(q931_type::call_proceeding, q931_type::alerting, q931_type::connect))
        return state();
    return {};
}

} // namespace tarv_os
