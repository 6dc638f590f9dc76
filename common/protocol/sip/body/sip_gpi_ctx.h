// A call that is indicated to a member of a pickup group.
#pragma once

#include "common/lib/str.h"
#include "common/os/memory.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// An indicated call. It belongs to the control call that reports it to the group member.
struct sip_gpi_ctx {
    MEM_CLASS(sip_gpi_ctx, "sip_gpi_ctx")

    explicit sip_gpi_ctx(const call_identifier& dialog_id); // takes a new sequence number

    // Creates the body of a NOTIFY. The parties become URIs of the given domain. Returns an empty
    // text if the body would be too long.
    std::string encode_dialog_info(uint32_t version, const text& entity, str::view domain) const;

    const uint32_t sequence;
    const call_identifier dialog_id;
    bool recipient = false;
    int32_t park_position = 0;
    int32_t call_state = 0;
    int32_t call_type = 0;
    sig_party local;
    sig_party remote;
};

} // namespace tarv_os
