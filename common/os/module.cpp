#include "common/os/module.h"

#include "common/lib/format.h"

namespace tarv_os {

bool module_entity::answer(serial& sender, const event& e) {
    if (const auto* change = e.as<module_event_update>())
        get_serial()->send(sender, module_event_update_result{.result = update(change->data)});
    else if (e.is<module_event_leak_check>())
        get_serial()->send(sender, module_event_leak_check_result{});
    else
        return false;
    return true;
}

void module_event_login::trace(trace_text& out) const {
    out.print("MODULE_LOGIN(admin=%x, level=%x)", admin, level);
}

void module_event_login_digest::trace(trace_text& out) const {
    out.print("MODULE_LOGIN_DIGEST(admin=%x, level=%x)", admin, level);
}

void module_event_login_result::trace(trace_text& out) const {
    out.print("MODULE_LOGIN_RESULT(ok=%x)", ok);
}

void module_event_upload_result::trace(trace_text& out) const {
    out.print("MODULE_UPLOAD_RESULT complete=%u reset_required=%u info=%u", complete,
              reset_required, info ? 1 : 0);
}

void module_event_message::trace(trace_text& out) const {
    out.print("MODULE_MESSAGE%s", close ? " (close)" : "");
}

} // namespace tarv_os
