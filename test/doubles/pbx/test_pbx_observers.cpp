#include "test/doubles/pbx/test_pbx_observers.h"

#include "common/os/debug.h"
#include "test/script_form.h"
#include "test/values.h"

namespace tarv_os {

void pbx_observer_double::exe(const script_element& step) {
    const script_element asked = step.first_child();
    const std::string_view name = asked ? asked.name() : "";
    if (name == "delete")
        remove();
    else
        command(name, asked);
    serial_queue_run();
}

script_element pbx_observer_double::expect(const char* notification,
                                           const std::string& attributes) {
    const script_element step = optional_call(notification);
    if (!step)
        unexpected_call(notification, attributes, notification);
    return step;
}

void pbx_observer_double::expect_flag(const char* notification, const char* attribute,
                                      bool delivered) {
    const std::string came = script_attribute(attribute, delivered ? "true" : "false");
    bool expected = delivered;
    test_read_attr_bool(expected, expect(notification, came), attribute);
    if (expected != delivered)
        unexpected_call(notification, came, notification);
}

void pbx_observer_double::expect_number(const script_element& step, const char* attribute,
                                        uint32_t delivered) {
    uint32_t expected = delivered;
    test_read_attr_flags(expected, step, attribute);
    if (expected != delivered)
        unexpected_call(step.name(), script_attribute(attribute, std::to_string(delivered)),
                        step.name());
}

script_element pbx_observer_double::expect_event(const char* notification, const event& delivered) {
    const script_element step = optional_call(notification);
    if (!step)
        unexpected_content(notification, source_of(delivered));
    compare_event(notification, step.first_child(), delivered);
    return step;
}

void pbx_observer_double::unexpected_content(const char* notification, const std::string& came) {
    remark(lib_string("came: <chk obj=\"%s\"><%s>%s</%s></chk>", name(), notification, came,
                      notification));
    fail(notification);
}

void pbx_observer_double::compare_event(const char* notification, const script_element& element,
                                        const event& delivered) {
    const checked_event checked = element ? check_event(delivered, element) : checked_event();
    if (checked.expected && !checked.difference)
        return;
    debug::print_event(delivered);
    remark("came: " + source_of(delivered));
    if (checked.difference)
        remark(lib_string("difference: %s", checked.difference));
    fail(notification);
}

std::optional<sig_party> test_read_target(const script_element& command) {
    const char *number = command.attribute("num"), *name = command.attribute("h323");
    if (!number && !name)
        return std::nullopt;
    return sig_party{party_number::from_text(number).if_digits(),
                     ucs2_text::from_utf8(name ? name : "", 128)};
}

} // namespace tarv_os
