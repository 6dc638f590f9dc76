// The observers that accept chats for a user.
#pragma once

#include "common/pbx/pbx_observers.h"

#include <set>

namespace tarv_os {

class user_im {
public:
    enum class presence_of : bool { closed, open };

    explicit user_im(pbx_user& user) : user_(user) {}

    // The user can receive chats while at least one observer has the state `open`. Observers must
    // leave by remove_info(), which updates that state.
    void add_info(pbx_im_session_info& info, presence_of state = presence_of::closed);
    void remove_info(pbx_im_session_info& info);
    void set_im_state(const pbx_im_session_info& info, presence_of state);

    bool is_open() const { return !open_.empty(); }
    const observer_list<pbx_im_session_info>& observers() const { return observers_; }

private:
    pbx_user& user_;
    observer_list<pbx_im_session_info> observers_;
    std::set<const pbx_im_session_info*> open_;
};

} // namespace tarv_os
