// Monitors, by which users watch others or a group, and the map of this folder.
//
//   monitor_binding.h  how a monitor finds its target, here or at another PBX
//   service_calls.h    subscriptions of phones, which ask by a call that subscription.h keeps
//   user_completions.h callers who wait until a user can be called again
//   pbx_im_session.h   chats
//
// A user's presence, and the rights to see it, are in users/: user_presence.h and user_watchers.h.
#pragma once

#include "common/pbx/pbx_observers.h"

#include <memory>

namespace tarv_os {

class pbx_monitor;

// Deleting the handle ends the monitor silently, even within its observer's operations.
struct monitor_closer {
    void operator()(pbx_monitor* monitor) const;
};
using monitor_handle = std::unique_ptr<pbx_monitor, monitor_closer>;

// Whether to try again every 20 seconds while the target is unavailable.
enum class monitor_retry : bool { no, yes };

// The target is named as the user would dial it. A name that begins with '.' is a group. If this
// PBX serves the target, the observer is notified of the present state before these functions
// return, and must exist until then.
monitor_handle monitor_presence(pbx_user& user, pbx_presence_info& info, sig_party target,
                                monitor_retry retry = monitor_retry::yes);
monitor_handle monitor_dialog(pbx_user& user, pbx_dialog_info& info, sig_party target);

// Opens the display of a special object.
monitor_handle open_gui(pbx_user& user, pbx_gui_info& info, sig_party target);
void send_gui_command(const monitor_handle& gui, std::string_view command);

} // namespace tarv_os
