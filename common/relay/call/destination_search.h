// The search for a destination: the digits dialled so far, the result of the routes, and whether
// another destination may be tried.
#pragma once

#include "common/relay/routing/routing.h"

namespace tarv_os {

enum class retry_at : uint8_t { next_destination, same_destination };

class destination_search {
public:
    // ---- The caller's request. Digits dialled later count for the next search

    void begin(gk_route_request caller) { caller_ = std::move(caller); }
    void set_source(uint64_t slot_bit) { caller_.source = slot_bit; }
    void set_calling(const party_number& number) { caller_.calling = number; }
    void set_called(const party_number& number) { caller_.called = number; }
    void complete_number() { caller_.sending_complete = true; }
    bool number_is_complete() const { return caller_.sending_complete; }
    // Whether to collect digits before the call is placed. The number is complete after a pause of
    // dial_timeout() ticks.
    bool collects_digits() const { return enblock_; }
    uint16_t dial_timeout() const { return dial_timeout_; }

    // ---- Attempts

    gk_route_result next(const gk_route_table& routes, const gk_interface_table& interfaces,
                         const route_trace& trace);
    // Whether digits dialled after the end of the number make it one that a DISC map bars.
    bool bars_digits_after(const party_number& before, const gk_route_table& routes,
                           const gk_interface_table& interfaces);
    bool has(map_flag flag) const { return flags_.has(flag); } // a flag of the selected map
    void copy_map_flags(const destination_search& other) { flags_ = other.flags_; }

    void fail(const cause_ie& cause) { cause_ = cause; }
    void leg_ended(const cause_ie& cause); // after some causes, no other destination is tried
    const cause_ie& cause() const { return cause_; } // cause of the last failure

    void stop_retries() { retries_stopped_ = true; } // no other destination is tried
    bool retries_stopped() const { return retries_stopped_; }
    void retry(retry_at where, bool number_is_complete);
    unsigned destinations_tried() const { return tried_; }

private:
    gk_route_request caller_;
    unsigned tried_ = 0;
    bool retries_stopped_ = false;
    bool bars_digits_ = false;
    bool enblock_ = false;
    uint16_t dial_timeout_ = gk_map::default_dial_timeout;
    map_flags flags_;
    cause_ie cause_;
};

} // namespace tarv_os
