// Doubles of PBX applications that watch the presence and the calls of users.
#include "common/os/debug.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/watch/monitors.h"
#include "test/doubles/pbx/test_pbx_observers.h"
#include "test/script_form.h"
#include "test/values.h"

namespace tarv_os {

namespace {

class test_pbx_dialog_connector final : public pbx_observer_double, public pbx_intercept {
public:
    test_pbx_dialog_connector(const char* name, const pbx_connector_api& leg)
        : pbx_observer_double(name), leg_id_(leg.id()) {}

    bool holds(const pbx_connector_api& leg) const { return leg.id() == leg_id_; }

private:
    void remove() override {}
    void leg_ended(pbx_connector_api&) override { watch("_test_pbx_dialog_connector"); }

    void new_state(uint16_t flags, const char* message, bool repeat) override {
        const std::string came = lib_string("state=\"0x%x\" msg=\"%s\"", flags, message);
        const script_element step = expect("new_state", came);
        expect_number(step, "state", flags);
        expect_number(step, "update", repeat);
        if (const char* expected = step.attribute("msg"); expected && text(expected) != message)
            unexpected_call("new_state", came, "new_state");
    }

    const uint32_t leg_id_;
};

class test_pbx_dialog_info final : public pbx_observer_double, pbx_dialog_info {
public:
    test_pbx_dialog_info(const char* name, pbx_user& user, const sig_party& target)
        : pbx_observer_double(name), monitor_(monitor_dialog(user, *this, target)) {}

private:
    void monitor_state(const endpoint_addr&, bool up, uint32_t) override {
        expect_flag("monitor_state", "up", up);
    }

    void dialog_added(pbx_connector_api& leg, bool) override {
        if (const char* name = expect("dialog_added").attribute("connector"))
            leg.intercepts().make<test_pbx_dialog_connector>(name, leg);
    }

    void dialog_deleted(pbx_connector_api& leg) override {
        const char* name = expect("dialog_deleted").attribute("connector");
        const test_object* named = name ? find_test_object(name) : nullptr;
        const auto* connector = dynamic_cast<const test_pbx_dialog_connector*>(named);
        if (named && !(connector && connector->holds(leg)))
            fail("dialog_deleted");
    }

    const monitor_handle monitor_;
};

class test_pbx_presence_info final : public pbx_observer_double, pbx_presence_info {
public:
    test_pbx_presence_info(const char* name, pbx_user& user, const sig_party& target,
                           monitor_retry retry)
        : pbx_observer_double(name), monitor_(monitor_presence(user, *this, target, retry)) {}

private:
    void monitor_state(const endpoint_addr&, bool up, uint32_t) override {
        expect_flag("monitor_state", "up", up);
    }

    void presence_update(const std::vector<fty_event_presence_notify>& entries) override {
        const script_element step = optional_call("presence_update");
        script_element element = step.first_child();
        bool as_many = static_cast<bool>(step);
        for (const event entry : entries) {
            as_many &= static_cast<bool>(element);
            if (element && check_event(entry, element).expected)
                compare_event("presence_update", element, entry);
            element = element.next_sibling();
        }
        if (as_many && !element)
            return;
        std::string came;
        for (const event entry : entries)
            came += source_of(entry);
        unexpected_content("presence_update", came);
    }

    const monitor_handle monitor_;
};

} // namespace

void test_create_dialog_monitor(pbx_user& user, const script_element& command) {
    if (const auto target = test_read_target(command); target && command.has("info"))
        new test_pbx_dialog_info(command.attribute("info"), user, *target);
}

void test_create_presence_monitor(pbx_user& user, const script_element& command) {
    constexpr uint32_t no_retry = 1;
    const bool once = test_read_flags(command.attribute("options")) & no_retry;
    if (const auto target = test_read_target(command); target && command.has("info"))
        new test_pbx_presence_info(command.attribute("info"), user, *target,
                                   once ? monitor_retry::no : monitor_retry::yes);
}

} // namespace tarv_os
