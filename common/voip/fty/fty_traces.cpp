// Traces of the facility events that show more than their name.
#include "common/voip/fty_event.h"

namespace tarv_os {

void fty_event_ct_identify_result::trace(trace_text& out) const {
    out.print("FTY_CT_IDENTIFY_RESULT id=%x", id);
}

void fty_event_ct_initiate::trace(trace_text& out) const {
    out.print("FTY_CT_INITIATE id=%x", id);
}

void fty_event_ct_initiate_result::trace(trace_text& out) const {
    out.print("FTY_CT_INITIATE_RESULT err=%u", error);
}

void fty_event_ct_setup::trace(trace_text& out) const {
    out.print("FTY_CT_SETUP id=%x", id);
}

void fty_event_diversion_callreroute_result::trace(trace_text& out) const {
    out.print("FTY_DIVERSION_CALLREROUTE_RESULT err=%u", error);
}

void fty_event_remote_hold_result::trace(trace_text& out) const {
    out.print("FTY_REMOTE_HOLD_RESULT err=%u", error);
}

void fty_event_remote_retrieve_result::trace(trace_text& out) const {
    out.print("FTY_REMOTE_RETRIEVE_RESULT err=%u", error);
}

void fty_event_mwi_activate::trace(trace_text& out) const {
    out.print("FTY_MWI_ACTIVATE number=%u", number);
}

void fty_event_ci_request::trace(trace_text& out) const {
    out.print("FTY_CI_REQUEST type=%u level=%u", kind, level);
}

void fty_event_ci_result::trace(trace_text& out) const {
    out.print("FTY_CI_RESULT error=%u", error);
}

void fty_event_ci_notify::trace(trace_text& out) const {
    out.print("FTY_CI_NOTIFY status=%u", status);
}

void fty_event_ci_get_pl_result::trace(trace_text& out) const {
    out.print("FTY_CI_GET_PL_RESULT level=%u", level);
}

void fty_event_presence_subscribe::trace(trace_text& out) const {
    out.print("FTY_PRESENCE_SUBSCRIBE%s", eventlist ? " eventlist" : "");
}

void fty_event_presence_notify::trace(trace_text& out) const {
    out.print("FTY_PRESENCE_NOTIFY%s", dnd ? " (dnd)" : "");
}

void fty_event_im_message::trace(trace_text& out) const {
    out.print("FTY_IM_MESSAGE type=%i,more=%i", kind, more);
}

void fty_event_monitor_allow::trace(trace_text& out) const {
    out.print("FTY_MONITOR_ALLOW(%x)", flags);
}

void fty_event_mcid_result::trace(trace_text& out) const {
    out.print("FTY_MCID_RESULT error=%u", error);
}

void fty_event_tarvelonics_handover_result::trace(trace_text& out) const {
    out.print("FTY_TARVELONICS_HANDOVER_RESULT %x", error);
}

void fty_event_tarvelonics_location::trace(trace_text& out) const {
    out.print("FTY_TARVELONICS_LOCATION %s", location);
}

void fty_event_tarvelonics_message::trace(trace_text& out) const {
    out.print("FTY_TARVELONICS_MESSAGE type=%i,prio=%i", kind, priority);
}

void fty_event_tarvelonics_waiting_call::trace(trace_text& out) const {
    out.print("FTY_TARVELONICS_WAITING_CALL(%u,%u)", call_id, state);
}

void fty_event_q950_ect_linkid_request_result::trace(trace_text& out) const {
    out.print("FTY_Q950_ECT_LINKIDREQUEST_RESULT err=%u id=%x", error, link_id);
}

void fty_event_cisco_remotecc_request::trace(trace_text& out) const {
    out.print("FTY_CISCO_REMOTECC_REQUEST(%u)", kind);
}

void fty_event_cisco_remotecc_response::trace(trace_text& out) const {
    out.print("FTY_CISCO_REMOTECC_RESPONSE(%u)", value);
}

void fty_event_interception_check::trace(trace_text& out) const {
    out.print("FTY_INTERCEPTION_CHECK e164=%s", e164);
}

void fty_event_interception_activate::trace(trace_text& out) const {
    out.print("FTY_INTERCEPTION_ACTIVATE e164=%s", e164);
    if (code)
        out.print(" code=0x%x td=%s", code, info);
    else
        out.print(" txt=%s", info);
}

void fty_event_interception_activate_result::trace(trace_text& out) const {
    out.print("FTY_INTERCEPTION_ACTIVATE_RESULT err=0x%x", error);
}

void fty_event_interception_deactivate::trace(trace_text& out) const {
    out.print("FTY_INTERCEPTION_DEACTIVATE e164=%s", e164);
}

void fty_event_interception_deactivate_result::trace(trace_text& out) const {
    out.print("FTY_INTERCEPTION_DEACTIVATE_RESULT err=0x%x", error);
}

} // namespace tarv_os
