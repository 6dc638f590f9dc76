#include "common/pbx/appshare/appshare.h"

#include "common/lib/format.h"
#include "common/os/debug.h"

namespace tarv_os {

text appshare_error_text(appshare_error code, uint32_t value) {
    switch (code) {
    case appshare_error::none:
        return {};
    case appshare_error::busy:
        return "Busy";
    case appshare_error::invalid_parameters:
        return "Invalid parameters";
    case appshare_error::no_http_client:
        return "Could not create HTTP client";
    case appshare_error::http_status:
        return lib_string("HTTP %i", static_cast<int32_t>(value));
    case appshare_error::unexpected_response:
        return "Unexpected response from server";
    }
    return "";
}

void appshare_event_create_result::trace(trace_text& out) const {
    out.print("APPSHARE_CREATE_RESULT(%s)", meeting ? "success" : "failed");
}

} // namespace tarv_os
