// The services of ISDN networks: malicious calls, charges, call completion and explicit transfer.
#pragma once

#include "common/os/event.h"
#include "common/voip/fty/fty_party.h"

namespace tarv_os {

struct fty_event_mcid_request {
    static constexpr event_type type{0xf4b, "FTY_MCID_REQUEST"};
};

struct fty_event_mcid_result {
    static constexpr event_type type{0xf4c, "FTY_MCID_RESULT"};
    uint16_t error = 0;
    void trace(trace_text& out) const;
};

struct fty_event_charge {
    static constexpr event_type type{0xf58};
    bool is_amount = false; // an amount of money, not a number of units
    uint16_t units = 0;
    uint32_t amount = 0;
    uint16_t multiplier = 0;
    text currency;
};

struct fty_event_q950_cc_callinforetain {
    static constexpr event_type type{0xf59, "FTY_Q950_CC_CALLINFORETAIN"};
    uint8_t linkage_id = 0;
};

struct fty_event_q950_cc_erase_calllinkageid {
    static constexpr event_type type{0xf5a, "FTY_Q950_CC_ERASE_CALLLINKAGEID"};
    uint8_t linkage_id = 0;
};

struct fty_event_q950_cc_status_request {
    static constexpr event_type type{0xf5b, "FTY_Q950_CC_STATUS_REQUEST"};
    uint32_t id = 0;
    uint32_t value = 0;
    octets block;
    uint8_t cc_reference = 0;
};

struct fty_event_q950_cc_status_request_result {
    static constexpr event_type type{0xf5c, "FTY_Q950_CC_STATUS_REQUEST_RESULT"};
    uint32_t id = 0;
    bool free = false;
};

struct fty_event_q950_cc_remoteuser_free {
    static constexpr event_type type{0xf5d, "FTY_Q950_CC_REMOTEUSER_FREE"};
    uint32_t value = 0;
    uint8_t cc_reference = 0;
    party_number number;
    octets block;
};

struct fty_event_q950_cc_request {
    static constexpr event_type type{0xf5e, "FTY_Q950_CC_REQUEST"};
    bool no_reply = false;
    uint8_t linkage_id = 0;
    context_t context = 0; // returned with the answer
};

struct fty_event_q950_cc_request_result {
    static constexpr event_type type{0xf5f, "FTY_Q950_CC_REQUEST_RESULT"};
    bool no_reply = false;
    uint8_t cc_reference = 0;
    uint32_t flag = 0;
    context_t context = 0;
};

struct fty_event_q950_cc_deactivate {
    static constexpr event_type type{0xf60, "FTY_Q950_CC_DEACTIVATE"};
    uint8_t cc_reference = 0;
};

struct fty_event_q950_cc_erase {
    static constexpr event_type type{0xf61, "FTY_Q950_CC_ERASE"};
    uint8_t cc_reference = 0;
};

struct fty_event_q950_cc_call {
    static constexpr event_type type{0xf62, "FTY_Q950_CC_CALL"};
    uint8_t cc_reference = 0;
};

struct fty_event_q950_cc_t_available {
    static constexpr event_type type{0xf63, "FTY_Q950_CC_T_AVAILABLE"};
};

struct fty_event_q950_cc_t_request {
    static constexpr event_type type{0xf64, "FTY_Q950_CC_T_REQUEST"};
    bool no_reply = false;
    party_number destination;
    bool flag = false;
    party_number calling;
    context_t context = 0;
};

struct fty_event_q950_cc_t_request_result {
    static constexpr event_type type{0xf65, "FTY_Q950_CC_T_REQUEST_RESULT"};
    bool no_reply = false;
    bool retention_supported = false;
    context_t context = 0;
};

struct fty_event_q950_cc_t_remoteuser_free {
    static constexpr event_type type{0xf66, "FTY_Q950_CC_T_REMOTEUSER_FREE"};
};

struct fty_event_q950_cc_t_call {
    static constexpr event_type type{0xf67, "FTY_Q950_CC_T_CALL"};
};

struct fty_event_q950_cc_t_suspend {
    static constexpr event_type type{0xf68, "FTY_Q950_CC_T_SUSPEND"};
};

struct fty_event_q950_cc_t_resume {
    static constexpr event_type type{0xf69, "FTY_Q950_CC_T_RESUME"};
};

struct fty_event_q950_ect_execute {
    static constexpr event_type type{0xf6a, "FTY_Q950_ECT_EXECUTE"};
};

struct fty_event_q950_ect_explicit_ectexecute {
    static constexpr event_type type{0xf6b, "FTY_Q950_ECT_EXPLICITECTEXECUTE"};
    uint32_t link_id = 0;
};

struct fty_event_q950_ect_linkid_request {
    static constexpr event_type type{0xf6c, "FTY_Q950_ECT_LINKIDREQUEST"};
};

struct fty_event_q950_ect_linkid_request_result {
    static constexpr event_type type{0xf6d, "FTY_Q950_ECT_LINKIDREQUEST_RESULT"};
    uint32_t error = 0;
    uint32_t link_id = 0;
    void trace(trace_text& out) const;
};

} // namespace tarv_os
