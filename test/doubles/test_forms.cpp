#include "common/os/debug.h"
#include "common/os/modular.h"
#include "common/pbx/forms/forms.h"
#include "test/test.h"
#include "test/values.h"

namespace tarv_os {

namespace {

// Returns the step that answers a call. If the step is missing, the run ends with `error`.
script_element answer(test_object& asked, const char* call, const char* error,
                      const char* attribute = nullptr) {
    const script_element step = asked.optional_call(call);
    if (!step || (attribute && !step.has(attribute)))
        asked.unexpected_call(call, attribute ? script_attribute(attribute, "") : "", error);
    return step;
}

// Scripted applications and screens live until the run ends, because a display may still report
// events of a destroyed one.

class test_forms_screen final : public forms_screen, public test_object {
public:
    test_forms_screen(const char* name, forms_user& user) : test_object(name), user_(user) {}

    void exe(const script_element& step) override {
        const script_element command = step.first_child();
        if (command.name() != std::string_view("forms_event"))
            return command.ignore();
        forms_event_record e;
        test_read_attr_u32(e.type, command, "event_type");
        test_read_attr_u32(e.size, command, "event_size");
        user_.forms_event(*this, e);
    }

    forms_page* create_page(uint32_t, std::string_view, forms_user&) override { return nullptr; }
    void activate_page(forms_page&) override {}
    void destroy_page(forms_page&) override {}

private:
    forms_user& user_;
};

class test_forms_app final : public forms_app, public test_object {
public:
    test_forms_app(const char* name, uint32_t type) : test_object(name), type_(type) {}

    void exe(const script_element&) override {}

    forms_screen& create_screen(std::string_view, forms_user& user) override {
        const script_element step =
            answer(*this, "create_screen", "test_forms::create_screen", "ret");
        return *new test_forms_screen(step.attribute("ret"), user);
    }
    void destroy_screen(forms_screen& screen) override {
        const script_element step = answer(*this, "destroy_screen", "test_forms::create_screen");
        const char* name = step.attribute("screen");
        if (name && dynamic_cast<forms_screen*>(find_test_object(name)) != &screen) {
            remark("came: " +
                   script_attribute("screen", static_cast<test_forms_screen&>(screen).name()));
            fail("wrong screen");
        }
    }
    uint32_t get_app_type() const override { return type_; }

private:
    uint32_t type_;
};

// The display of a phone. It is a sub-object of the module that runs the code under test.
class test_forms final : public modular_entity, public forms2, public test_object {
public:
    test_forms(modular& owner, arguments args)
        : modular_entity(owner, args), test_object(args[1]) {}

    bool cmd(bool, arguments) override { return true; }
    void exe(const script_element&) override {}

    std::optional<forms_properties> get_properties() const override { return {}; }
    forms_app& create_app(uint32_t type, uint32_t, forms_user&) override {
        const script_element step = answer(*this, "create_app", "test_forms::create_app", "ret");
        return *new test_forms_app(step.attribute("ret"), type);
    }
    void activate_app(forms_app&) override {}
    void show_app(forms_app&) override {}
    void destroy_app(forms_app&) override {}
    void dimm_down(uint32_t) override {}
    void wake_up(uint32_t) override {}
    void test_mode(bool) override {}
    void draw_test_ext(uint32_t, std::string_view) override {}
};

modular_handler_of<test_forms> test_forms_handler("test_forms");

} // namespace

} // namespace tarv_os
