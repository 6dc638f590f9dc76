// Remote call control: requests received in a REFER.
#include "common/protocol/sip/body/sip_remotecc.h"
#include "common/protocol/sip/call/sip_control_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/interface/sip_request_filter.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

// Returns none if the call layer doesn't support this kind of request.
static event facility_of(const cisco_remotecc_request& request, const sip_call* call) {
    using facility = fty_event_cisco_remotecc_request;
    using namespace remotecc_facility;
    switch (request.kind) {
    case remotecc_kind::play_tone:
        return facility{play_tone, request.play_tone.tone_type, request.play_tone.direction};
    case remotecc_kind::initiate_call:
        return facility{initiate_call, request.initiate_call.dial_string,
                        request.initiate_call.global_call_id, request.initiate_call.line_number};
    case remotecc_kind::softkey_event:
        return facility{soft_key, request.softkey.event, request.softkey.user_data,
                        request.softkey.line_number, request.softkey.softkey_id};
    case remotecc_kind::hold_retrieve:
        if (call && call->state() == sip_call_state::holding)
            return fty_event_tarvelonics_remote_control{};
        return facility{hold_retrieve};
    case remotecc_kind::hold_reversion:
        return facility{.kind = hold_reversion, .number1 = request.revert_interval};
    case remotecc_kind::data_passthrough:
        return facility{data_passthrough};
    case remotecc_kind::status_line_update:
        return facility{status_line, request.status_line.action, request.status_line.status_text,
                        request.status_line.display_timeout, request.status_line.priority};
    case remotecc_kind::cfwd_all_update:
        return facility{.kind = forward_all,
                        .text2 = request.forward_all.address,
                        .number1 = request.forward_all.line_number,
                        .number2 = request.forward_all.to_voicemail};
    case remotecc_kind::hlog_update:
        return facility{.kind = hunt_group_login, .number1 = request.on};
    case remotecc_kind::none:
    case remotecc_kind::bulk_register:
    case remotecc_kind::bulk_update:
    case remotecc_kind::options_indication:
    case remotecc_kind::privacy:
    case remotecc_kind::dnd_update:
        break;
    }
    return {};
}

// Searches twice, because some call managers exchange local and remote tag.
static sip_call* call_named_by(const sip_signaling& sig_app, const remotecc_dialog& dialog) {
    const sip_dialog_key given{dialog.call_id, dialog.remote_tag, dialog.local_tag};
    for (const sip_dialog_key& key : {given, given.swapped()}) {
        if (sip_call* call = sig_app.find_call_by_call_id(key))
            return call;
        if (sip_call* call = sig_app.find_call_by_call_id({key.call_id, key.remote_tag}))
            return call;
    }
    return nullptr;
}

static void run_remote_control(sip_client& client, const SIPMessage& refer) {
    constexpr size_t name_limit = 256;
    cisco_remotecc_request request;
    request.decode(refer.get_body_part(sip_content_type::cisco_remotecc_request));
    sip_signaling& sig_app = *client.sig_app;
    sip_call* call = call_named_by(sig_app, request.dialog);
    event facility = facility_of(request, call);
    if (!facility)
        return;
    if (call)
        return call->report_facility(std::move(facility));

    sip_control_offer offer{
        .route = sig_app.registrations.up() ? sip_route_kind::registrar
                                            : sip_route_kind::registered_client,
        .called = SIP_URI(refer.request_uri()).get_number({.name_limit = name_limit})};
    offer.facilities.push_back(std::move(facility));
    offer_control_call(client, sig_app, std::move(offer));
}

void sip_client::recv_cisco_remotecc(sip_tas& tas, SIPMessage& request) {
    note_function("recv_cisco_remotecc");
    if (!admission.find_interface(tas, request)) {
        note_function("recv_cisco_remotecc", "No sig_app assigned.");
        tas.xmit_reject(403);
    } else if (sip_bypasses_server(*sig_app, tas.source_addr())) {
        tas.xmit_reject(403);
    } else if (admission.require_credentials(tas, request)) {
        run_remote_control(*this, request);
        tas.xmit_response(200);
    }
    unregister_if_unused();
}

} // namespace tarv_os
