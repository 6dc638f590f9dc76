#include "common/os/module.h"
#include "test/script_form.h"

namespace tarv_os {

static const script_form module_cmd([](module_event_cmd& e, script_fields& f) {
    f("data", e.data);
    f("context", e.context, as::not_compared);
});

static const script_form module_cmd_result([](module_event_cmd_result& e, script_fields& f) {
    f("data", e.data);
    f("context", e.context, as::not_compared);
});

static const script_form module_login([](module_event_login& e, script_fields& f) {
    f("user", e.user, as::not_compared);
    f("password", e.password, as::not_compared);
    f("module", e.module, as::not_compared);
    f("addr", e.addr, as::not_compared);
    f("create-session", e.create_session, as::not_compared);
    f("secure-channel", e.secure_channel, as::not_compared);
});

static const script_form module_login_digest([](module_event_login_digest& e, script_fields& f) {
    f("user", e.user, as::not_compared);
    f("module", e.module, as::not_compared);
    f("create-session", e.create_session, as::not_compared);
    f("secure-channel", e.secure_channel, as::not_compared);
});

static const script_form module_login_result([](module_event_login_result& e, script_fields& f) {
    f("ok", e.ok);
    f("context", e.context, as::not_compared);
    f("redirect", e.redirect);
});

static const script_form module_logout([](module_event_logout& e, script_fields& f) {
    f("context", e.context);
});

static const script_form<module_event_logout_result> module_logout_result;

static const script_form module_message([](module_event_message& e, script_fields& f) {
    f("data", e.data);
    f("close", e.close);
    f("context", e.context, as::not_compared);
});

} // namespace tarv_os
