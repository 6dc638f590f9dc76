// The chats of a client, and the map of this folder.
//
//   client_im_session.h  one chat, of which the client is the hub
//   client_im_call.h     one party in a chat
//   chat_meetings.h      a chat's audio conference and its application sharing
//   client_audioconf.h   the call to the conference room
//   client_im_meeting.h  a chat's meeting at a provider of application sharing
#pragma once

#include "common/pbx/pbx_observers.h"

#include <map>
#include <memory>
#include <string>

namespace tarv_os {

class pbx_client_im_session;
class pbx_client_session;

class pbx_client_chats final : private pbx_im_session_info {
public:
    explicit pbx_client_chats(pbx_client_session& session);
    ~pbx_client_chats();

    void observe(); // receives chats that others open
    void set_status(std::string_view name);

    pbx_client_im_session& add(std::string_view pseudo = {});
    size_t count() const { return chats_.size(); }
    pbx_client_im_session* find(uint32_t id) const; // null if not found
    void end(pbx_client_im_session& chat);

private:
    void im_session_added(pbx_im_session& offered) override;

    pbx_client_session& session_;
    std::map<uint32_t, std::unique_ptr<pbx_client_im_session>> chats_;
    uint32_t next_id_ = 0;
};

} // namespace tarv_os
