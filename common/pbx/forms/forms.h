// What applications show on the display of a phone: an application has screens, and a screen has
// pages.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace tarv_os {

class forms_page;
class modular;

// Anything that an application has on the display. It belongs to the display's service.
class forms_object {
protected:
    ~forms_object() = default;
};

// A report of the display. What its type doesn't have is zero.
struct forms_event_record {
    uint32_t type = 0;
    uint32_t size = 0; // in bytes, as displays count it

    bool up = false; // 4000, for an application: the display is there
    bool idle = false;
    bool discard = false;    // 4005, for a screen
    bool long_press = false; // 4006, for a button or a function key
    uint8_t code = 0;        // 4009, for an application
    uint8_t flag = 0;
    uint8_t bank = 0;
};

// Hears what happens to an object that it had made, and outlives it.
class forms_user {
public:
    virtual void forms_event(forms_object& from, const forms_event_record& e) = 0;

protected:
    ~forms_user() = default;
};

class forms_screen : public forms_object {
public:
    virtual forms_page* create_page(uint32_t options, std::string_view title,
                                    forms_user& user) = 0; // null when it shows none
    virtual void activate_page(forms_page& page) = 0;
    virtual void destroy_page(forms_page& page) = 0;

protected:
    ~forms_screen() = default;
};

class forms_app : public forms_object {
public:
    virtual forms_screen& create_screen(std::string_view title, forms_user& user) = 0;
    virtual void destroy_screen(forms_screen& screen) = 0;
    virtual uint32_t get_app_type() const = 0;

protected:
    ~forms_app() = default;
};

struct forms_properties {
    uint32_t function_keys = 0;
};

// The service of one display.
class forms2 {
public:
    virtual std::optional<forms_properties> get_properties() const = 0; // none: no display is there
    virtual forms_app& create_app(uint32_t type, uint32_t position, forms_user& user) = 0;
    virtual void activate_app(forms_app& app) = 0;
    virtual void show_app(forms_app& app) = 0;
    virtual void destroy_app(forms_app& app) = 0;
    virtual void dimm_down(uint32_t backlight_level) = 0;
    virtual void wake_up(uint32_t backlight_level) = 0;
    virtual void test_mode(bool on) = 0;
    virtual void draw_test_ext(uint32_t pattern, std::string_view data) = 0;

protected:
    ~forms2() = default;
};

// The service that runs as the module's sub-object of that name; null for any other sub-object.
forms2* forms_lookup(const modular& module, std::string_view name);

} // namespace tarv_os
