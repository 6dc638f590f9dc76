// Services for calls to a busy or absent party: call waiting (H.450.6), completion (H.450.9), offer
// (H.450.10) and intrusion (H.450.11).
#pragma once

#include "common/os/event.h"
#include "common/voip/fty/fty_party.h"
#include "common/voip/sig_event.h"

#include <optional>

namespace tarv_os {

struct fty_event_call_waiting {
    static constexpr event_type type{0xf2b, "FTY_CALL_WAITING"};
    uint8_t count = 0; // number of other waiting calls
};

struct fty_event_cc_available {
    static constexpr event_type type{0xf33, "FTY_CC_AVAILABLE"};
};

struct fty_event_cc_request {
    static constexpr event_type type{0xf34, "FTY_CC_REQUEST"};
    bool no_reply = false; // true: completion on no reply; false: on busy
    sig_party party_a;
    sig_party party_b;
    std::optional<call_identifier> call_id;
    bool retain_signalling = false;
};

struct fty_event_cc_request_result {
    static constexpr event_type type{0xf35, "FTY_CC_REQUEST_RESULT"};
    bool no_reply = false;
    uint16_t error = 0;
};

struct fty_event_cc_cancel {
    static constexpr event_type type{0xf36, "FTY_CC_CANCEL"};
    sig_party party_a;
    sig_party party_b;
    std::optional<call_identifier> call_id;
    bool short_form = false; // the call is identified by call_id, not by the parties
};

struct fty_event_cc_exec_possible {
    static constexpr event_type type{0xf37, "FTY_CC_EXEC_POSSIBLE"};
    sig_party party_a;
    sig_party party_b;
    std::optional<call_identifier> call_id;
    bool short_form = false; // the call is identified by call_id, not by the parties
};

struct fty_event_cc_ringout {
    static constexpr event_type type{0xf38, "FTY_CC_RINGOUT"};
    std::optional<call_identifier> call_id;
};

struct fty_event_cc_suspend {
    static constexpr event_type type{0xf39, "FTY_CC_SUSPEND"};
    std::optional<call_identifier> call_id;
};

struct fty_event_cc_resume {
    static constexpr event_type type{0xf3a, "FTY_CC_RESUME"};
    sig_party party_a;
    sig_party party_b;
    std::optional<call_identifier> call_id;
    bool short_form = false; // the call is identified by call_id, not by the parties
};

struct fty_event_co_request {
    static constexpr event_type type{0xf3b, "FTY_CO_REQUEST"};
};

struct fty_event_co_alerting {
    static constexpr event_type type{0xf3c, "FTY_CO_ALERTING"};
};

struct fty_event_co_cfb_override {
    static constexpr event_type type{0xf3d, "FTY_CO_CFB_OVERRIDE"};
};

struct fty_event_ci_request {
    static constexpr event_type type{0xf3e, "FTY_CI_REQUEST"};
    uint32_t kind = 0;
    uint8_t level = 0;
    call_identifier call_id{};
    void trace(trace_text& out) const;
};

struct fty_event_ci_result {
    static constexpr event_type type{0xf3f, "FTY_CI_RESULT"};
    uint32_t kind = 0;
    uint16_t error = 0;
    uint32_t value = 0;
    void trace(trace_text& out) const;
};

struct fty_event_ci_notify {
    static constexpr event_type type{0xf40, "FTY_CI_NOTIFY"};
    uint32_t status = 0;
    void trace(trace_text& out) const;
};

struct fty_event_ci_get_pl_request {
    static constexpr event_type type{0xf41, "FTY_CI_GET_PL_REQUEST"};
};

struct fty_event_ci_get_pl_result {
    static constexpr event_type type{0xf42, "FTY_CI_GET_PL_RESULT"};
    uint16_t error = 0;
    uint8_t level = 0;
    void trace(trace_text& out) const;
};

} // namespace tarv_os
