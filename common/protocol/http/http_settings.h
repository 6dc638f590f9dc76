// What the connections of a web server need to know of it.
#pragma once

#include "common/protocol/http/http_access.h"

namespace tarv_os {

struct http_settings {
    bool basic_allowed = true;
    bool force_https = false;
    bool protect_all = false;
    bool http_trace = false;
    bool cfg_trace = false;
    bool servlet_trace = false;
    uint32_t https_port = 443;
    std::string home; // the path that stands for "/"
    std::string realm;
    std::array<uint32_t, 2> random{}; // for nonces; they change every ten minutes
    http_public_paths public_paths;
};

} // namespace tarv_os
