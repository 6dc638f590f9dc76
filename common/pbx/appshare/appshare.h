// Interface of application sharing. A provider creates and deletes meetings, and answers each
// request with a result event. Its creator owns it, and deletes it after the close result.
//
// The providers, in this folder:
//     static_meeting_client   hands out two configured URLs
//     livemeeting_client      asks a conference centre
//     webex_client            asks a meeting service
//     http_meeting_client     base class of the last two
#pragma once

#include "common/os/event.h"

namespace tarv_os {

class appshare_meeting {
public:
    virtual ~appshare_meeting() = default;
    virtual const text& presenter_url() const = 0;
    virtual const text& attendee_url() const = 0;
};

enum class appshare_error : uint32_t {
    none,
    busy,
    invalid_parameters,
    no_http_client,
    http_status, // the event's value is the HTTP status
    unexpected_response,
};
text appshare_error_text(appshare_error code, uint32_t value); // empty for appshare_error::none

struct appshare_event_create {
    static constexpr event_type type{0x2f00, "APPSHARE_CREATE"};
    text name;
    text title;
};

struct appshare_event_create_result {
    static constexpr event_type type{0x2f01, "APPSHARE_CREATE_RESULT"};
    std::shared_ptr<appshare_meeting> meeting; // null on failure
    appshare_error code = appshare_error::none;
    uint32_t value = 0;
    void trace(trace_text& out) const;
};

struct appshare_event_delete {
    static constexpr event_type type{0x2f02, "APPSHARE_DELETE"};
    std::shared_ptr<appshare_meeting> meeting;
};

struct appshare_event_delete_result {
    static constexpr event_type type{0x2f03, "APPSHARE_DELETE_RESULT"};
};

// Ends the provider. Sent after all requests have been answered; no further request may follow.
struct appshare_event_close {
    static constexpr event_type type{0x2f04, "APPSHARE_CLOSE"};
};

struct appshare_event_close_result {
    static constexpr event_type type{0x2f05, "APPSHARE_CLOSE_RESULT"};
};

} // namespace tarv_os
