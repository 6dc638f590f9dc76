#include "common/pbx/forms/soap_forms.h"

#include "common/pbx/forms/forms_message.h"

namespace tarv_os {

struct soap_forms_owned : list_element {};
struct soap_forms_sibling : list_element {};

// Represents one object of the application on a display, under the application's id.
class soap_forms_object : public btree_node,
                          public soap_forms_owned,
                          public soap_forms_sibling,
                          public forms_user {
public:
    soap_forms_object(soap_forms& forms, const text& id)
        : id(id), trace(forms.trace_forms), forms_(forms) {
        forms.known_.put(*this);
    }
    virtual ~soap_forms_object() = default;

    virtual void recv(received_forms_message& request) = 0;

    // The application gets no more events once its link is down.
    void forms_event(forms_object&, const forms_event_record& e) final {
        if (in_tree())
            forms_.send(forms_event_message(id, e));
        if (e.type == forms_event_record::gone)
            forms_.shown_.remove(*this);
    }

    const text id;

protected:
    using siblings = list<soap_forms_object, soap_forms_sibling>;

    // Destroys the object on the display, which then reports it gone.
    virtual void destroy() {}
    static void destroy_all(siblings& objects) {
        while (soap_forms_object* object = objects.get_head())
            object->destroy();
    }
    void destroy_if_held(soap_reader&) { // only while the object that contains it exists
        if (soap_forms_sibling::in_list())
            destroy();
    }

    // Creates the object that the request asks for. None if its id is missing or in use.
    template <class Object, class Holder>
    std::unique_ptr<Object> make(soap_reader& request, Holder& holder) {
        const text id = request.get_string("new");
        if (!id || find(id))
            return {};
        return std::make_unique<Object>(forms_, id, holder);
    }
    void add(siblings& to, std::unique_ptr<soap_forms_object> made) {
        to.put_tail(*made);
        forms_.shown_.put_head(std::move(made));
    }
    soap_forms_object* find(const text& id) const { return forms_.known_.find(id); }

    template <class Object>
    struct method {
        const char* name;
        void (Object::*call)(soap_reader& parameters);
    };
    template <class Object>
    void call(received_forms_message& request, const char* class_name,
              std::initializer_list<method<Object>> methods) {
        for (const auto& [name, call] : methods)
            if (request.is(name))
                return (static_cast<Object&>(*this).*call)(request);
        trace("%s::recv(%s) unknown method name", class_name, request.method());
    }

    const trace_switch& trace;

private:
    soap_forms& forms_;
};

const text& soap_forms_id(const soap_forms_object& object) {
    return object.id;
}

// ---- Buttons and function keys

class soap_forms_button final : public soap_forms_object {
public:
    MEM_CLASS(soap_forms_button, "soap_forms_button")

    soap_forms_button(soap_forms& forms, const text& id, forms_page& page)
        : soap_forms_object(forms, id), page_(page) {}
    ~soap_forms_button() override { trace("soap_forms_button::~soap_forms_button() ..."); }

    void recv(received_forms_message& request) override {
        call<soap_forms_button>(request, "soap_forms_button",
                                {{"set_title", &soap_forms_button::set_title},
                                 {"set_subtitle", &soap_forms_button::set_subtitle},
                                 {"set_symbol", &soap_forms_button::set_symbol}});
    }

    forms_button* display = nullptr;

private:
    void destroy() override { page_.destroy_control(*display); }
    void set_title(soap_reader& request) { display->set_title(request.get_string("title")); }
    void set_subtitle(soap_reader& request) {
        display->set_subtitle(request.get_string("subtitle"));
    }
    void set_symbol(soap_reader& request) {
        display->set_symbol(request.get_int("symbol"),
                            static_cast<uint8_t>(request.get_int("opacity")));
    }

    forms_page& page_;
};

class soap_forms_fkey final : public soap_forms_object {
public:
    MEM_CLASS(soap_forms_fkey, "soap_forms_fkey")

    soap_forms_fkey(soap_forms& forms, const text& id, forms_page& page)
        : soap_forms_object(forms, id), page_(page) {}
    ~soap_forms_fkey() override { trace("soap_forms_fkey::~soap_forms_fkey() ..."); }

    void recv(received_forms_message& request) override {
        call<soap_forms_fkey>(request, "soap_forms_fkey", {{"update", &soap_forms_fkey::update}});
    }

    forms_fkey* display = nullptr;

private:
    void destroy() override { page_.destroy_control(*display); }
    void update(soap_reader& request);

    forms_page& page_;
};

// Returns the icon's name as displays write it, or an empty text for an unknown icon.
static text icon(const text& name) {
    static constexpr const char* icons[] = {
        "key",        "divert",      "list",    "letter",      "letter-black",
        "sunglasses", "glasses",     "coffee",  "handset",     "bone-flat",
        "bone-right", "bone-left",   "headset", "speaker",     "ring-off",
        "ring-on",    "ring-on-inv", "onhook",  "offhook",     "mask-white",
        "mask-black", "smiley",      "face",    "right-arrow", "callback",
    };
    for (const char* known : icons)
        if (str::equal_nocase(known, name))
            return known;
    return {};
}

void soap_forms_fkey::update(soap_reader& request) {
    constexpr size_t max_label = 31;
    constexpr size_t max_number = 31;
    constexpr size_t max_note = 127;

    soap_reader label = request.enter_struct("label");
    soap_reader partner = request.enter_struct("partner");
    soap_reader key_icon = request.enter_struct("icon");
    soap_reader lamp = request.enter_struct("lamp");
    display->update({
        .label_type = static_cast<uint8_t>(label.get_int("type")),
        .show = static_cast<uint8_t>(label.get_int("show")),
        .label = str::copy_utf8(label.get_string("text"), max_label),
        .on_icon = icon(label.get_string("on_icon")),
        .off_icon = icon(label.get_string("off_icon")),
        .partner_display = static_cast<uint8_t>(partner.get_int("display")),
        .inbound_call = partner.get_int("inbound_call") != 0,
        .calling_number = str::copy_utf8(partner.get_string("cgpn"), max_number),
        .forwarding_number = str::copy_utf8(partner.get_string("cfpn"), max_number),
        .activity_text_id = static_cast<uint32_t>(partner.get_int("activity_text_id")),
        .presence_note = str::copy_utf8(partner.get_string("presence_note"), max_note),
        .icon = icon(key_icon.get_string("name")),
        .lamp_mode = static_cast<uint32_t>(lamp.get_int("mode")),
    });
}

// ---- Pages

class soap_forms_page final : public soap_forms_object {
public:
    MEM_CLASS(soap_forms_page, "soap_forms_page")

    soap_forms_page(soap_forms& forms, const text& id, forms_screen& screen)
        : soap_forms_object(forms, id), screen_(screen) {}
    ~soap_forms_page() override {
        trace("soap_forms_page::~soap_forms_page() page=%x ...", display);
        destroy_all(buttons_);
        destroy_all(keys_);
    }

    void recv(received_forms_message& request) override {
        call<soap_forms_page>(request, "soap_forms_page",
                              {{"activate_page", &soap_forms_page::activate},
                               {"destroy_page", &soap_forms_page::destroy_if_held},
                               {"create_fkey", &soap_forms_page::create_fkey},
                               {"create_button", &soap_forms_page::create_button},
                               {"change_title", &soap_forms_page::change_title},
                               {"destroy_controls", &soap_forms_page::destroy_controls}});
    }

    forms_page* display = nullptr;

private:
    void destroy() override { screen_.destroy_page(*display); }
    void activate(soap_reader&) {
        if (soap_forms_sibling::in_list())
            screen_.activate_page(*display);
    }
    void create_fkey(soap_reader& request) {
        auto key = make<soap_forms_fkey>(request, *display);
        if (!key)
            return;
        key->display = &display->create_fkey(static_cast<uint16_t>(request.get_int("id")), *key);
        add(keys_, std::move(key));
    }
    void create_button(soap_reader& request) {
        auto button = make<soap_forms_button>(request, *display);
        if (!button)
            return;
        button->display = &display->create_button(request.get_int("options"),
                                                  request.get_string("title"), *button);
        add(buttons_, std::move(button));
    }
    void change_title(soap_reader& request) {
        if (const text title = request.get_string("title"))
            display->change_title(title);
    }
    void destroy_controls(soap_reader&) { display->destroy_controls(); }

    forms_screen& screen_;
    siblings buttons_;
    siblings keys_;
};

// ---- Screens

class soap_forms_screen final : public soap_forms_object {
public:
    MEM_CLASS(soap_forms_screen, "soap_forms_screen")

    soap_forms_screen(soap_forms& forms, const text& id, forms_app& app)
        : soap_forms_object(forms, id), app_(app) {}
    ~soap_forms_screen() override {
        trace("soap_forms_screen::~soap_forms_screen() screen=%x ...", display);
        destroy_all(pages_);
    }

    void recv(received_forms_message& request) override {
        call<soap_forms_screen>(request, "soap_forms_screen",
                                {{"destroy_screen", &soap_forms_screen::destroy_if_held},
                                 {"create_page", &soap_forms_screen::create_page}});
    }

    forms_screen* display = nullptr;

private:
    void destroy() override { app_.destroy_screen(*display); }
    void create_page(soap_reader& request) {
        auto page = make<soap_forms_page>(request, *display);
        if (!page)
            return;
        page->display =
            display->create_page(request.get_int("options"), request.get_string("title"), *page);
        if (page->display)
            add(pages_, std::move(page));
    }

    forms_app& app_;
    siblings pages_;
};

// ---- Applications

class soap_forms_app final : public soap_forms_object {
public:
    MEM_CLASS(soap_forms_app, "soap_forms_app")

    soap_forms_app(soap_forms& forms, const text& id, forms2& service)
        : soap_forms_object(forms, id), service(service) {}
    ~soap_forms_app() override {
        trace("soap_forms_app::~soap_forms_app() app=%x ...", display);
        destroy_all(screens_);
    }

    void recv(received_forms_message& request) override {
        call<soap_forms_app>(request, "soap_forms_app",
                             {{"create_screen", &soap_forms_app::create_screen}});
    }

    forms2& service;
    forms_app* display = nullptr;

private:
    void destroy() override { service.destroy_app(*display); }
    void create_screen(soap_reader& request) {
        auto screen = make<soap_forms_screen>(request, *display);
        if (!screen)
            return;
        screen->display = &display->create_screen(request.get_string("title"), *screen);
        add(screens_, std::move(screen));
    }

    siblings screens_;
};

// ---- Displays

class soap_forms_attach final : public soap_forms_object {
public:
    MEM_CLASS(soap_forms_attach, "soap_forms_attach")

    soap_forms_attach(soap_forms& forms, const text& id, forms2& display)
        : soap_forms_object(forms, id), display_(display) {}
    ~soap_forms_attach() override {
        trace("soap_forms_attach::~soap_forms_attach() forms=%x ...", &display_);
        destroy_all(apps_);
    }

    void recv(received_forms_message& request) override {
        call<soap_forms_attach>(request, "soap_forms_attach",
                                {{"create_app", &soap_forms_attach::create_app},
                                 {"show_app", &soap_forms_attach::show_app},
                                 {"activate_app", &soap_forms_attach::activate_app},
                                 {"dimm_down", &soap_forms_attach::dimm_down},
                                 {"wake_up", &soap_forms_attach::wake_up},
                                 {"test_mode", &soap_forms_attach::test_mode},
                                 {"draw_test_ext", &soap_forms_attach::draw_test_ext}});
    }

private:
    void create_app(soap_reader& request) {
        auto app = make<soap_forms_app>(request, display_);
        if (!app)
            return;
        app->display =
            &display_.create_app(request.get_int("app_type"), request.get_int("position"), *app);
        add(apps_, std::move(app));
    }
    // The application named in the request, if it is on this display.
    forms_app* app_of(soap_reader& request) const {
        const auto* app = dynamic_cast<soap_forms_app*>(find(request.get_string("app")));
        return app && &app->service == &display_ ? app->display : nullptr;
    }
    void show_app(soap_reader& request) {
        if (forms_app* app = app_of(request))
            display_.show_app(*app);
    }
    void activate_app(soap_reader& request) {
        if (forms_app* app = app_of(request))
            display_.activate_app(*app);
    }
    void dimm_down(soap_reader& request) {
        const int32_t level = request.get_int("backlight_level");
        if (level >= 0 && level <= 100)
            display_.dimm_down(level);
    }
    void wake_up(soap_reader& request) {
        const int32_t level = request.get_int("backlight_level");
        if (level >= 1 && level <= 100)
            display_.wake_up(level);
    }
    void test_mode(soap_reader& request) { display_.test_mode(request.get_bool("test_mode")); }
    void draw_test_ext(soap_reader& request) {
        display_.draw_test_ext(request.get_int("pattern"), request.get_string("data"));
    }

    forms2& display_;
    siblings apps_;
};

// ---- The link

soap_forms::soap_forms(const modular& owner) : owner_(owner) {}

soap_forms::~soap_forms() {
    detach();
}

void soap_forms::recv(const packet& received) {
    received_forms_message request(received, soap_references::ignored);
    if (!request.has_object())
        return;
    const text& id = request.relates_to();
    if (soap_forms_object* object = known_.find(id))
        return object->recv(request);
    forms2* display =
        request.is("attach") ? forms_lookup(owner_, request.get_string("name")) : nullptr;
    if (!display)
        return;
    attachments_.put_tail(std::make_unique<soap_forms_attach>(*this, id, *display));
    display->wake_up(15);
    if (const auto properties = display->get_properties())
        send(forms_message(id, "forms_properties", [&](soap_writer& m) {
            m.put_int("num_fkeys", properties->function_keys);
        }));
}

void soap_forms::detach() {
    known_.clear();
    attachments_.clear();
}

} // namespace tarv_os
