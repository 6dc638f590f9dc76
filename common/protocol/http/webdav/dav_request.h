// A parsed WebDAV request.
#pragma once

#include "common/protocol/http/http_head.h"
#include "common/protocol/http/webdav/dav_path.h"

namespace tarv_os {

struct dav_request {
    ip_addr client;
    http_head head;
    dav_path path;
    dav_place place;
};

} // namespace tarv_os
