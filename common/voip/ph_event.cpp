#include "common/voip/ph_event.h"

#include "common/lib/format.h"

namespace tarv_os {

static const char* side(uint32_t remote) {
    return remote ? "remote" : "local";
}

char dtmf_digit(char digit) {
    return digit >= 'a' && digit <= 'd' ? static_cast<char>(digit - 'a' + 'A') : digit;
}

void ph_event_fax_send::trace(trace_text& out) const {
    out.print("PH-FAX-SEND(control=0x%x)", control);
}

void ph_event_fax_recv_result::trace(trace_text& out) const {
    out.print("PH-FAX-RECV-RESULT(control=0x%x)", control);
}

void ph_event_callprog_tone::trace(trace_text& out) const {
    out.print("PH-CALLPROG-TONE(freq1=%u,freq2=%u,level=%u,msec_since_previous=%u)", freq1, freq2,
              level, msec_since_previous);
}

void ph_event_flash_gen::trace(trace_text& out) const {
    out.print("PH-FLASH-GEN(%x)", value);
}

void ph_event_dtmf_start::trace(trace_text& out) const {
    out.print("PH-DTMF-START('%c',%s)", digit, side(remote));
}

void ph_event_dtmf::trace(trace_text& out) const {
    out.print("PH-DTMF('%c',%s)", digit, side(remote));
}

void ph_event_dtmf_recv::trace(trace_text& out) const {
    out.print("PH-DTMF-RECV(%x)", value);
}

void ph_event_baudrate::trace(trace_text& out) const {
    out.print("PH-BAUDRATE %i", baudrate);
}

void ph_event_link_info::trace(trace_text& out) const {
    out.print("PH-LINK-INFO(%s) info802{iftype=%u ifmtu=%u ifspeed=%u nego=%u dupcap=%u}",
              link_up ? "up" : "down", iftype, ifmtu, ifspeed, nego, dupcap);
}

} // namespace tarv_os
