// A chat: a call without media that begins with FTY_IM_SETUP and carries FTY_IM_MESSAGE.
#pragma once

#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

// The leg of a user who chats through an application in this device instead of a phone. Its
// endpoints may keep a pointer to it until they get im_state::down or call leave().
class pbx_im_session final : public pbx_connector_api {
public:
    MEM_CLASS(pbx_im_session, "pbx_im_session")
    explicit pbx_im_session(pbx_api& pbx) : pbx_connector_api(pbx) {}

    const endpoint_addr& remote() const { return parties().remote; }

    void add_ep(pbx_im_session_ep& ep); // the first endpoint sends an alert to the other side
    void accept(pbx_im_session_ep& ep); // this endpoint takes the chat; all others are removed
    void send(const pbx_im_session_ep& from, fty_event_im_message message);
    // The session ends with its last endpoint. remove_ep() notifies the endpoint, leave() doesn't.
    void remove_ep(pbx_im_session_ep& ep, const cause_ie& cause = {});
    void leave(pbx_im_session_ep& ep, const cause_ie& cause = {});

    // Offers the chat to the user's observers.
    void offer(pbx_user& user, pbx_connector_api& caller);

private:
    void send(event e) override;
    void on_end() override;
    void report_state(im_state state);

    observer_list<pbx_im_session_ep> endpoints_;
    user_ref offered_to_;
};

// Opens a chat. Null if the target can't be reached, or if the session has already ended.
pbx_im_session* im_call(pbx_user& user, pbx_im_session_ep& ep, const sig_party& target);

// Converts a number that `own` would dial, for a list of participants that `reader` gets.
party_number number_for_reader(const party_number& number, const pbx_user& own,
                               const endpoint_addr& reader);

// Offers the chat that the leg opens to the applications of the called user. False if there are
// none: the chat is then for the user's phones.
bool offer_im_session(pbx_connector_api& caller);

} // namespace tarv_os
