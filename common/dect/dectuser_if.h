// A user of the PBX who has a handset of the DECT system, as master and administration see him.
#pragma once

#include "common/os/kernel.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

// Only the database changes it. It may end with any event, so keep his GUID, not the record.
struct dectuser_if {
    tarv_os::guid guid{};  // of his entry in the directory
    endpoint_addr address; // long name, display name, number and H.323 name
    std::string password;  // at most 24 bytes; empty: none
    text auth;             // the name that he authenticates with
    bool hot_desk = false; // he exists for as long as he is logged in at a handset
    std::string repsrc;    // the system that his entry is replicated from, such as "ad"
    uint32_t usn = 0;      // of his entry
};

} // namespace tarv_os
