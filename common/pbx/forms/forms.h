// The display of a phone, as applications use it: an application has screens, a screen has pages,
// and a page has buttons and function keys.
#pragma once

#include "common/os/memory.h"

#include <optional>
#include <string_view>
#include <vector>

namespace tarv_os {

class modular;

// Base of all objects of an application on the display. Owned by the display's service.
class forms_object {
protected:
    ~forms_object() = default;
};

// An event from the display. Members that its type doesn't use are zero.
struct forms_event_record {
    static constexpr uint32_t app_state = 4000; // sent to an application
    static constexpr uint32_t screen_left = 4005;
    static constexpr uint32_t pressed = 4006;   // a button or a function key was pressed
    static constexpr uint32_t app_input = 4009; // sent to an application
    static constexpr uint32_t gone = 4011;      // an object of any kind has been deleted

    uint32_t type = 0;
    uint32_t size = 0; // size of the event in the display's own format, in bytes

    bool up = false; // the display is connected
    bool idle = false;
    bool discard = false;
    bool long_press = false;
    uint8_t code = 0;
    uint8_t flag = 0;
    uint8_t bank = 0;
};

// Receives the events of an object on the display. It must exist until the last event, `gone`. The
// object can be used until then, and as long as an object inside it exists.
class forms_user {
public:
    virtual void forms_event(forms_object& from, const forms_event_record& e) = 0;

protected:
    ~forms_user() = default;
};

class forms_button : public forms_object {
public:
    virtual void set_title(std::string_view title) = 0;
    virtual void set_subtitle(std::string_view subtitle) = 0;
    virtual void set_symbol(uint32_t symbol, uint8_t opacity) = 0;

protected:
    ~forms_button() = default;
};

// The state of a function key on the display. Icons are given by name; an empty name means no icon.
struct forms_key_update {
    uint8_t label_type = 0;
    uint8_t show = 0;
    std::string label;
    text on_icon;
    text off_icon;

    uint8_t partner_display = 0;
    bool inbound_call = false;
    std::string calling_number;
    std::string forwarding_number;
    uint32_t activity_text_id = 0;
    std::string presence_note;

    text icon;
    uint32_t lamp_mode = 0;

    bool operator==(const forms_key_update&) const = default;
};

class forms_fkey : public forms_object {
public:
    virtual void update(const forms_key_update& state) = 0;

protected:
    ~forms_fkey() = default;
};

class forms_page : public forms_object {
public:
    virtual forms_fkey& create_fkey(uint16_t number, forms_user& user) = 0;
    virtual forms_button& create_button(uint32_t options, std::string_view title,
                                        forms_user& user) = 0;
    virtual void change_title(std::string_view title) = 0;
    virtual void destroy_control(forms_button& button) = 0;
    virtual void destroy_control(forms_fkey& key) = 0;
    virtual void destroy_controls() = 0;

    forms_button& create_button_with_symbol(uint32_t options, std::string_view title,
                                            uint32_t symbol, forms_user& user);

    // Creates a button with a symbol. If `entries` is given, creates no button and returns null,
    // but adds an entry from which the button can be created later.
    struct button_entry {
        uint32_t symbol;
        std::string title;
    };
    forms_button* add_button(uint32_t options, std::string_view title, uint32_t symbol,
                             std::vector<button_entry>* entries, forms_user& user);

protected:
    ~forms_page() = default;
};

class forms_screen : public forms_object {
public:
    virtual forms_page* create_page(uint32_t options, std::string_view title,
                                    forms_user& user) = 0; // null if none can be created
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
    virtual std::optional<forms_properties> get_properties() const = 0; // none: no display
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

// The module's sub-object of that name; null if that isn't a display service.
forms2* forms_lookup(const modular& module, std::string_view name);

} // namespace tarv_os
