// Login for modules that have no accounts and keep no sessions.
#pragma once

#include "common/os/module.h"

namespace tarv_os {

// Accepts administrators of the device and acknowledges logouts. Returns false for any other event.
inline bool answer_admin_login(serial& module, serial& client, const event& e) {
    if (const auto* login = e.as<module_event_login>())
        module.send(client, module_event_login_result{.ok = login->admin});
    else if (const auto* digest = e.as<module_event_login_digest>())
        module.send(client, module_event_login_result{.ok = digest->admin});
    else if (e.is<module_event_logout>())
        module.send(client, module_event_logout_result{});
    else
        return false;
    return true;
}

} // namespace tarv_os
