#include "common/protocol/sip/call/sip_control_call.h"

#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/subscription/sip_subscription.h"

namespace tarv_os {

sip_call& offer_control_call(sip_client& client, sip_signaling& sig_app, sip_control_offer offer) {
    sip_call& call = sip_call::create_incoming(sig_app, offer.route);
    if (offer.fty_type || !offer.facilities.empty())
        call.service.begin(offer.fty_type ? offer.fty_type : offer.facilities.front().number());
    call.parties.begin(
        {.number = offer.calling.number, .id = offer.calling.name, .restricted = offer.anonymous},
        {.number = offer.called.number, .id = offer.called.name});
    call.service.answer_later(offer.pending);
    if (offer.subscription)
        offer.subscription->link(call);
    client.calls.bind_control(call);

    call.process_net_event(sig_event_setup{
        .bc = call.bearer_capability(),
        .cgpn = offer.calling.number,
        .cdpn = offer.called.number,
        .sending_complete = offer.sending_complete,
        .source_email = offer.calling.name,
        .dest_email = offer.called.name,
        .facilities = event_to_packet(std::move(offer.facilities)),
        .reference = client.registration.handle(),
    });
    return call;
}

void offer_control_call(sip_signaling& sig_app, sip_control_offer offer) {
    sip_client& owner = sig_app.port()->endpoints.make({.aor = "no-uri"});
    owner.serve_at(&sig_app);
    offer.route = sip_route_kind::registrar;
    offer_control_call(owner, sig_app, std::move(offer));
}

void connect_control_call(sip_call& call, event facility) {
    if (call.state() != sip_call_state::waiting)
        return;
    sig_event_conn conn{.media = sip_selected_media()};
    if (facility)
        conn.facilities.add(event_to_packet(std::move(facility)));
    call.process_net_event(std::move(conn));
}

} // namespace tarv_os
