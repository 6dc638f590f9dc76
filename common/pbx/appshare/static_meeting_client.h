// Application sharing that uses the same two URLs for all meetings.
#pragma once

#include "common/pbx/appshare/appshare.h"

namespace tarv_os {

class static_meeting_client final : public serial {
public:
    MEM_CLASS(static_meeting_client, "static_meeting_client")
    static_meeting_client(serial& user, text presenter_url, text attendee_url);

private:
    void serial_event(serial* sender, event& e) override;

    const text presenter_url_;
    const text attendee_url_;
};

} // namespace tarv_os
