// The one chat room of a conference: every session to the object is a member.
#pragma once

#include "common/os/retire.h"
#include "common/pbx/conference/conference_room.h"
#include "common/pbx/pbx_observers.h"

namespace tarv_os {

class pbx_conference_im_ep;
struct pbx_conference_im_room;

class pbx_conference_im final : private pbx_im_session_info {
public:
    pbx_conference_im(pbx_user& user, const pbx_conference_config& config, uint16_t instance);
    ~pbx_conference_im(); // ends the sessions

    // Called by the members.
    const pbx_conference_config& config() const { return config_; }
    void relay(const pbx_conference_im_ep& from, const fty_event_im_message& message) const;
    void send_participants() const;
    void remove(pbx_conference_im_ep& member);

private:
    void im_session_added(pbx_im_session& session) override;
    void im_session_deleted(pbx_im_session& session) override;
    void trace(const char* what, const pbx_im_session& session) const;
    std::vector<pbx_conference_im_ep*> members() const; // valid until the handler returns

    pbx_user& user_;
    const pbx_conference_config& config_;
    const uint16_t instance_;                      // the object's number in traces
    std::unique_ptr<pbx_conference_im_room> room_; // exists while the room has members
};

} // namespace tarv_os
