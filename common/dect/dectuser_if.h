// A PBX user who has a DECT handset, as seen by the master and the administration.
#pragma once

#include "common/os/kernel.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

// Only the user database changes this record. Any event may delete the record, so keep the GUID,
// not a pointer.
struct dectuser_if {
    tarv_os::guid guid{};  // GUID of the directory entry
    endpoint_addr address; // long name, display name, number and H.323 name
    std::string password;  // at most 24 bytes; empty: none
    text auth;             // user name for authentication
    bool hot_desk = false; // the user exists only while logged in at a handset
    std::string repsrc;    // system from which the entry is replicated, such as "ad"
    uint32_t usn = 0;      // update sequence number of the directory entry
};

} // namespace tarv_os
