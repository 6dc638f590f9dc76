#include "common/pbx/client/chat/client_im_meeting.h"

#include "common/os/debug.h"
#include "common/pbx/client/chat/chat_meetings.h"
#include "common/pbx/client/client.h"

namespace tarv_os {

pbx_client_im_meeting::pbx_client_im_meeting(pbx_client& client, chat_meetings& meetings)
    : serial(client, "PBX_CLIENT_IM_MEETING", 0), client_(client), meetings_(&meetings) {}

pbx_client_im_meeting::~pbx_client_im_meeting() {
    watch("_pbx_client_im_meeting");
}

void pbx_client_im_meeting::create(text name, text owner) {
    provider_ = client_.create_appshare_client(*this);
    if (!provider_)
        return;
    awaits_result_ = true;
    send(*provider_, appshare_event_create{.name = std::move(name), .title = std::move(owner)});
}

void pbx_client_im_meeting::serial_event(serial*, event& e) {
    using meeting = pbx_client_im_meeting;
    dispatch<&meeting::on_created, &meeting::on_deleted, &meeting::on_closed>(*this, e);
}

void pbx_client_im_meeting::on_created(appshare_event_create_result& result) {
    awaits_result_ = false;
    meeting_ = std::move(result.meeting);
    if (!meetings_)
        delete_meeting();
    else if (meeting_)
        meetings_->meeting_created();
    else
        meetings_->meeting_failed(appshare_error_text(result.code, result.value));
}

void pbx_client_im_meeting::remove() {
    meetings_ = nullptr;
    if (!provider_)
        release();
    else if (!awaits_result_)
        delete_meeting();
}

// A provider accepts no more requests after the close.
void pbx_client_im_meeting::delete_meeting() {
    if (meeting_)
        send(*provider_, appshare_event_delete{.meeting = std::move(meeting_)});
    else
        send(*provider_, appshare_event_close{});
}

void pbx_client_im_meeting::on_deleted(appshare_event_delete_result&) {
    send(*provider_, appshare_event_close{});
}

void pbx_client_im_meeting::on_closed(appshare_event_close_result&) {
    release();
}

void pbx_client_im_meeting::release() {
    send(client_, serial_event_close{.closing = this});
}

} // namespace tarv_os
