// Application sharing as its users see it: a provider makes and deletes meetings, and answers each
// request with its result. Who has made a provider owns it, and deletes it after the close result.
//
// The providers, in this folder:
//     static_meeting_client   hands out two configured URLs
//     livemeeting_client      asks a conference centre
//     webex_client            asks a meeting service
//     http_meeting_client     what the last two share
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
    http_status, // which is the value
    unexpected_response,
};
text appshare_error_text(appshare_error code, uint32_t value); // none for none

struct appshare_event_create {
    static constexpr event_type type{0x2f00, "APPSHARE_CREATE"};
    text name;
    text title;
};

struct appshare_event_create_result {
    static constexpr event_type type{0x2f01, "APPSHARE_CREATE_RESULT"};
    std::shared_ptr<appshare_meeting> meeting; // none when it has failed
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

// Only when all requests have had their results; none may follow.
struct appshare_event_close {
    static constexpr event_type type{0x2f04, "APPSHARE_CLOSE"};
};

struct appshare_event_close_result {
    static constexpr event_type type{0x2f05, "APPSHARE_CLOSE_RESULT"};
};

} // namespace tarv_os
