// Hold (H.450.4), park and pickup (H.450.5).
#pragma once

#include "common/os/event.h"
#include "common/voip/fty/fty_party.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

struct fty_event_hold_notify {
    static constexpr event_type type{0xf18, "FTY_HOLD_NOTIFY"};
};

struct fty_event_retrieve_notify {
    static constexpr event_type type{0xf19, "FTY_RETRIEVE_NOTIFY"};
};

struct fty_event_remote_hold {
    static constexpr event_type type{0xf1a, "FTY_REMOTE_HOLD"};
};

struct fty_event_remote_hold_result {
    static constexpr event_type type{0xf1b, "FTY_REMOTE_HOLD_RESULT"};
    uint16_t error = 0;
    void trace(trace_text& out) const;
};

struct fty_event_remote_retrieve {
    static constexpr event_type type{0xf1c, "FTY_REMOTE_RETRIEVE"};
};

struct fty_event_remote_retrieve_result {
    static constexpr event_type type{0xf1d, "FTY_REMOTE_RETRIEVE_RESULT"};
    uint16_t error = 0;
    void trace(trace_text& out) const;
};

struct fty_event_cp_park {
    static constexpr event_type type{0xf1e, "FTY_CP_PARK"};
    sig_party parking;
    sig_party parked;
    sig_party parked_to;
    uint32_t park_position = 0;
};

struct fty_event_cp_park_result {
    static constexpr event_type type{0xf1f, "FTY_CP_PARK_RESULT"};
    uint16_t error = 0;
    sig_party parked_to;
    uint32_t park_condition = 0;
    uint32_t park_position = 0;
};

struct fty_event_cp_setup {
    static constexpr event_type type{0xf20, "FTY_CP_SETUP"};
    sig_party parking;
    sig_party parked;
    sig_party parked_to;
    uint32_t park_position = 0;
};

struct fty_event_cp_setup_result {
    static constexpr event_type type{0xf21, "FTY_CP_SETUP_RESULT"};
    uint16_t error = 0;
    sig_party parked_to;
    uint32_t park_condition = 0;
    uint32_t park_position = 0;
};

struct fty_event_cp_group_indication_on {
    static constexpr event_type type{0xf22, "FTY_CP_GROUP_INDICATION_ON"};
    // Values of `call_type`
    static constexpr uint32_t parked_call = 0, alerting_call = 1, other_call = 32;

    call_identifier call_id{};
    uint32_t call_type = 0;
    sig_party member;
    sig_party parked_calling;
    sig_party parked_to_alerting;
    sig_party parked_to_alerting_ext;
    uint32_t park_position = 0;
    bool inbound_call = false;
    uint32_t sig_call_state = 0;
    uint32_t duration = 0;
    text to_retrieve_name;
    text retrieve_name;
};

struct fty_event_cp_group_indication_off {
    static constexpr event_type type{0xf23, "FTY_CP_GROUP_INDICATION_OFF"};
    call_identifier call_id{};
    sig_party member;
    bool full = false;
};

struct fty_event_cp_pick_req {
    static constexpr event_type type{0xf24, "FTY_CP_PICK_REQ"};
    call_identifier call_id{};
    sig_party picking_up;
    sig_party party_to_retrieve;
    sig_party retrieve_address;
    uint32_t park_position = 0;
};

struct fty_event_cp_pick_req_result {
    static constexpr event_type type{0xf25, "FTY_CP_PICK_REQ_RESULT"};
    uint16_t error = 0;
    call_identifier call_id{};
};

struct fty_event_cp_pick_exe {
    static constexpr event_type type{0xf26, "FTY_CP_PICK_EXE"};
    call_identifier call_id{};
    sig_party picking_up;
    sig_party party_to_retrieve;
};

struct fty_event_cp_pick_exe_result {
    static constexpr event_type type{0xf27, "FTY_CP_PICK_EXE_RESULT"};
    uint16_t error = 0;
};

struct fty_event_cp_pick_direct {
    static constexpr event_type type{0xf28, "FTY_CP_PICK_DIRECT"};
    call_identifier call_id{};
};

struct fty_event_cp_park_notify {
    static constexpr event_type type{0xf29, "FTY_CP_PARK_NOTIFY"};
    sig_party party;
};

struct fty_event_cp_pick_notify {
    static constexpr event_type type{0xf2a, "FTY_CP_PICK_NOTIFY"};
    sig_party party;
};

} // namespace tarv_os
