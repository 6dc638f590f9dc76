// Requests to store records in the flash memory, and their answers.
#pragma once

#include "common/lib/packet.h"
#include "common/os/event.h"

namespace tarv_os {

struct flash_event_collect_records {
    static constexpr event_type type{0x1e00, "FLASH_COLLECT_RECORDS"};
};

struct flash_event_collect_records_result {
    static constexpr event_type type{0x1e01, "FLASH_COLLECT_RECORDS_RESULT"};
};

struct flash_event_create_record {
    static constexpr event_type type{0x1e02, "FLASH_CREATE_RECORD"};
    packet data;
    context_t context = 0; // returned with the result
};

struct flash_event_create_record_result {
    static constexpr event_type type{0x1e03, "FLASH_CREATE_RECORD_RESULT"};
    packet data;         // the record as stored
    uint32_t record = 0; // identifies the record from now on
    context_t context = 0;
};

struct flash_event_replace_record {
    static constexpr event_type type{0x1e06, "FLASH_REPLACE_RECORD"};
    uint32_t record = 0;
    packet data;
};

struct flash_event_discard_record {
    static constexpr event_type type{0x1e08, "FLASH_DISCARD_RECORD"};
    uint32_t record = 0;
};

struct flash_event_owner_reset {
    static constexpr event_type type{0x1e0a, "FLASH_OWNER_RESET"};
};

} // namespace tarv_os
