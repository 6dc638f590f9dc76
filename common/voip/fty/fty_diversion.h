// Call diversion (H.450.3).
#pragma once

#include "common/os/event.h"
#include "common/voip/fty/fty_party.h"

#include <vector>

namespace tarv_os {

// Values of the events below. Peers may send others.
namespace diversion_reason {
enum : uint16_t { unknown, unconditional, busy, no_reply };
}
namespace diversion_procedure { // the forwarding that a user changes or queries
enum : uint16_t { unconditional, busy, no_reply };
}
namespace diversion_notice { // whether the caller learns of it: the `subscription_option`
enum : uint16_t { none, without_number, with_number };
}

struct fty_event_diversion_activate {
    static constexpr event_type type{0xf07, "FTY_DIVERSION_ACTIVATE"};
    uint16_t procedure = 0;
    fty_party diverted_to;
    fty_party served;
    fty_party activating;
};

struct fty_event_diversion_activate_result {
    static constexpr event_type type{0xf08, "FTY_DIVERSION_ACTIVATE_RESULT"};
    uint16_t procedure = 0;
    uint16_t error = 0;
};

struct fty_event_diversion_deactivate {
    static constexpr event_type type{0xf09, "FTY_DIVERSION_DEACTIVATE"};
    uint16_t procedure = 0;
    fty_party served;
    fty_party deactivating;
};

struct fty_event_diversion_deactivate_result {
    static constexpr event_type type{0xf0a, "FTY_DIVERTION_DEACTIVATE_RESULT"};
    uint16_t procedure = 0;
    uint16_t error = 0;
};

struct fty_event_diversion_interrogate {
    static constexpr event_type type{0xf0b, "FTY_DIVERSION_INTERROGATE"};
    uint16_t procedure = 0;
    fty_party served;
    fty_party interrogating;
};

struct fty_event_diversion_interrogate_result {
    static constexpr event_type type{0xf0c, "FTY_DIVERTION_INTERROGATE_RESULT"};
    static constexpr size_t max_entries = 8;
    struct entry {
        uint16_t procedure = 0;
        bool remote_enabled = false;
        fty_party served;
        fty_party diverted_to;
    };
    uint16_t procedure = 0;
    uint16_t error = 0;
    std::vector<entry> entries; // at most max_entries
    void add_entry(entry added) {
        if (entries.size() < max_entries)
            entries.push_back(std::move(added));
    }
};

struct fty_event_diversion_checkrestriction {
    static constexpr event_type type{0xf0d, "FTY_DIVERSING_CHECKRESTRICTION"};
    fty_party served;
    fty_party diverted_to;
};

struct fty_event_diversion_checkrestriction_result {
    static constexpr event_type type{0xf0e, "FTY_DIVERSION_CHECKRESTRICTION_RESULT"};
    uint16_t error = 0;
};

struct fty_event_diversion_callreroute {
    static constexpr event_type type{0xf0f, "FTY_DIVERSION_CALLREROUTE"};
    fty_party last_rerouting;
    fty_party called;
    fty_party calling;
    fty_party original_called;
    ucs2_text redirecting_info;
    ucs2_text original_called_info;
    uint16_t reason = 0;
    uint32_t counter = 0;
    octets h225_element;
    uint16_t subscription_option = 0;
};

struct fty_event_diversion_callreroute_result {
    static constexpr event_type type{0xf10, "FTY_DIVERSION_CALLREROUTE_RESULT"};
    uint8_t error = 0;
    void trace(trace_text& out) const;
};

struct fty_event_diversion_calldeflection {
    static constexpr event_type type{0xf11, "FTY_DIVERSION_CALLDEFLECTION"};
    fty_party deflect_to;
    bool presentation_allowed = false;
};

struct fty_event_diversion_calldeflection_result {
    static constexpr event_type type{0xf12};
    uint8_t error = 0;
};

struct fty_event_diverting_leg1 {
    static constexpr event_type type{0xf13, "FTY_DIVERTING_LEG1"};
    uint16_t reason = 0;
    uint16_t subscription_option = 0;
    fty_party nominated;
    fty_party redirecting;
};

struct fty_event_diverting_leg2 {
    static constexpr event_type type{0xf14, "FTY_DIVERTING_LEG2"};
    uint16_t counter = 0;
    uint16_t reason = 0;
    uint16_t original_reason = 0;
    fty_party diverting;
    fty_party original_called;
    text redirecting_info;
    text original_called_info;
};

struct fty_event_diverting_leg3 {
    static constexpr event_type type{0xf15, "FTY_DIVERTING_LEG3"};
    bool presentation_allowed = false;
    fty_party redirection;
};

struct fty_event_diverting_leg4 {
    static constexpr event_type type{0xf16, "FTY_DIVERTING_LEG4"};
    uint16_t reason = 0;
    uint16_t subscription_option = 0;
    fty_party nominated;
    fty_party redirecting;
};

struct fty_event_diversion_override {
    static constexpr event_type type{0xf17, "FTY_DIVERSION_OVERRIDE"};
};

} // namespace tarv_os
