#include "common/pbx/forms/forms.h"

#include "common/os/debug.h"
#include "common/os/modular.h"
#include "test/unit/script_run.h"

using namespace tarv_os;

namespace {

// Plays the code under test: shows a screen and records the key presses on it.
class greeting final : public modular, public forms_user {
public:
    explicit greeting(arguments args) : modular(args[0], "GREETING") {}
    bool configure(bool, arguments) override { return true; }

    packet xml_cmd(serial&, arguments words, const char*, const ip_addr&) override {
        forms_app& app = forms_lookup(*this, words[0])->create_app(7, 0, *this);
        screen_ = &app.create_screen("Hello", *this);
        return {};
    }
    void forms_event(forms_object& from, const forms_event_record& e) override {
        debug::printf("screen: %u, type: %u, size: %u, code: %u", &from == screen_, e.type, e.size,
                      e.code);
    }

private:
    forms_screen* screen_ = nullptr;
};
modular_of<greeting> greeting_kind("test_greeting");

} // namespace

TEST(forms_double, reports_key_presses_of_the_script) {
    const script_run run(R"(
        <exe obj="modman"><start cmdline="test_greeting G"/></exe>
        <exe obj="modman"><cmd cmdline="G test_forms PHONE"/></exe>
        <exe obj="modman"><start cmdline="test_serial ADMIN"/></exe>
        <exe obj="ADMIN"><ev dst="G"><module_cmd><data data=" PHONE"/></module_cmd></ev></exe>
        <chk obj="PHONE"><create_app ret="app"/></chk>
        <chk obj="app"><create_screen ret="screen"/></chk>
        <exe obj="screen"><forms_event event_type="3" event_size="0"/></exe>)");
    EXPECT_EQ(run.error, "");
    expect_shown(run, "screen: 1, type: 3, size: 0, code: 0");
}

TEST(forms_double, ends_the_run_at_wrong_steps) {
    const std::string phone = R"(
        <exe obj="modman"><start cmdline="test_forms_user MENU"/></exe>
        <exe obj="modman"><cmd cmdline="MENU test_forms PHONE"/></exe>)";
    const std::string create_app = phone + R"(
        <exe obj="MENU"><find id="PHONE"/></exe>
        <exe obj="MENU"><create_app ret="menu"/></exe>)";
    const std::string create_screen = create_app + R"(
        <chk obj="PHONE"><create_app ret="app"/></chk>
        <exe obj="menu"><create_screen ret="first"/></exe>)";
    const std::string destroy_screen = create_screen + R"(
        <chk obj="app"><create_screen ret="screen"/></chk>
        <exe obj="menu"><destroy_screen screen="first"/></exe>)";
    expect_runs({
        {phone + R"(<exe obj="MENU"><find id="FAX"/></exe>)", "forms not found", ""},
        {phone + R"(<exe obj="MENU"><create_app ret="menu"/></exe>)", "forms not found", ""},
        {create_app, "test_forms::create_app", R"(<chk obj="PHONE"><create_app ret=""/></chk>)"},
        {create_app + R"(<chk obj="PHONE"><create_app/></chk>)", "test_forms::create_app", ""},
        {create_screen, "test_forms::create_screen",
         R"(<chk obj="app"><create_screen ret=""/></chk>)"},
        {destroy_screen, "test_forms::create_screen", R"(<chk obj="app"><destroy_screen/></chk>)"},
        {destroy_screen + R"(<chk obj="app"><destroy_screen screen="app"/></chk>)", "wrong screen",
         R"(came: screen="screen")"},
    });
}
