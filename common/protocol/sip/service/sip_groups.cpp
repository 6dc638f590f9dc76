#include "common/protocol/sip/service/sip_groups.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/endpoint/sip_inbound_subscription.h"

namespace tarv_os {

static void notify_group_indication(const sip_client& client, const sip_call& call,
                                    sip_gpi_ctx& entry) {
    if (entry.local.number.digits().empty() && !entry.local.name)
        entry.local = {call.parties.called().number, call.parties.called().id};
    sip_inbound_subscription* const subscription = call.inbound_subscription();
    if (!subscription || &subscription->client != &client)
        return;
    subscription->notify(
        SIP_Body::of(sip_content_type::dialog_info,
                     entry.encode_dialog_info(subscription->next_document_version(),
                                              subscription->resource(), client.domain)));
}

void sip_indicate_group_call(sip_call& call, const fty_event_cp_group_indication_on& on) {
    sip_client& client = *call.client();
    client.note_function("send_group_indication", "on=%x off=%x ...", 1, 0);
    sip_gpi_ctx& entry = call.service.indicate(on.call_id);
    entry.recipient = on.inbound_call;
    entry.park_position = static_cast<int32_t>(on.park_position);
    entry.call_state = static_cast<int32_t>(on.sig_call_state);
    entry.call_type = static_cast<int32_t>(on.call_type);
    entry.local = on.parked_to_alerting;
    entry.remote = on.parked_calling;
    notify_group_indication(client, call, entry);
}

void sip_indicate_group_call(sip_call& call, const fty_event_cp_group_indication_off& off) {
    sip_client& client = *call.client();
    client.note_function("send_group_indication", "on=%x off=%x ...", 0, 1);
    sip_gpi_ctx& entry = call.service.indicate(off.call_id);
    entry.call_state = 0;
    notify_group_indication(client, call, entry);
    call.service.stop_indicating(off.call_id);
}

} // namespace tarv_os
