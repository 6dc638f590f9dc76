// The properties of resources, as PROPFIND asks for them and a "multistatus" tells them (RFC 4918).
#pragma once

#include "common/os/file_events.h"
#include "common/protocol/http/webdav/dav_path.h"

namespace tarv_os {

struct webdav_lock;

constexpr int max_dav_body = 3999; // what follows is not read

// A file or folder; without a name the one that the request names.
using dav_entry = file_event_readdir_result;

class dav_properties {
public:
    static constexpr char head[] =
        "<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n<DAV:multistatus xmlns:DAV=\"DAV:\">";
    static constexpr char foot[] = "</DAV:multistatus>";

    dav_properties() = default;                  // all of them
    explicit dav_properties(const packet& body); // those that a "propfind" names

    packet response(const dav_path& path, const dav_entry& entry, const webdav_lock* lock) const;

private:
    uint32_t wanted_ = UINT32_MAX;
};

} // namespace tarv_os
