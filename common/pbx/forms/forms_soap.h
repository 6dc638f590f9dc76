// A remote display. Calls by applications are sent to the display as messages, and its messages are
// reported to the applications as events.
#pragma once

#include "common/lib/btree.h"
#include "common/lib/list.h"
#include "common/pbx/forms/forms.h"

namespace tarv_os {

class forms_soap_app;
class forms_soap_object;
class packet;

const text& forms_soap_id(const forms_soap_object& object);

// Owns all objects of applications on the display, until they are destroyed.
class forms_soap : public forms2 {
public:
    std::optional<forms_properties> get_properties() const override { return properties_; }
    forms_app& create_app(uint32_t type, uint32_t position, forms_user& user) override;
    void activate_app(forms_app& app) override;
    void show_app(forms_app& app) override;
    void destroy_app(forms_app& app) override;
    void dimm_down(uint32_t backlight_level) override;
    void wake_up(uint32_t backlight_level) override;
    void test_mode(bool on) override;
    void draw_test_ext(uint32_t pattern, std::string_view data) override;

protected:
    forms_soap();
    virtual ~forms_soap();

    void attach(const char* name); // called when the link is up
    void detach();                 // called when the link is down; forgets the display's properties
    void recv(const packet& message);
    virtual void send(packet message) = 0;

private:
    friend class forms_soap_object;
    void create_on_display(const forms_soap_app& app);

    const text id_;
    std::optional<forms_properties> properties_;
    btree<forms_soap_object, forms_soap_id> objects_;
    owning_list<forms_soap_app> apps_;
};

} // namespace tarv_os
