// The supplementary services of an H.323 call (H.450).
#pragma once

#include "common/voip/signaling.h"

namespace tarv_os {

// The sort keys of facility packets that hold an APDU.
constexpr int32_t h450_standard_key = 1;
constexpr int32_t h450_vendor_key = 2;    // an operation that only devices of the own make know
int32_t h450_kind_of(const packet& apdu); // one of the two

// Turns facility events into APDUs and back, and pairs answers with their invokes.
class h450_entity final : public facility_entity {
public:
    MEM_CLASS(h450_entity, "h450_entity")

    h450_entity(serial& user, context_t context, uint16_t level, const char* name, bool trace);
    ~h450_entity() override;

    bool accepts(int32_t key) override;
    packet encode(const event& facility) override;
    event decode(const packet& apdu) override;
};

} // namespace tarv_os
