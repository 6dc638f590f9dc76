// The supplementary services of an H.323 call (H.450), and the map of this folder:
//
//     h450_entity      frames APDUs and keeps the invokes that wait for an answer
//     h450_operation   the table of operations
//     h450_fields      pairs members of events with components, for both directions
//     h450_types       the envelope and the shared types
//     the others       one or more services each: their types, pairs and rows
#pragma once

#include "common/voip/signaling.h"

#include <deque>
#include <map>

namespace tarv_os {

class asn1_context;
namespace h450 {
struct operation_use;
}

// The sort keys of facility packets that hold an APDU.
constexpr int32_t h450_standard_key = 1;
constexpr int32_t h450_vendor_key = 2;    // an operation known only to devices of the same vendor
int32_t h450_kind_of(const packet& apdu); // returns the sort key for an APDU
// Whether the sender of the APDUs now holds the call. None if they don't change that.
std::optional<bool> h450_hold_by(const packet_list& apdus);

// An invoke that waits for its answer.
struct h450_op {
    MEM_CLASS(h450_op, "h450_op")
    uint16_t invoke_id = 0;
    int opcode = 0;
    uint16_t procedure = 0; // procedure of a diversion, which the answer doesn't repeat
};

// Turns facility events into APDUs and back, and pairs answers with their invokes.
class h450_entity final : public facility_entity {
public:
    MEM_CLASS(h450_entity, "h450_entity")

    h450_entity(serial& user, context_t context, uint16_t level, const char* name, bool trace);
    ~h450_entity() override;

    bool accepts(int32_t key) override;
    packet encode(const event& facility) override;
    event decode(const packet& apdu) override;

private:
    packet write(const h450::operation_use& use, const event& facility, uint16_t invoke_id);
    packet encode_invoke(const h450::operation_use& use, const event& facility);
    packet encode_answer(const std::vector<h450::operation_use>& uses, const event& facility);
    event decode_invoke(asn1_context& context);
    event decode_result(asn1_context& context);
    event decode_error(asn1_context& context);
    const h450_op* find_own(int32_t invoke_id) const;

    uint16_t last_invoke_id_ = 0;
    std::map<uint16_t, std::unique_ptr<h450_op>> own_ops_;             // by invoke id
    std::map<int, std::deque<std::unique_ptr<h450_op>>> received_ops_; // by code, oldest first
};

} // namespace tarv_os
