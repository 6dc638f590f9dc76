#include "common/protocol/sip/service/sip_waiting_messages.h"

#include "common/protocol/sip/body/sip_message_summary.h"
#include "common/protocol/sip/call/sip_control_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/subscription/sip_outbound_subscription.h"

namespace tarv_os {

static void offer_message_summary(sip_signaling& sig_app, sip_client* sender, str::view body,
                                  const sig_party& centre, const sig_party& served) {
    constexpr uint16_t speech = 1;
    const std::optional<message_summary> summary = message_summary_decode(body);
    if (!summary || sig_app.lifecycle.stop_postponed())
        return;

    sip_control_offer offer{
        .calling = centre, .called = served, .fty_type = fty_event_mwi_activate::type.number};
    const uint32_t count = std::min<uint32_t>(summary->new_messages.value_or(1), UINT16_MAX);
    if (summary->waiting)
        offer.facilities.emplace_back(
            fty_event_mwi_activate{.served_user = served,
                                   .message_centre = centre,
                                   .basic_service = speech,
                                   .number = static_cast<uint16_t>(count)});
    else
        offer.facilities.emplace_back(fty_event_mwi_deactivate{
            .served_user = served, .message_centre = centre, .basic_service = speech});

    if (sender)
        offer_control_call(*sender, sig_app, std::move(offer));
    else
        offer_control_call(sig_app, std::move(offer));
}

void sip_recv_message_summary(sip_signaling& sig_app, sip_outbound_subscription& subscription,
                              const text& body) {
    sig_app.note("sip_signaling::recv_message_summary() sub=%x client=%x ...",
                 mem_stamp(&subscription), 0);
    subscription.keep_summary(body);
    offer_message_summary(sig_app, nullptr, body, subscription.message_centre,
                          subscription.served_user);
}

void sip_recv_message_summary(sip_signaling& sig_app, sip_client* sender, str::view body,
                              const SIPMessage& notify) {
    sig_app.note("sip_signaling::recv_message_summary() sub=%x client=%x ...", 0,
                 sender ? mem_stamp(sender) : 0);
    const auto party_in = [&](sip_header row) {
        constexpr sip_number_options limits{.size = sip_control_number_size, .name_limit = 128};
        return SIP_URI(notify.header(row)).get_number(limits);
    };
    offer_message_summary(sig_app, sender, body, party_in(sip_header::from),
                          party_in(sip_header::to));
}

} // namespace tarv_os
