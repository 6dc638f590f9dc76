#include "common/pbx/forms/forms_soap.h"

#include "common/os/debug.h"
#include "common/os/kernel.h"
#include "common/pbx/forms/forms_message.h"

namespace tarv_os {

static text new_id() {
    return lib_string("%x", kernel::box_unique_id());
}

// Represents one object on the display. Both sides identify it by its id.
class forms_soap_object : public btree_node, public list_element {
public:
    forms_soap_object(forms_soap& service, forms_object& self, forms_user& user)
        : id(new_id()), service_(service), self_(self), user_(&user) {
        service.objects_.put(*this);
    }
    // The objects inside this object have already been deleted.
    virtual ~forms_soap_object() { report({.type = forms_event_record::gone, .size = 8}); }

    virtual void recv(const received_forms_message& message) {
        if (!message.is("forms_event"))
            return;
        forms_event_record e{.type = static_cast<uint32_t>(message.get_int("event_type")),
                             .size = static_cast<uint32_t>(message.get_int("event_size"))};
        if (has_fields(e.type))
            read_forms_event_fields(message, e);
        report(e);
    }

    void report(const forms_event_record& e) {
        const bool last = e.type == forms_event_record::gone;
        if (forms_user* user = last ? std::exchange(user_, nullptr) : user_)
            user->forms_event(self_, e);
    }

    template <class Write = no_forms_parameters>
    void send(const char* method, Write write_parameters = {}) {
        service_.send(forms_message(id, method, write_parameters));
    }

    const text id;

protected:
    virtual bool has_fields(uint32_t /*event_type*/) const { return false; }

    forms_soap& service_;

private:
    forms_object& self_;
    forms_user* user_; // null after the last event
};

const text& forms_soap_id(const forms_soap_object& object) {
    return object.id;
}

// ---- Buttons and function keys

class forms_soap_page;

class forms_soap_button final : public forms_button, public forms_soap_object {
public:
    MEM_CLASS(forms_soap_button, "forms_soap_button")

    forms_soap_button(forms_soap& service, forms_soap_page& page, forms_user& user)
        : forms_soap_object(service, *this, user), page_(page) {}

    void set_title(std::string_view title) override {
        send("set_title", [&](soap_writer& m) { m.put_string("title", title); });
    }
    void set_subtitle(std::string_view subtitle) override {
        send("set_subtitle", [&](soap_writer& m) { m.put_string("subtitle", subtitle); });
    }
    void set_symbol(uint32_t symbol, uint8_t opacity) override {
        send("set_symbol",
             [&](soap_writer& m) { m.put_int("symbol", symbol).put_int("opacity", opacity); });
    }

    void recv(const received_forms_message& message) override;

private:
    bool has_fields(uint32_t type) const override { return type == forms_event_record::pressed; }

    forms_soap_page& page_;
};

class forms_soap_fkey final : public forms_fkey, public forms_soap_object {
public:
    MEM_CLASS(forms_soap_fkey, "forms_soap_fkey")

    forms_soap_fkey(forms_soap& service, forms_user& user)
        : forms_soap_object(service, *this, user) {}
    // Scripts expect this name when a function key is deleted. The deletion of a page isn't traced.
    ~forms_soap_fkey() override { watch("_forms_soap_page"); }

    void update(const forms_key_update& state) override;

private:
    bool has_fields(uint32_t type) const override { return type == forms_event_record::pressed; }

    forms_key_update shown_;
};

static void put_given(soap_writer& to, const char* name, uint32_t value) {
    if (value)
        to.put_int(name, value);
}

static void put_given(soap_writer& to, const char* name, const std::string& value) {
    if (!value.empty())
        to.put_string(name, value);
}

static void put_given(soap_writer& to, const char* name, const text& value) {
    if (value)
        to.put_string(name, value);
}

void forms_soap_fkey::update(const forms_key_update& state) {
    if (state == shown_)
        return;
    shown_ = state;
    send("update", [&](soap_writer& m) {
        soap_writer label = m.begin_struct("label");
        label.put_int("type", state.label_type).put_int("show", state.show);
        put_given(label, "text", state.label);
        put_given(label, "on_icon", state.on_icon);
        put_given(label, "off_icon", state.off_icon);

        soap_writer partner = m.begin_struct("partner");
        put_given(partner, "display", state.partner_display);
        put_given(partner, "inbound_call", state.inbound_call);
        put_given(partner, "cgpn", state.calling_number);
        put_given(partner, "cfpn", state.forwarding_number);
        put_given(partner, "activity_text_id", state.activity_text_id);
        put_given(partner, "presence_note", state.presence_note);

        m.begin_struct("pickup");
        m.begin_struct("presence");
        soap_writer icon = m.begin_struct("icon");
        put_given(icon, "name", state.icon);
        m.begin_struct("lamp").put_int("mode", state.lamp_mode);
    });
}

// ---- Pages

class forms_soap_page final : public forms_page, public forms_soap_object {
public:
    MEM_CLASS(forms_soap_page, "forms_soap_page")

    forms_soap_page(forms_soap& service, forms_user& user)
        : forms_soap_object(service, *this, user) {}

    forms_fkey& create_fkey(uint16_t number, forms_user& user) override {
        auto& key = keys_.put_tail(std::make_unique<forms_soap_fkey>(service_, user));
        send("create_fkey",
             [&](soap_writer& m) { m.put_string("new", key.id).put_int("id", number); });
        return key;
    }
    forms_button& create_button(uint32_t options, std::string_view title,
                                forms_user& user) override {
        auto& button =
            buttons_.put_tail(std::make_unique<forms_soap_button>(service_, *this, user));
        send("create_button", [&](soap_writer& m) {
            m.put_string("new", button.id).put_int("options", options).put_string("title", title);
        });
        return button;
    }
    void change_title(std::string_view title) override {
        send("change_title", [&](soap_writer& m) { m.put_string("title", title); });
    }

    // The display reports when the controls are gone.
    void destroy_control(forms_button& button) override {
        static_cast<forms_soap_button&>(button).send("destroy_control");
    }
    void destroy_control(forms_fkey& key) override {
        static_cast<forms_soap_fkey&>(key).send("destroy_control");
    }
    void destroy_controls() override { send("destroy_controls"); }

    void remove(forms_soap_button& button) { buttons_.remove(button); }

private:
    owning_list<forms_soap_fkey> keys_;
    owning_list<forms_soap_button> buttons_; // deleted before the keys
};

void forms_soap_button::recv(const received_forms_message& message) {
    if (message.is("delete"))
        page_.remove(*this);
    else
        forms_soap_object::recv(message);
}

// ---- Screens

class forms_soap_screen final : public forms_screen, public forms_soap_object {
public:
    MEM_CLASS(forms_soap_screen, "forms_soap_screen")

    forms_soap_screen(forms_soap& service, forms_user& user)
        : forms_soap_object(service, *this, user) {}

    forms_page* create_page(uint32_t options, std::string_view title, forms_user& user) override {
        auto& page = pages_.put_tail(std::make_unique<forms_soap_page>(service_, user));
        send("create_page", [&](soap_writer& m) {
            m.put_string("new", page.id).put_int("options", options).put_string("title", title);
        });
        return &page;
    }
    void activate_page(forms_page& page) override {
        static_cast<forms_soap_page&>(page).send("activate_page");
    }
    void destroy_page(forms_page& page) override {
        auto& destroyed = static_cast<forms_soap_page&>(page);
        destroyed.send("destroy_page");
        pages_.remove(destroyed);
    }

private:
    bool has_fields(uint32_t type) const override {
        return type == forms_event_record::screen_left;
    }

    owning_list<forms_soap_page> pages_;
};

// ---- Applications

class forms_soap_app final : public forms_app, public forms_soap_object {
public:
    MEM_CLASS(forms_soap_app, "forms_soap_app")

    forms_soap_app(forms_soap& service, uint32_t type, uint32_t position, forms_user& user)
        : forms_soap_object(service, *this, user), type(type), position(position) {}

    forms_screen& create_screen(std::string_view title, forms_user& user) override {
        auto& screen = screens_.put_tail(std::make_unique<forms_soap_screen>(service_, user));
        send("create_screen",
             [&](soap_writer& m) { m.put_string("new", screen.id).put_string("title", title); });
        return screen;
    }
    void destroy_screen(forms_screen& screen) override {
        auto& destroyed = static_cast<forms_soap_screen&>(screen);
        destroyed.send("destroy_screen");
        screens_.remove(destroyed);
    }
    uint32_t get_app_type() const override { return type; }

    void report_state(bool up) {
        report({.type = forms_event_record::app_state, .size = 10, .up = up});
    }

    const uint32_t type;
    const uint32_t position;

private:
    bool has_fields(uint32_t type) const override {
        return type == forms_event_record::app_state || type == forms_event_record::app_input;
    }

    owning_list<forms_soap_screen> screens_;
};

// ---- The service

forms_soap::forms_soap() : id_(new_id()) {}

forms_soap::~forms_soap() = default;

forms_app& forms_soap::create_app(uint32_t type, uint32_t position, forms_user& user) {
    auto& app = apps_.put_tail(std::make_unique<forms_soap_app>(*this, type, position, user));
    create_on_display(app);
    return app;
}

void forms_soap::create_on_display(const forms_soap_app& app) {
    send(forms_message(id_, "create_app", [&](soap_writer& m) {
        m.put_string("new", app.id).put_int("app_type", app.type).put_int("position", app.position);
    }));
}

void forms_soap::activate_app(forms_app& app) {
    const text& id = static_cast<forms_soap_app&>(app).id;
    send(forms_message(id_, "activate_app", [&](soap_writer& m) { m.put_string("app", id); }));
}

void forms_soap::show_app(forms_app& app) {
    const text& id = static_cast<forms_soap_app&>(app).id;
    send(forms_message(id_, "show_app", [&](soap_writer& m) { m.put_string("app", id); }));
}

// The protocol has no message that ends an application, so the application stays on the display.
void forms_soap::destroy_app(forms_app& app) {
    apps_.remove(static_cast<forms_soap_app&>(app));
}

void forms_soap::dimm_down(uint32_t backlight_level) {
    send(forms_message(id_, "dimm_down",
                       [&](soap_writer& m) { m.put_int("backlight_level", backlight_level); }));
}

void forms_soap::wake_up(uint32_t backlight_level) {
    send(forms_message(id_, "wake_up",
                       [&](soap_writer& m) { m.put_int("backlight_level", backlight_level); }));
}

void forms_soap::test_mode(bool on) {
    send(forms_message(id_, "test_mode", [&](soap_writer& m) { m.put_bool("test_mode", on); }));
}

void forms_soap::draw_test_ext(uint32_t pattern, std::string_view data) {
    send(forms_message(id_, "draw_test_ext", [&](soap_writer& m) {
        m.put_int("pattern", pattern).put_string("data", data);
    }));
}

void forms_soap::attach(const char* name) {
    send(forms_message(id_, "attach", [&](soap_writer& m) { m.put_string("name", name); }));
}

void forms_soap::detach() {
    properties_.reset();
    for (forms_soap_app& app : apps_)
        app.report_state(false);
}

void forms_soap::recv(const packet& received) {
    const received_forms_message message(received, soap_references::resolved);
    if (!message.has_object())
        return;
    if (forms_soap_object* object = objects_.find(message.relates_to()))
        return object->recv(message);
    if (!message.is("forms_properties"))
        return;
    properties_ = {.function_keys = static_cast<uint32_t>(message.get_int("num_fkeys"))};
    for (forms_soap_app& app : apps_) {
        create_on_display(app);
        app.report_state(true);
    }
}

} // namespace tarv_os
