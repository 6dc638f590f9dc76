// The main form of an object, as the administration's page sends it.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/pbx/admin/editors/form_options.h"
#include "common/pbx/record/object_update.h"

namespace tarv_os {

class pbx_api;
struct admin_rights;

// Text fields missing from the form keep their values; missing checkboxes count as off.
class object_form {
public:
    explicit object_form(arguments words);
    object_form(const object_form&) = delete;

    // Completes the change from the requester's rights and the object's current state. Returns
    // null, or an error text that is valid as long as the form.
    const char* complete(pbx_api& pbx, const admin_rights& rights);

    const pbx_object_update& update() const { return update_; }
    bool is_new() const { return update_.guid.value_or("").empty(); }
    // With the number "?200", the form only asks for a free number, 200 or higher. The object isn't
    // changed.
    bool asks_for_number() const { return update_.e164.value_or("").starts_with('?'); }
    std::string_view option(std::string_view name) const { return given_[name]; }
    xml_body_node echo() { return {echo_, 0}; } // <user> with the submitted values

private:
    void read_option(const form_option& option);
    void echo_attribute(const char* name, std::string_view value);
    void close_gateway();
    void read_devices();
    void complete_busy_limit();
    void complete_devices();
    void keep_other_elements(pbx_api& pbx);
    const char* complete_special_object();
    const char* check_node() const;

    const arguments words_;
    form_entry given_;
    pbx_object_update update_;
    std::vector<device_record> devices_;
    xml_io echo_;
    text special_error_;
};

} // namespace tarv_os
