// The cause element of Q.931, which says why a call ends, with the values of Q.850.
#pragma once

#include "common/voip/element.h"

namespace tarv_os {

// Where a call was cleared (Q.850, section 2.2.3).
enum class cause_location : uint8_t {
    user = 0,
    private_network_of_local_user = 1,
    public_network_of_remote_user = 4,
};

// Octet 3 with coding standard and location, octet 3a if bit 7 of octet 3 is clear, the value with
// bit 7 set, and diagnostics if there is space left.
struct cause_ie : element<3> {
    using element::element;
    constexpr cause_ie() = default;
    static cause_ie of(uint8_t value, cause_location where = cause_location::user) {
        return {static_cast<uint8_t>(0x80 | static_cast<uint8_t>(where)),
                static_cast<uint8_t>(0x80 | value)};
    }

    uint8_t value() const;        // 0 if there is no cause
    bool is(uint8_t value) const; // a missing cause counts as normal clearing, 16
    std::string text() const;     // "No cause" if there is none
};

constexpr uint8_t cause_unallocated_number = 1;
constexpr uint8_t cause_no_route_to_destination = 3;
constexpr uint8_t cause_normal = 16;
constexpr uint8_t cause_user_busy = 17;
constexpr uint8_t cause_no_user_responding = 18;
constexpr uint8_t cause_no_answer = 19;
constexpr uint8_t cause_subscriber_absent = 20;
constexpr uint8_t cause_call_rejected = 21;
constexpr uint8_t cause_routing_error = 25;
constexpr uint8_t cause_answered_elsewhere = 26;
constexpr uint8_t cause_destination_out_of_order = 27;
constexpr uint8_t cause_invalid_number = 28;
constexpr uint8_t cause_facility_rejected = 29;
constexpr uint8_t cause_normal_unspecified = 31;
constexpr uint8_t cause_no_circuit = 34;
constexpr uint8_t cause_temporary_failure = 41;
constexpr uint8_t cause_channel_unavailable = 44; // a line is full, or a peer can't be reached
constexpr uint8_t cause_resource_unavailable = 47;
constexpr uint8_t cause_outgoing_calls_barred = 52;
constexpr uint8_t cause_service_unavailable = 63;
constexpr uint8_t cause_facility_not_implemented = 69;
constexpr uint8_t cause_service_not_implemented = 79;
constexpr uint8_t cause_incompatible_destination = 88;
constexpr uint8_t cause_timer_expiry = 102;
constexpr uint8_t cause_handset_lost = 112; // not in Q.850: a DECT radio has lost the handset
constexpr uint8_t cause_interworking = 127;

enum class failure_causes : uint8_t { all, not_the_number };
// True if another route to the destination may succeed. That is so for the causes 1, 2, 3, 18, 34,
// 38, 41, 42, 44, 47 and 49. `which` can limit them to those from 34 on.
bool cause_in_failure_set(const cause_ie& cause, failure_causes which);

} // namespace tarv_os
