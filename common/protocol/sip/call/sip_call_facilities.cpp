// Updates the parties and the state of a call from the call layer's facilities.
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_address.h"
#include "common/protocol/sip/call/sip_soft_key.h"

namespace tarv_os {

static void on_transfer_complete(sip_call& call, const fty_event_ct_complete& complete) {
    const fty_party& party = complete.redirection;
    const bool nobody = party.number.digits().empty() && !party.name;
    call.parties.replace_own({.number = party.number,
                              .name = complete.redirection_info,
                              .id = party.name,
                              .restricted = party.number.is_restricted() || nobody});
    call.note_function("recv_facility", "FTY_CT_COMPLETE clir=%x ...",
                       call.parties.own().restricted);
}

static void on_diversion(sip_call& call, const party_number& number) {
    call.note_function("recv_facility", "FTY_DIVERTING_LEG1/LEG3 - pn=%n ...", number);
    call.parties.divert_to(number);
}

static void save_name_identification(sip_call& call, const fty_event_name_identification& given) {
    call.note_function("save_name_identification");
    call.parties.name_own(given.name.empty() ? given.name_ucs2 : ucs2_text::from_utf8(given.name));
}

static void on_completion_result(sip_call& call, const fty_event_cc_request_result& result) {
    call.note_function("recv_facility", "FTY_CC_REQUEST_RESULT - %s ...",
                       result.error ? "failed" : "accepted");
    if (result.error)
        call.process_net_event(sig_event_rel{.cause = cause_ie::of(cause_normal)});
}

static void on_app_facility(sip_call& call, const event& facility) {
    if (const auto* complete = facility.as<fty_event_ct_complete>()) {
        on_transfer_complete(call, *complete);
    } else if (const auto* leg1 = facility.as<fty_event_diverting_leg1>()) {
        if (leg1->subscription_option != diversion_notice::without_number)
            on_diversion(call, leg1->nominated.number);
    } else if (const auto* leg3 = facility.as<fty_event_diverting_leg3>()) {
        if (leg3->presentation_allowed)
            on_diversion(call, leg3->redirection.number);
    } else if (facility.is<fty_event_remote_hold_result>()) {
        if (call.state() == sip_call_state::connected)
            call.change_state(sip_call_state::suspended);
    } else if (facility.is<fty_event_remote_retrieve_result>()) {
        if (call.state() == sip_call_state::suspended)
            call.change_state(sip_call_state::connected);
    } else if (const auto* name = facility.as<fty_event_name_identification>()) {
        if (!name->restricted)
            save_name_identification(call, *name);
    } else if (const auto* result = facility.as<fty_event_cc_request_result>()) {
        on_completion_result(call, *result);
    } else if (const auto* key = facility.as<fty_event_cisco_remotecc_request>()) {
        // If the call has no endpoint yet, it is a control call, whose setup sends the key.
        if (sip_is_soft_key(*key) && call.client())
            sip_send_soft_key(call.sig_app, &call, *key);
    }
}

void sip_call::recv_facility(const std::vector<event>& facilities) {
    if (facilities.empty())
        return;
    const auto names_party = [](const event& e) { return e.is<fty_event_name_identification>(); };
    for (const event& facility : facilities) {
        announces_call_waiting_ |= facility.is<fty_event_call_waiting>();
        if (!names_party(facility))
            on_app_facility(*this, facility);
    }
    // Names come last: an application that places a call puts its own name into FTY_CT_COMPLETE.
    for (const event& facility : facilities | std::views::filter(names_party))
        on_app_facility(*this, facility);
    sip_init_identity(*this);
}

} // namespace tarv_os
