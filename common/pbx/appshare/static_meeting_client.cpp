#include "common/pbx/appshare/static_meeting_client.h"

namespace tarv_os {
namespace {

class static_meeting final : public appshare_meeting {
public:
    MEM_CLASS(static_meeting, "static_meeting")
    static_meeting(text presenter, text attendee)
        : presenter_(std::move(presenter)), attendee_(std::move(attendee)) {}

    const text& presenter_url() const override { return presenter_; }
    const text& attendee_url() const override { return attendee_; }

private:
    const text presenter_;
    const text attendee_;
};

} // namespace

static_meeting_client::static_meeting_client(serial& user, text presenter_url, text attendee_url)
    : serial(user, "STATIC_MEETING_CLIENT", mem_stamp_of_block(this)),
      presenter_url_(std::move(presenter_url)), attendee_url_(std::move(attendee_url)) {}

void static_meeting_client::serial_event(serial* sender, event& e) {
    if (e.is<appshare_event_create>())
        send(serial_ref(sender),
             appshare_event_create_result{
                 .meeting = std::make_unique<static_meeting>(presenter_url_, attendee_url_)});
    else if (e.is<appshare_event_delete>())
        send(serial_ref(sender), appshare_event_delete_result{});
    else if (e.is<appshare_event_close>())
        send(serial_ref(sender), appshare_event_close_result{});
}

} // namespace tarv_os
