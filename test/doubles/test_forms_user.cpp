#include "common/os/debug.h"
#include "common/os/modular.h"
#include "common/pbx/forms/forms.h"
#include "test/test.h"

namespace tarv_os {

namespace {

// Ignores key presses. A scripted display may report to it even after the screen is destroyed.
class idle_forms_user final : public forms_user {
    void forms_event(forms_object&, const forms_event_record&) override {}
} idle_user;

// The user of one screen. It lives until the script destroys it.
class test_forms_screen_user final : public test_object {
public:
    test_forms_screen_user(const char* name, forms_app& app)
        : test_object(name), app_(app), screen_(app.create_screen("", idle_user)) {}
    ~test_forms_screen_user() override { app_.destroy_screen(screen_); }

    void exe(const script_element&) override {}

private:
    forms_app& app_;
    forms_screen& screen_;
};

class test_forms_app_user final : public test_object {
public:
    test_forms_app_user(const char* name, forms2& service)
        : test_object(name), app_(service.create_app(0, 0, idle_user)) {}

    void exe(const script_element& step) override {
        const script_element command = step.first_child();
        const std::string_view name = command.name();
        if (name == "create_screen")
            new test_forms_screen_user(command.attribute("ret"), app_);
        else if (name == "destroy_screen")
            destroy_screen(command.attribute("screen"));
        else
            command.ignore();
    }

private:
    static void destroy_screen(const char* name) {
        auto* screen =
            dynamic_cast<test_forms_screen_user*>(name ? find_test_object(name) : nullptr);
        if (!screen)
            fail("screen not found");
        delete screen;
    }

    forms_app& app_;
};

// Draws on the displays among its sub-objects, as the script says.
class test_forms_user final : public modular, public test_object {
public:
    explicit test_forms_user(arguments args) : modular(args[0], "MODULAR"), test_object(args[0]) {}

    serial* get_serial() override { return this; }
    bool configure(bool, arguments) override { return true; }
    packet xml_cmd(serial&, arguments, const char*, const ip_addr&) override { return {}; }

    void exe(const script_element& step) override {
        const script_element command = step.first_child();
        const std::string_view name = command.name();
        if (name == "find") {
            service_ = forms_lookup(*this, command.has("id") ? command.attribute("id") : "");
            service();
        } else if (name == "create_app") {
            new test_forms_app_user(command.attribute("ret"), service());
        } else {
            command.ignore();
        }
    }

private:
    forms2& service() const {
        if (!service_)
            fail("forms not found");
        return *service_;
    }

    forms2* service_ = nullptr;
};

modular_of<test_forms_user> test_forms_user_kind("test_forms_user");

} // namespace

} // namespace tarv_os
