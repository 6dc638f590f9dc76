// Events between the DECT master and its radios, and between handsets and the call layer.
#pragma once

#include "common/os/event.h"
#include "common/voip/party.h"

namespace tarv_os {

struct sig_event_dect_add {
    static constexpr event_type type{0x524, "SIG_DECT_ADD"};
    context_t ref = 0;     // the sender's reference of the handset
    bounded_text<16> ipei; // identity of the handset
    bool anonymous = false;
    bounded_text<48> display;
    bounded_text<16> pin;
    bounded_octets<32> subscription;
    bounded_text<8> cki; // cipher key index
    bounded_octets<64> cipher_key;
    text mcid;
    bounded_text<32> e164;
    uint8_t dev_mm_support = 0;
    bool user_assigned = false;
    bool unknown = false;
    void trace(trace_text& out) const;
};

struct sig_event_dect_mcid_update {
    static constexpr event_type type{0x525, "SIG_DECT_MCID_UPDATE"};
    context_t ref = 0;
    text mcid;
    void trace(trace_text& out) const;
};

struct sig_event_dect_ciph {
    static constexpr event_type type{0x526, "SIG_DECT_CIPH"};
    bounded_text<16> ipei;
    bounded_text<8> cki;
    bounded_octets<64> cipher_key;
    void trace(trace_text& out) const;
};

struct sig_event_dect_ciph_update {
    static constexpr event_type type{0x527, "SIG_DECT_CIPH_UPDATE"};
    context_t ref = 0;
    bounded_text<16> ipei;
    bounded_text<8> cki;
    bounded_octets<64> cipher_key;
    void trace(trace_text& out) const;
};

struct sig_event_dect_add_ack {
    static constexpr event_type type{0x528, "SIG_DECT_ADD_ACK"};
    context_t ref = 0;
    text display;
    void trace(trace_text& out) const;
};

struct sig_event_dect_del {
    static constexpr event_type type{0x529, "SIG_DECT_DEL"};
    context_t ref = 0;
    void trace(trace_text& out) const;
};

struct sig_event_dect_del_ack {
    static constexpr event_type type{0x52a, "SIG_DECT_DEL_ACK"};
    context_t ref = 0;
    void trace(trace_text& out) const;
};

struct sig_event_dect_del_all_ack {
    static constexpr event_type type{0x52c, "SIG_DECT_DEL_ALL_ACK"};
};

struct sig_event_dect_req {
    static constexpr event_type type{0x52d, "SIG_DECT_REQ"};
    bounded_text<16> ipei;
    uint8_t ar_request = 0;
    uint8_t ck_request = 0;
    void trace(trace_text& out) const;
};

struct sig_event_dect_req_reject {
    static constexpr event_type type{0x52e, "SIG_DECT_REQ_REJECT"};
    bounded_text<16> ipei;
    void trace(trace_text& out) const;
};

struct sig_event_dect_subscription {
    static constexpr event_type type{0x52f, "SIG_DECT_SUBSCRIPTION"};
    bounded_text<16> ipei;
    bounded_octets<64> subscription;
    bounded_text<5> cki;
    bounded_octets<8> cipher_key;
    bounded_text<32> product_id;
    bounded_text<16> sw_version;
    void trace(trace_text& out) const;
};

struct sig_event_dect_config_radio {
    static constexpr event_type type{0x530, "SIG_DECT_CONFIG_RADIO"};
    bounded_text<16> ac_text;
    uint16_t ac_mode = 0;
    bounded_text<150> sys_id;
    uint16_t mask = 0;
    uint16_t value3 = 8;
    uint16_t radio_id = 0;
    bool slave = false; // the radio synchronises to `master` or `alt_master`
    uint16_t master = 0;
    uint16_t alt_master = 0;
    bool no_time_display = false;
    uint16_t power = 0;
    text oem_list;
    text system_name;
    void trace(trace_text& out) const;
};

struct sig_event_dect_activate_radio {
    static constexpr event_type type{0x531, "SIG_DECT_ACTIVATE_RADIO"};
};

struct sig_event_dect_deactivate_radio {
    static constexpr event_type type{0x532, "SIG_DECT_DEACTIVATE_RADIO"};
};

struct sig_event_dect_master_up {
    static constexpr event_type type{0x533, "SIG_DECT_MASTER_UP"};
    sig_party master;
};

struct sig_event_dect_master_down {
    static constexpr event_type type{0x534, "SIG_DECT_MASTER_DOWN"};
};

struct sig_event_dect_any_master_down {
    static constexpr event_type type{0x536, "SIG_DECT_ANY_MASTER_DOWN"};
};

struct sig_event_dect_aux_master_up {
    static constexpr event_type type{0x537, "SIG_DECT_AUX_MASTER_UP"};
    context_t ref = 0;
    void trace(trace_text& out) const;
};

struct sig_event_dect_aux_master_down {
    static constexpr event_type type{0x538, "SIG_DECT_AUX_MASTER_DOWN"};
    context_t ref = 0;
    void trace(trace_text& out) const;
};

// The display capabilities of a handset, reported with its location.
struct sig_event_dect_location_update {
    static constexpr event_type type{0x539, "SIG_DECT_LOCATION_UPDATE"};
    context_t ref = 0;
    uint8_t dsp_cap = 0;
    uint8_t no_of_lines = 0;
    uint8_t char_per_line = 0;
    uint8_t cntl_codes = 0;
    uint8_t esc = 0;
    uint8_t language = 0;
    void trace(trace_text& out) const;
};

struct sig_event_dect_location_update_ack {
    static constexpr event_type type{0x53a, "SIG_DECT_LOCATION_UPDATE_ACK"};
    context_t ref = 0;
    uint32_t status = 0;
};

struct sig_event_dect_location_cancel {
    static constexpr event_type type{0x53b, "SIG_DECT_LOCATION_CANCEL"};
    context_t ref = 0;
    uint8_t err = 0;
    void trace(trace_text& out) const;
};

struct sig_event_dect_location_cancel_cfm {
    static constexpr event_type type{0x53c, "SIG_DECT_LOCATION_CANCEL_CFM"};
    context_t ref = 0;
};

struct sig_event_dect_location_complete {
    static constexpr event_type type{0x53d, "SIG_DECT_LOCATION_COMPLETE"};
    context_t ref = 0;
    uint8_t language = 0;
    uint8_t char_coding = 0;
    bounded_text<32> product_id;
    bounded_text<16> sw_version;
    bounded_text<128> oem;
    void trace(trace_text& out) const;
};

struct sig_event_dect_mwi {
    static constexpr event_type type{0x53e, "SIG_DECT_MWI"};
    context_t ref = 0;
    uint8_t seq = 0;
    uint8_t ack = 0;
    uint8_t num = 0;
    party_number number; // number of the message centre
    void trace(trace_text& out) const;
};

struct sig_event_dect_mwi_ack {
    static constexpr event_type type{0x53f, "SIG_DECT_MWI_ACK"};
    context_t ref = 0;
    uint8_t ack = 0;
    void trace(trace_text& out) const;
};

struct sig_event_dect_busy {
    static constexpr event_type type{0x540, "SIG_DECT_BUSY"};
    bool busy = false;
    void trace(trace_text& out) const;
};

struct sig_event_dect_idle_display_update {
    static constexpr event_type type{0x541, "SIG_DECT_IDLE_DISPLAY_UPDATE"};
    context_t ref = 0;
    octets display;
};

struct sig_event_dect_cipher_key {
    static constexpr event_type type{0x542, "SIG_DECT_CIPHER_KEY"};
    context_t ref = 0;
    bool test = false;
};

struct sig_event_dect_cipher_key_ack {
    static constexpr event_type type{0x543, "SIG_DECT_CIPHER_KEY_ACK"};
    context_t ref = 0;
    bounded_text<16> ipei;
    uint32_t err = 0;
    bounded_text<5> cki;
    void trace(trace_text& out) const;
};

struct sig_event_dect_cipher_key_cancel {
    static constexpr event_type type{0x544, "SIG_DECT_CIPHER_KEY_CANCEL"};
    context_t ref = 0;
    bounded_text<8> cki;
};

struct sig_event_dect_time_update {
    static constexpr event_type type{0x545, "SIG_DECT_TIME_UPDATE"};
};

} // namespace tarv_os
