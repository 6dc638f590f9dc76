// Resource properties, as PROPFIND requests them and a "multistatus" returns them (RFC 4918).
#pragma once

#include "common/os/file_events.h"
#include "common/protocol/http/webdav/dav_path.h"

namespace tarv_os {

struct webdav_lock;

constexpr int max_dav_body = 3999; // limit of a request body; the rest is ignored

// A file or folder. Without a name, it is the requested resource itself.
using dav_entry = file_event_readdir_result;

class dav_properties {
public:
    static constexpr char head[] =
        "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n<DAV:multistatus xmlns:DAV=\"DAV:\">";
    static constexpr char foot[] = "</DAV:multistatus>";

    dav_properties() = default;                  // selects all properties
    explicit dav_properties(const packet& body); // selects the properties that a "propfind" names

    packet response(const dav_path& path, const dav_entry& entry, const webdav_lock* lock) const;

private:
    uint32_t wanted_ = UINT32_MAX;
};

} // namespace tarv_os
