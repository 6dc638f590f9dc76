#include "common/voip/fty_event.h"

#include "test/events/voip_values.h"

namespace tarv_os {

static const plain_forms<fty_event_ct_identify, fty_event_ct_identify_result,
                         fty_event_ct_setup_result, fty_event_ct_complete, fty_event_diverting_leg1,
                         fty_event_hold_notify, fty_event_retrieve_notify, fty_event_remote_hold,
                         fty_event_remote_hold_result, fty_event_cp_pick_req, fty_event_cp_pick_exe,
                         fty_event_cp_pick_notify, fty_event_call_waiting, fty_event_mwi_deactivate,
                         fty_event_name_identification, fty_event_presence_subscribe,
                         fty_event_dialog_info_subscribe, fty_event_im_setup, fty_event_forked>
    fty_forms;

// ---- Transfer and diversion

static const script_form fty_ct_initiate([](fty_event_ct_initiate& e, script_fields& f) {
    f("id", e.id);
    f("cdpn", e.rerouting);
    f("email", e.name);
    f("addr", e.addr);
    f("port", e.port);
});

static const script_form fty_ct_initiate_result([](fty_event_ct_initiate_result& e,
                                                   script_fields& f) {
    f("error", e.error);
    f("cause", e.cause);
});

static const script_form fty_ct_setup([](fty_event_ct_setup& e, script_fields& f) {
    f("id", e.id);
    f("cdpn", e.transferring);
    f("email", e.name);
});

static const script_form fty_diversion_activate([](fty_event_diversion_activate& e,
                                                   script_fields& f) {
    f("procedure", e.procedure, as::flags | as::not_compared);
    f("diverted_to", e.diverted_to, as::not_compared);
    f("served", e.served, as::not_compared);
    f("activating", e.activating, as::not_compared);
});

static const script_form fty_diversion_activate_result([](fty_event_diversion_activate_result& e,
                                                          script_fields& f) {
    f("procedure", e.procedure, as::flags);
    f("error", e.error, as::flags);
});

static const script_form fty_diverting_leg2([](fty_event_diverting_leg2& e, script_fields& f) {
    f("counter", e.counter, as::flags);
    f("reason", e.reason, as::flags);
    f("original_reason", e.original_reason, as::flags);
});

// ---- Pickup groups and message waiting

static const script_form fty_cp_group_indication_on([](fty_event_cp_group_indication_on& e,
                                                       script_fields& f) {
    f("callIdentifier", e.call_id);
    f("call_type", e.call_type, as::flags);
    f("member", e.member);
    f("parked_calling", e.parked_calling);
    f("parked_to_alerting", e.parked_to_alerting);
    f("parked_to_alerting_ext", e.parked_to_alerting_ext);
    f("park_position", e.park_position);
    f("inbound_call", e.inbound_call);
    f("sig_call_state", e.sig_call_state, as::flags);
    f("duration", e.duration);
});

static const script_form fty_cp_group_indication_off([](fty_event_cp_group_indication_off& e,
                                                        script_fields& f) {
    f("callIdentifier", e.call_id);
    f("member", e.member);
});

static const script_form fty_mwi_activate([](fty_event_mwi_activate& e, script_fields& f) {
    f("number", e.number);
});

// ---- Presence, messages and monitoring

static void presence_fields(script_fields& f, auto& e) {
    f("status", e.status, as::flags);
    f("activity", e.activity, as::flags);
    f("note", e.note);
    f("contact", e.contact);
}

static const script_form fty_presence_publish([](fty_event_presence_publish& e, script_fields& f) {
    presence_fields(f, e);
});

static const script_form fty_presence_notify([](fty_event_presence_notify& e, script_fields& f) {
    presence_fields(f, e);
});

static const script_form fty_im_message([](fty_event_im_message& e, script_fields& f) {
    f("sender", e.sender);
    f("subject", e.subject);
    f("participants", e.participants);
    const text sent = e.message;
    f("data", e.message, as::compared_apart);
    f.compare("data", sent.view() == e.message.view()); // a missing message equals an empty one
    f("typing", e.typing);
    f("more", e.more);
});

static const script_form fty_monitor_allow([](fty_event_monitor_allow& e, script_fields& f) {
    f("flags", e.flags);
});

static const script_form fty_monitor_group([](fty_event_monitor_group& e, script_fields& f) {
    f("group", e.group);
});

static const script_form fty_remote_control([](fty_event_tarvelonics_remote_control& e,
                                               script_fields& f) {
    f("control", e.control, as::flags);
    f("digit", e.digit);
});

} // namespace tarv_os
