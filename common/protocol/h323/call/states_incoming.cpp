// An incoming call until it is answered.
#include "common/protocol/h323/call/h323_call.h"
#include "common/protocol/h323/gatekeeper/h323_ras.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/ras/ras_endpoint.h"

namespace tarv_os {

// ---- The SETUP

h323_call_state h323_call::take_setup(call_input& in) {
    const auto refuse = [&] {
        data_.set_cause(cause_no_circuit);
        send_.release_complete(data_.release.cause);
        return h323_call_state::null;
    };
    received_message& setup = *in.message;
    data_.voice = setup.is_voice_setup();
    if (needs_admission() && !call_route::by_gatekeeper(signaling_, data_))
        return refuse();
    if (!setup.decode(data_, settings().layout(), trace))
        return refuse();
    identify_caller();

    const h323_media_message& media = setup.element().media;
    if (data_.voice) {
        peer_media_.offer =
            faststart_to_channels(media, {settings().h235_key(), data_.credentials.key},
                                  signaling_.provider().options().h245_trace);
        peer_media_.note(media);
        setup.media = peer_media_.offer;
        setup.media.channel = -1;
    }
    if (!reserve_srtp(setup.media))
        return refuse();
    must_be_admitted_ = needs_admission() && !signaling_.ras()->is_pregranted();
    offer_setup(setup);
    return h323_call_state::call_present;
}

void h323_call::identify_caller() {
    h323_ras* gatekeeper = signaling_.provider().gatekeeper();
    if (settings().type != voip_type::registrar || !gatekeeper)
        return;
    if (auto caller = gatekeeper->client_for_call(signaling_, data_.call_id, *connection_)) {
        data_.endpoint = caller->reference;
        data_.own_peer = caller->own_make;
        data_.credentials = std::move(caller->credentials);
    }
}

void h323_call::offer_setup(received_message& setup) {
    sig_event_setup offer = setup.setup();
    const transport_address own = connection_->local_end();
    offer.addr = own.ip;
    offer.port = own.port;
    offer.addr2 = peer_.ip;
    offer.port2 = peer_.port;
    offer.reference = data_.endpoint;
    offer.conf_id = data_.conference_id;
    offer.call_id = data_.call_id;
    data_.calling = offer.cgpn;
    data_.called = offer.cdpn;
    data_.calling_name = offer.source_email;
    data_.called_name = offer.dest_email;
    offers_.offer(offer);
}

// ---- The answers of the call logic

// SIG_CALL_PROC, SIG_PROGRESS, SIG_ALERT or SIG_CONN, in its own message. A call that is still
// being dialled is connected without an admission.
h323_call_state h323_call::answer(call_input& in) {
    if (start_channel_for(in))
        return defer(in);
    const bool admit_first =
        in.is<sig_event_alert>() ||
        (in.is<sig_event_conn>() && state_ != h323_call_state::overlap_receiving);
    if (admit_first && std::exchange(must_be_admitted_, false)) {
        send_arq();
        return defer(in, h323_call_state::incoming_admission);
    }
    if (in.is<sig_event_call_proc>()) {
        send_.call_proceeding(in.e);
        return h323_call_state::incoming_proceeding;
    }
    if (in.is<sig_event_alert>()) {
        send_.alerting(in.e);
        return h323_call_state::call_received;
    }
    if (in.is<sig_event_conn>()) {
        send_.connect(in.e);
        return deliver(sig_event_conn_ack{}, h323_call_state::active);
    }
    send_.progress(in.e);
    if (state_ != h323_call_state::call_received)
        timer_.stop();
    return state_;
}

h323_call_state h323_call::send_media(call_input& in) {
    if (state_ != h323_call_state::active && start_channel_for(in))
        return defer(in);
    send_.media_facility(in.e);
    return state_;
}

// ---- States

h323_call::row h323_call::in_call_present(call_input& in) {
    if (in.is<sig_event_setup_ack>()) {
        send_.setup_acknowledge(in.e);
        return h323_call_state::overlap_receiving;
    }
    if (in.is<sig_event_call_proc, sig_event_alert, sig_event_conn>())
        return answer(in);
    if (in.is<sig_event_channels>())
        return send_media(in);
    if (in.is<sig_event_facility>())
        return defer(in);
    if (in.is(q931_type::facility))
        return on_facility(in);
    if (in.is(q931_type::setup))
        return state_;
    if (in.is_release())
        return release(in);
    if (const row next = peer_clears(in))
        return next;
    return status(in);
}

h323_call::row h323_call::in_overlap_receiving(call_input& in) {
    if (in.is<sig_event_call_proc>())
        return answer(in);
    if (in.is<sig_event_facility>()) {
        send_.facility(in.e);
        timer_.stop();
        return state_;
    }
    if (in.is(q931_type::information) && timer_.running())
        start_timer();
    if (in.is(q931_type::release_complete)) {
        store_release(in);
        return end_media();
    }
    if (in.is<sig_event_ll_disc>())
        return {};
    if (!in.is<sig_event_timeout>())
        return in_incoming_proceeding(in);
    data_.set_cause(cause_invalid_number);
    return release_by_itself();
}

h323_call::row h323_call::in_incoming_proceeding(call_input& in) {
    return in.is<sig_event_alert>() ? answer(in) : in_call_received(in);
}

h323_call::row h323_call::in_call_received(call_input& in) {
    if (in.is<sig_event_progress, sig_event_conn>())
        return answer(in);
    if (in.is<sig_event_channels, sig_event_call_proc, sig_event_alert>())
        return send_media(in);
    if (in.is(q931_type::setup))
        return state_;
    return during_call(in);
}

h323_call::row h323_call::in_incoming_admission(call_input& in) {
    if (in.is<sig_event_channels>())
        start_channel_for(in);
    if (in.is<sig_event_channels, sig_event_info, sig_event_alert, sig_event_conn,
              sig_event_facility>() ||
        in.is_release())
        return defer(in);
    if (in.is<sig_event_acf>()) {
        drop_ras_request();
        return h323_call_state::call_present;
    }
    if (in.is(q931_type::facility))
        return on_facility(in);
    if (in.is(q931_type::release_complete) || in.is<sig_event_ll_disc>())
        return on_peer_release(in);
    if (in.is<sig_event_timeout>() && repeat_ras_request())
        return state_;
    if (!in.is<sig_event_timeout, sig_event_arj, sig_event_arj_incomplete,
               sig_event_arj_not_registered>())
        return {};
    send_.release_complete(own_cause(cause_channel_unavailable));
    return fail(cause_channel_unavailable);
}

} // namespace tarv_os
