// Services without a standard: between devices of the same vendor, remote call control of other
// vendors' phones, and interception.
#pragma once

#include "common/lib/packet.h"
#include "common/os/event.h"
#include "common/voip/fty/fty_party.h"

namespace tarv_os {

struct fty_event_forked {
    static constexpr event_type type{0xf4d, "FTY_FORKED"};
};

struct fty_event_cli_override {
    static constexpr event_type type{0xf4e, "FTY_CLI_OVERRIDE"};
};

namespace remote_control {
enum : uint16_t {
    connect = 0,
    multicast = 2,
    announce = 3,
    accept = 5,
    cc_on,
    cc_off,
    rec_on,
    rec_off,
    three_party_on,
    three_party_off,
    dtmf_digit,
    on_hold,
    keep_alive = 99,
};
}

struct fty_event_tarvelonics_remote_control {
    static constexpr event_type type{0xf4f, "FTY_TARVELONICS_REMOTE_CONTROL"};
    uint16_t control = 0;
    char digit = 0;
};

namespace pbx_control {
enum : uint16_t { divert_on_no_reply = 1 };
}

struct fty_event_tarvelonics_pbx_control {
    static constexpr event_type type{0xf50, "FTY_TARVELONICS_PBX_CONTROL"};
    uint16_t control = 0;
};

struct fty_event_tarvelonics_handover {
    static constexpr event_type type{0xf51, "FTY_TARVELONICS_HANDOVER"};
    octets context;
};

struct fty_event_tarvelonics_handover_result {
    static constexpr event_type type{0xf52, "FTY_TARVELONICS_HANDOVER_RESULT"};
    uint16_t error = 0;
    octets context;
    void trace(trace_text& out) const;
};

struct fty_event_tarvelonics_handover_complete {
    static constexpr event_type type{0xf53, "FTY_TARVELONICS_HANDOVER_COMPLETE"};
    octets context;
};

struct fty_event_tarvelonics_data {
    static constexpr event_type type{0xf54, "FTY_TARVELONICS_DATA"};
    packet data;
};

struct fty_event_tarvelonics_location {
    static constexpr event_type type{0xf55, "FTY_TARVELONICS_LOCATION"};
    bounded_text<16> location;
    void trace(trace_text& out) const;
};

struct fty_event_tarvelonics_message {
    static constexpr event_type type{0xf56, "FTY_TARVELONICS_MESSAGE"};
    sig_party from;
    sig_party to;
    uint16_t priority = 0;
    uint16_t kind = 0;
    packet data;
    void trace(trace_text& out) const;
};

struct fty_event_tarvelonics_waiting_call {
    static constexpr event_type type{0xf57, "FTY_TARVELONICS_WAITING_CALL"};
    uint32_t call_id = 0;
    uint32_t state = 0;
    sig_party party;
    ucs2_text name;
    bool has_signal = false;
    uint8_t signal = 0;
    void trace(trace_text& out) const;
};

// Values of `kind` in the event for remote call control.
namespace remotecc_facility {
enum : uint32_t {
    play_tone,
    initiate_call,
    soft_key,
    hold_retrieve,
    hold_reversion,
    data_passthrough,
    status_line,
    forward_all,
    hunt_group_login,
};
} // namespace remotecc_facility

struct fty_event_cisco_remotecc_request {
    static constexpr event_type type{0xf78, "FTY_CISCO_REMOTECC_REQUEST"};
    uint32_t kind = 0;
    text text1;
    text text2;
    uint32_t number1 = 0;
    uint32_t number2 = 0;
    void trace(trace_text& out) const;
};

struct fty_event_cisco_remotecc_response {
    static constexpr event_type type{0xf79, "FTY_CISCO_REMOTECC_RESPONSE"};
    uint32_t value = 0;
    void trace(trace_text& out) const;
};

struct fty_event_cisco_call_info {
    static constexpr event_type type{0xf7a, "FTY_CISCO_CALL_INFO"};
    text info;
};

struct fty_event_interception_register {
    static constexpr event_type type{0xf7b, "FTY_INTERCEPTION_REGISTER"};
};

struct fty_event_interception_check {
    static constexpr event_type type{0xf7c, "FTY_INTERCEPTION_CHECK"};
    bounded_text<32> e164;
    void trace(trace_text& out) const;
};

struct fty_event_interception_activate {
    static constexpr event_type type{0xf7d, "FTY_INTERCEPTION_ACTIVATE"};
    bounded_text<32> e164;
    bounded_text<32> info;
    uint32_t code = 0;
    void trace(trace_text& out) const;
};

struct fty_event_interception_activate_result {
    static constexpr event_type type{0xf7e, "FTY_INTERCEPTION_ACTIVATE_RESULT"};
    uint16_t error = 0;
    void trace(trace_text& out) const;
};

struct fty_event_interception_deactivate {
    static constexpr event_type type{0xf7f, "FTY_INTERCEPTION_DEACTIVATE"};
    bounded_text<32> e164;
    void trace(trace_text& out) const;
};

struct fty_event_interception_deactivate_result {
    static constexpr event_type type{0xf80, "FTY_INTERCEPTION_DEACTIVATE_RESULT"};
    uint16_t error = 0;
    void trace(trace_text& out) const;
};

} // namespace tarv_os
