// Settings of a web server that its connections use.
#pragma once

#include "common/os/trace_switch.h"
#include "common/protocol/http/http_access.h"

namespace tarv_os {

struct http_settings {
    bool basic_allowed = true;
    bool force_https = false;
    bool protect_all = false;
    trace_switch http_trace;
    bool cfg_trace = false;
    trace_switch servlet_trace;
    uint32_t https_port = 443;
    std::string home; // the path served for "/"
    std::string realm;
    std::array<uint32_t, 2> random{}; // random numbers for nonces; replaced every ten minutes
    http_public_paths public_paths;
};

} // namespace tarv_os
