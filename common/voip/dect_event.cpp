#include "common/voip/dect_event.h"

#include "common/os/hidden_password.h"

namespace tarv_os {

void sig_event_dect_add::trace(trace_text& out) const {
    out.print("SIG_DECT_ADD(ref=0x%x,ipei=%s,dsp=\"%s\",pin=%s,subs_len=%u,cki=\"%s\",ciph_len=%u,"
              "mcid=\"%s\",e164=%s,dev mm support=%u%s%s%s)",
              ref, ipei, display, pin.empty() ? "" : hidden_password, subscription.length, cki,
              cipher_key.length, mcid, e164, dev_mm_support, anonymous ? ",anonymous" : "",
              user_assigned ? ",user-assigned" : "", unknown ? ",unknown" : "");
}

void sig_event_dect_mcid_update::trace(trace_text& out) const {
    out.print("SIG_DECT_MCID_UPDATE(ref=0x%x,mcid=\"%s\")", ref, mcid.c_str());
}

void sig_event_dect_ciph::trace(trace_text& out) const {
    out.print("SIG_DECT_CIPH(ipei=%s,cki=\"%s\",ciph_len=%u)", ipei, cki, cipher_key.length);
}

void sig_event_dect_ciph_update::trace(trace_text& out) const {
    out.print("SIG_DECT_CIPH_UPDATE(ref=0x%x,ipei=%s,cki=\"%s\",ciph_len=%u)", ref, ipei, cki,
              cipher_key.length);
}

void sig_event_dect_add_ack::trace(trace_text& out) const {
    out.print("SIG_DECT_ADD_ACK(dsp=\"%s\")", display);
}

void sig_event_dect_del::trace(trace_text& out) const {
    out.print("SIG_DECT_DEL(ref=0x%x)", ref);
}

void sig_event_dect_del_ack::trace(trace_text& out) const {
    out.print("SIG_DECT_DEL_ACK(ref=0x%x)", ref);
}

void sig_event_dect_req::trace(trace_text& out) const {
    out.print("SIG_DECT_REQ(ipei=%s,ar_request=%u,ck_request=%u)", ipei, ar_request, ck_request);
}

void sig_event_dect_req_reject::trace(trace_text& out) const {
    out.print("SIG_DECT_REQ_REJECT(ipei=%s)", ipei);
}

void sig_event_dect_subscription::trace(trace_text& out) const {
    out.print("SIG_DECT_SUBSCRIPTION(ipei=%s,subs_len=%u,cki=\"%s\",cipher_key_len=%u)", ipei,
              subscription.length, cki, cipher_key.length);
}

void sig_event_dect_config_radio::trace(trace_text& out) const {
    out.print(
        "SIG_DECT_CONFIG_RADIO(sys-id=%s,radio-id=%u,slave=%x,master=%u,alt-master=%u,power=%u)",
        sys_id, radio_id, slave, master, alt_master, power);
}

void sig_event_dect_aux_master_up::trace(trace_text& out) const {
    out.print("SIG_DECT_AUX_MASTER_UP(ref=0x%x)", ref);
}

void sig_event_dect_aux_master_down::trace(trace_text& out) const {
    out.print("SIG_DECT_AUX_MASTER_DOWN(ref=0x%x)", ref);
}

void sig_event_dect_location_update::trace(trace_text& out) const {
    out.print("SIG_DECT_LOCATION_UPDATE(dsp_cap=%u,no_of_lines=%u,char_per_line=%u,cntl_codes=0x%x,"
              "esc=0x%x,language=0x%x)",
              dsp_cap, no_of_lines, char_per_line, cntl_codes, esc, language);
}

void sig_event_dect_location_cancel::trace(trace_text& out) const {
    out.print("SIG_DECT_LOCATION_CANCEL, err=%u", err);
}

void sig_event_dect_location_complete::trace(trace_text& out) const {
    out.print("SIG_DECT_LOCATION_COMPLETE(ref=0x%x, language=0x%x, char_coding=0x%x, "
              "product_id=%s, sw_version=%s, oem=%s)",
              ref, language, char_coding, product_id, sw_version, oem);
}

void sig_event_dect_mwi::trace(trace_text& out) const {
    out.print("SIG_DECT_MWI seq(%u) ack(%u) num(%u)", seq, ack, num);
}

void sig_event_dect_mwi_ack::trace(trace_text& out) const {
    out.print("SIG_DECT_MWI_ACK %u", ack);
}

void sig_event_dect_busy::trace(trace_text& out) const {
    out.print("SIG_DECT_BUSY(%x)", busy);
}

void sig_event_dect_cipher_key_ack::trace(trace_text& out) const {
    out.print("SIG_DECT_CIPHER_KEY_ACK(ref=0x%x,ipei=%s,err=%u,cki=\"%s\")", ref, ipei, err, cki);
}

} // namespace tarv_os
