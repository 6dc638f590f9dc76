#include "common/voip/ph_event.h"

#include "test/events/voip_values.h"

namespace tarv_os {

static const plain_forms<
    ph_event_activate, ph_event_deactivate, ph_event_send_result, ph_event_recv, ph_event_tone_on,
    ph_event_alert_on, ph_event_alert_off, ph_event_callprog_tone, ph_event_callerid,
    ph_event_flash_gen, ph_event_flash, ph_event_restart, ph_event_dtmf_near_start,
    ph_event_dtmf_near, ph_event_dtmf_far, ph_event_dtmf_recv, ph_event_rtp_dtmf, ph_event_metering,
    ph_event_baudrate, ph_event_wlan_arp_req>
    ph_forms;

// ---- Data

static void data(script_fields& f, packet& field, packet stated) {
    const packet sent = std::exchange(field, std::move(stated));
    f.compare("data", test_same_bytes(sent, field));
}

// Reads the digits in "hex" or, without "hex", the packet "data".
static void any_data(script_fields& f, packet& field) {
    f.write("data", field);
    const char* digits = f.element().attribute("hex");
    if (!digits)
        data(f, field, test_read_packet(f.element().child("data"), field));
    else if (*digits)
        data(f, field, packet(test_read_hex(digits)));
}

static const script_form ph_send([](ph_event_send& e, script_fields& f) { any_data(f, e.data); });

static const script_form ph_recv_result([](ph_event_recv_result& e, script_fields& f) {
    any_data(f, e.data);
});

static const script_form ph_fax_send([](ph_event_fax_send& e, script_fields& f) {
    f("control", e.control);
    any_data(f, e.data);
});

static const script_form ph_fax_recv_result([](ph_event_fax_recv_result& e, script_fields& f) {
    f("control", e.control);
    f.write("hex", test_hex_source(e.data));
    if (const char* digits = f.element().attribute("hex"))
        data(f, e.data, packet(test_read_hex(digits)));
});

// ---- The line

static void dtmf(ph_event_dtmf& e, script_fields& f) {
    f("digit", e.digit);
}
static const script_form<ph_event_dtmf> ph_dtmf(dtmf);
static const script_form<ph_event_dtmf> ph_dtmf_start("ph_dtmf_start", dtmf);

static const script_form ph_tone_off([](ph_event_tone_off& e, script_fields& f) {
    if (!f.checking())
        e.channel = 0;
});

static const script_form ph_link_info([](ph_event_link_info& e, script_fields& f) {
    f("link_up", e.link_up, as::not_compared);
});

} // namespace tarv_os
