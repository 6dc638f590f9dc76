// Call transfer (H.450.2), and the path replacement that may follow it.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"
#include "common/os/event.h"
#include "common/voip/fty/fty_party.h"

namespace tarv_os {

struct fty_event_ct_identify {
    static constexpr event_type type{0xf00, "FTY_CT_IDENTIFY"};
};

struct fty_event_ct_identify_result {
    static constexpr event_type type{0xf01, "FTY_CT_IDENTIFY_RESULT"};
    uint32_t id = 0;
    party_number rerouting;
    ucs2_text name;
    ip_addr addr;
    uint16_t port = 0;
    void trace(trace_text& out) const;
};

struct fty_event_ct_initiate {
    static constexpr event_type type{0xf02, "FTY_CT_INITIATE"};
    uint32_t id = 0;
    party_number rerouting;
    ucs2_text name;
    ip_addr addr;
    uint16_t port = 0;
    void trace(trace_text& out) const;
};

struct fty_event_ct_initiate_result {
    static constexpr event_type type{0xf03, "FTY_CT_INITIATE_RESULT"};
    static constexpr uint16_t establishment_failure = 1 + 1006;
    uint16_t error = 0; // 0: success, otherwise the error of H.450.2 plus 1
    uint8_t cause = 0;
    void trace(trace_text& out) const;
};

struct fty_event_ct_setup {
    static constexpr event_type type{0xf04, "FTY_CT_SETUP"};
    uint32_t id = 0;
    party_number transferring;
    ucs2_text name;
    void trace(trace_text& out) const;
};

struct fty_event_ct_setup_result {
    static constexpr event_type type{0xf05, "FTY_CT_SETUP_RESULT"};
};

// The end of the new call at which an endpoint is: that of the transferred party, or of the target.
namespace transfer_end {
enum kind : uint32_t { primary, secondary };
}

struct fty_event_ct_complete {
    static constexpr event_type type{0xf06, "FTY_CT_COMPLETE"};
    uint32_t end_designation = transfer_end::primary;
    fty_party redirection;
    ucs2_text redirection_info;
    uint32_t call_status = 0;
};

struct fty_event_qsig_pr_propose {
    static constexpr event_type type{0xf72, "FTY_QSIG_PR_PROPOSE"};
    packet identity;
    fty_party rerouting;
};

} // namespace tarv_os
