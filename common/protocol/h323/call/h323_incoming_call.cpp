#include "common/protocol/h323/call/h323_incoming_call.h"

#include "common/protocol/h323/call/call_route.h"
#include "common/protocol/h323/gatekeeper/h323_ras.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/ras/ras_endpoint.h"

namespace tarv_os {

constexpr uint8_t cause_invalid_call_reference = 81;

h323_call::verdict h323_incoming_call::step(call_input& in) {
    using enum h323_call_state;
    using c = h323_incoming_call;
    static constexpr state_row<c> rows[] = {
        {null, &c::in_null},
        {call_present, &c::in_call_present},
        {overlap_receiving, &c::in_overlap_receiving},
        {incoming_proceeding, &c::in_incoming_proceeding},
        {call_received, &c::in_call_received},
        {incoming_admission, &c::in_incoming_admission},
    };
    const verdict next = look_up(rows, in);
    return next ? next : h323_basic_call::step(in);
}

// ---- The SETUP

h323_call::verdict h323_incoming_call::in_null(call_input& in) {
    if (in.is(q931_type::setup))
        return on_setup(*in.message);
    if (in.is(q931_type::facility))
        signaling().deliver_facility(*connection().get(), in.message->facility());
    else if (!in.is(q931_type::release_complete))
        messages().release_complete(cause_ie::of(cause_invalid_call_reference));
    return h323_call_state::null;
}

h323_call_state h323_incoming_call::on_setup(received_message& setup) {
    const auto refuse = [&] {
        data().set_cause(cause_no_circuit);
        messages().release_complete(data().release.cause);
        return h323_call_state::null;
    };
    data().has_media = setup.is_voice_setup();
    if (settings().registers() && !call_route::by_gatekeeper(signaling(), data()))
        return refuse();
    if (!setup.decode(data(), settings().layout(), trace))
        return refuse();
    if (settings().registers() &&
        !signaling().ras()->accept_call(*connection().get(), setup.proof(data().credentials.key)))
        return refuse();
    identify_caller(setup);

    const h323_media_message& media = setup.element().media;
    if (data().has_media) {
        h323_peer_media& peer = channel().peer_media();
        peer.offer = faststart_to_channels(media, {settings().h235_key(), data().credentials.key},
                                           signaling().provider().options().h245_trace);
        peer.update(media);
        peer.rings = true;
        setup.media = peer.offer;
        setup.media.channel = any_channel;
    }
    if (!channel().reserve_srtp(setup.media))
        return refuse();
    must_be_admitted_ = settings().registers() && !signaling().ras()->is_pregranted();
    offer_setup(setup);
    return h323_call_state::call_present;
}

void h323_incoming_call::identify_caller(const received_message& setup) {
    h323_ras* gatekeeper = signaling().provider().gatekeeper();
    if (settings().type != voip_type::registrar || !gatekeeper)
        return;
    const auto signature = [&](byte_view key) { return setup.proof(key); };
    if (auto caller = gatekeeper->calls().caller(signaling(), data().call_id, *connection().get(),
                                                 signature)) {
        data().endpoint = caller->reference;
        data().same_vendor = caller->same_vendor;
        data().credentials = std::move(caller->credentials);
    }
}

void h323_incoming_call::offer_setup(received_message& setup) {
    sig_event_setup offer = setup.setup();
    const transport_address own = connection().get()->local_end();
    const transport_address& peer = connection().get()->peer();
    offer.addr = own.ip;
    offer.port = own.port;
    offer.addr2 = peer.ip;
    offer.port2 = peer.port;
    offer.reference = data().endpoint;
    offer.conf_id = data().conference_id;
    offer.call_id = data().call_id;
    data().calling = offer.cgpn;
    data().called = offer.cdpn;
    data().calling_name = offer.source_email;
    data().called_name = offer.dest_email;
    recipient().offer(offer);
}

// ---- Answers of the call layer

// Sends SIG_CALL_PROC, SIG_PROGRESS, SIG_ALERT or SIG_CONN as the matching message. During overlap
// receiving, SIG_CONN needs no admission.
h323_call_state h323_incoming_call::answer(call_input& in) {
    if (start_channel_for(in))
        return defer(in);
    const bool admit_first =
        in.is<sig_event_alert>() ||
        (in.is<sig_event_conn>() && state() != h323_call_state::overlap_receiving);
    if (admit_first && must_be_admitted_) {
        must_be_admitted_ = false;
        admission().send_arq();
        return defer(in, h323_call_state::incoming_admission);
    }
    if (in.is<sig_event_call_proc>()) {
        messages().call_proceeding(in.e);
        return h323_call_state::incoming_proceeding;
    }
    if (in.is<sig_event_alert>()) {
        messages().alerting(in.e);
        return h323_call_state::call_received;
    }
    if (in.is<sig_event_conn>()) {
        channel().peer_media().rings = false;
        if (messages().connect(in.e))
            return deliver(sig_event_conn_ack{}, h323_call_state::active);
        data().set_cause(cause_channel_unavailable); // otherwise the caller would wait forever
        return release_by_itself();
    }
    messages().progress(in.e);
    if (state() != h323_call_state::call_received)
        stop_timer();
    return state();
}

// ---- States

h323_call::verdict h323_incoming_call::in_call_present(call_input& in) {
    if (in.is<sig_event_setup_ack>()) {
        messages().setup_acknowledge(in.e);
        return h323_call_state::overlap_receiving;
    }
    if (in.is<sig_event_call_proc, sig_event_alert, sig_event_conn>())
        return answer(in);
    if (in.is<sig_event_progress>()) { // PROGRESS can't be the first answer to a SETUP
        messages().call_proceeding({});
        return defer(in, h323_call_state::incoming_proceeding);
    }
    if (in.is<sig_event_channels>())
        return send_media(in);
    if (in.is<sig_event_facility>())
        return defer(in);
    if (in.is(q931_type::facility))
        return on_facility(in);
    if (in.is(q931_type::setup))
        return state();
    if (in.is_release())
        return release(in);
    if (const verdict next = peer_clears(in))
        return next;
    return status(in);
}

h323_call::verdict h323_incoming_call::in_overlap_receiving(call_input& in) {
    if (in.is<sig_event_call_proc>())
        return answer(in);
    if (in.is<sig_event_facility>()) {
        messages().facility(in.e);
        stop_timer();
        return state();
    }
    if (in.is(q931_type::information))
        prolong_timer();
    if (in.is(q931_type::release_complete)) {
        store_release(in);
        return end_media();
    }
    if (in.is<sig_event_ll_disc>())
        return {};
    if (!in.is<sig_event_timeout>())
        return in_incoming_proceeding(in);
    data().set_cause(cause_invalid_number);
    return release_by_itself();
}

h323_call::verdict h323_incoming_call::in_incoming_proceeding(call_input& in) {
    return in.is<sig_event_alert>() ? answer(in) : in_call_received(in);
}

h323_call::verdict h323_incoming_call::in_call_received(call_input& in) {
    if (in.is<sig_event_progress, sig_event_conn>())
        return answer(in);
    if (in.is<sig_event_channels, sig_event_call_proc, sig_event_alert>())
        return send_media(in);
    if (in.is(q931_type::setup))
        return state();
    return during_call(in);
}

h323_call::verdict h323_incoming_call::in_incoming_admission(call_input& in) {
    // SIG_CHANNELS doesn't start the channel yet. Otherwise the ALERTING, which is sent first,
    // would refuse the caller's fast start.
    if (in.is<sig_event_channels, sig_event_info, sig_event_progress, sig_event_alert,
              sig_event_conn, sig_event_facility>() ||
        in.is_release())
        return defer(in);
    if (in.is<sig_event_acf>()) {
        admission().confirmed();
        return h323_call_state::call_present;
    }
    if (in.is(q931_type::facility))
        return on_facility(in);
    if (in.is(q931_type::release_complete) || in.is<sig_event_ll_disc>())
        return on_peer_release(in);
    if (in.is<sig_event_timeout>() && repeat_request())
        return state();
    if (!in.is<sig_event_timeout, sig_event_arj, sig_event_arj_incomplete,
               sig_event_arj_not_registered>())
        return {};
    messages().release_complete(own_cause(cause_channel_unavailable));
    return fail(cause_channel_unavailable);
}

} // namespace tarv_os
