// Events between the call layer and a line or terminal: ringing, tones, digits, raw and fax data.
#pragma once

#include "common/lib/packet.h"
#include "common/os/event.h"

#include <array>
#include <span>

namespace tarv_os {

struct ph_event_activate {
    static constexpr event_type type{0x300, "PH-ACTIVATE"};
};

struct ph_event_deactivate {
    static constexpr event_type type{0x301, "PH-DEACTIVATE"};
};

struct ph_event_send {
    static constexpr event_type type{0x302, "PH-SEND"};
    packet data;
    uint32_t timestamp = 0;
    uint32_t payload_type = 0;
};

struct ph_event_fax_send {
    static constexpr event_type type{0x303, "PH-FAX-SEND"};
    uint16_t control = 0;
    packet data;
    void trace(trace_text& out) const;
};

struct ph_event_send_result {
    static constexpr event_type type{0x304, "PH-SEND-RESULT"};
};

struct ph_event_recv {
    static constexpr event_type type{0x305, "PH-RECV"};
};

struct ph_event_recv_result {
    static constexpr event_type type{0x306, "PH-RECV-RESULT"};
    packet data;
    uint32_t timestamp = 0;
    uint32_t payload_type = 0;
};

struct ph_event_fax_recv_result {
    static constexpr event_type type{0x307, "PH-FAX-RECV-RESULT"};
    uint16_t control = 0;
    packet data;
    void trace(trace_text& out) const;
};

struct ph_event_tone_on {
    static constexpr event_type type{0x308, "PH-TONE-ON"};
    static constexpr uint16_t no_channel = 0xffff;
    static constexpr uint16_t without_end = 0xffff;
    uint16_t tone = 0;
    uint16_t value = 0;
    uint8_t flag = 0;
    std::array<uint16_t, 8> cadence{}; // alternately on and off, in milliseconds; 0 ends the list
    uint16_t channel = no_channel;
};

struct ph_event_tone_off {
    static constexpr event_type type{0x309, "PH-TONE-OFF"};
    uint16_t channel = ph_event_tone_on::no_channel;
};

struct ph_event_alert_on {
    static constexpr event_type type{0x30a, "PH-ALERT-ON"};
    uint16_t channel = 0;
};

struct ph_event_alert_off {
    static constexpr event_type type{0x30b, "PH-ALERT-OFF"};
    uint16_t channel = 0;
};

struct ph_event_callprog_tone {
    static constexpr event_type type{0x30c, "PH-CALLPROG-TONE"};
    uint16_t freq1 = 0;
    uint16_t freq2 = 0;
    uint8_t level = 0;
    uint16_t msec_since_previous = 0;
    void trace(trace_text& out) const;
};

struct ph_event_callerid {
    static constexpr event_type type{0x30f, "PH-CALLERID"};
    octets data;
};

struct ph_event_flash_gen {
    static constexpr event_type type{0x310, "PH-FLASH-GEN"};
    context_t value = 0;
    void trace(trace_text& out) const;
};

struct ph_event_flash {
    static constexpr event_type type{0x311, "PH-FLASH"};
};

struct ph_event_dtmf_start {
    static constexpr event_type type{0x312, "PH-DTMF-START"};
    char digit = 0;
    uint32_t remote = 0;
    void trace(trace_text& out) const;
};

struct ph_event_dtmf {
    static constexpr event_type type{0x313, "PH-DTMF"};
    char digit = 0; // letters in upper case, see dtmf_digit()
    uint32_t remote = 0;
    uint16_t channel = ph_event_tone_on::no_channel;
    void trace(trace_text& out) const;
};
char dtmf_digit(char digit); // converts "a" to "d" to upper case

struct ph_event_restart {
    static constexpr event_type type{0x314, "PH-RESTART"};
};

struct ph_event_dtmf_near_start {
    static constexpr event_type type{0x315, "PH-DTMF-NEAR-START"};
    char digit = 0;
};

struct ph_event_dtmf_near {
    static constexpr event_type type{0x316, "PH-DTMF-NEAR"};
    char digit = 0;
};

struct ph_event_dtmf_far {
    static constexpr event_type type{0x317, "PH-DTMF-FAR"};
    char digit = 0;
};

struct ph_event_dtmf_recv {
    static constexpr event_type type{0x318, "PH-DTMF-RECV"};
    context_t value = 0;
    void trace(trace_text& out) const;
};

struct ph_event_rtp_dtmf {
    static constexpr event_type type{0x319, "PH-RTP-DTMF"};
    char digit = 0;
};

struct ph_event_metering {
    static constexpr event_type type{0x31a, "PH-METERING"};
    uint8_t value = 0;
};

struct ph_event_baudrate {
    static constexpr event_type type{0x31b, "PH-BAUDRATE"};
    uint32_t baudrate = 0;
    void trace(trace_text& out) const;
};

struct ph_event_link_info {
    static constexpr event_type type{0x31c, "PH-LINK-INFO"};
    bool link_up = false;
    bool enabled = true;
    uint8_t driver_flag = 1;
    uint32_t iftype = 0;
    uint32_t ifmtu = 0;
    uint32_t ifspeed = 0;
    uint32_t nego = 0;
    uint32_t dupcap = 0;
    void trace(trace_text& out) const;
};

struct ph_event_wlan_arp_req {
    static constexpr event_type type{0x31d, "PH-WLAN-ARP-REQ"};
};

// ---- Tones by country

enum class tone : uint8_t {
    dial,
    special_dial,
    ringback,      // ringback tone for the caller
    line_ringback, // ringback tone of the called line
    busy,
    hold,
    reorder,
    call_waiting,
    system1,
    system2,
    intrusion,
    beep,
    confirm,
};

constexpr int tone_set_count = 27;
constexpr int tone_set_valid(int number) { // unknown numbers become the default
    return number >= 0 && number < tone_set_count ? number : 0;
}
const ph_event_tone_on& country_tone(int tone_set, tone which);

struct tone_set_name {
    const char* title;
    int number;
};
std::span<const tone_set_name> tone_set_names(); // in the order of selection lists

} // namespace tarv_os
