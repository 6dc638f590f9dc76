// The resource that the path of a request names: a firmware file, a place on a drive, or a command.
#pragma once

#include "common/protocol/http/http_head.h"
#include "common/protocol/http/http_settings.h"
#include "common/protocol/http/httpfile.h"

namespace tarv_os {

struct http_resource {
    // Finds the resource for a path. If the path is invalid, sets the header's `refusal`.
    static http_resource find(http_head& head, const http_settings& settings);

    httpfile_type type = httpfile_type::none;
    const httpfile* file = nullptr;
    uint16_t access_flags = 0; // flags of httpfile_flag
};

} // namespace tarv_os
