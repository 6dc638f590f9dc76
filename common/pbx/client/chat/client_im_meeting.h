// A chat's meeting at a provider of application sharing.
#pragma once

#include "common/os/event.h"
#include "common/pbx/appshare/appshare.h"

namespace tarv_os {

class pbx_client;
class chat_meetings;

// Owned by the client module, since it may still have to delete the meeting after the chat has
// ended.
class pbx_client_im_meeting final : public serial {
public:
    MEM_CLASS(pbx_client_im_meeting, "pbx_client_im_meeting")
    pbx_client_im_meeting(pbx_client& client, chat_meetings& meetings);
    ~pbx_client_im_meeting() override;

    void create(text name, text owner);
    // Null until the provider has created the meeting.
    const appshare_meeting* urls() const { return meeting_.get(); }
    // Detaches this object from its chat; it then deletes the meeting at the provider.
    void remove();

private:
    void serial_event(serial* sender, event& e) override;
    void on_created(appshare_event_create_result& result);
    void on_deleted(appshare_event_delete_result&);
    void on_closed(appshare_event_close_result&);
    void delete_meeting();
    void release();

    pbx_client& client_;
    chat_meetings* meetings_; // null after remove()
    std::unique_ptr<serial> provider_;
    std::shared_ptr<appshare_meeting> meeting_;
    bool awaits_result_ = false;
};

} // namespace tarv_os
