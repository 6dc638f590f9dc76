#include "common/pbx/users/user_im.h"

#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

void user_im::add_info(pbx_im_session_info& info, presence_of state) {
    observers_.add(info);
    set_im_state(info, state);
}

void user_im::remove_info(pbx_im_session_info& info) {
    observers_.remove(info);
    set_im_state(info, presence_of::closed);
}

void user_im::set_im_state(const pbx_im_session_info& info, presence_of state) {
    const bool was_open = is_open();
    if (state == presence_of::open)
        open_.insert(&info);
    else
        open_.erase(&info);
    if (is_open() != was_open)
        user_.state_changed();
}

} // namespace tarv_os
