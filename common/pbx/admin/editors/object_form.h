// The main form of an object, as the administration's page sends it.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/pbx/admin/editors/form_options.h"
#include "common/pbx/record/object_update.h"

namespace tarv_os {

class pbx_api;
struct admin_rights;

// Texts that the form leaves out stay as they are; switches that it leaves out go off.
class object_form {
public:
    explicit object_form(arguments words);
    object_form(const object_form&) = delete;

    // Completes the change by the rights of who asks for it, and by what the object is now. The
    // result is what is wrong with the form, or null; valid as long as the form.
    const char* complete(pbx_api& pbx, const admin_rights& rights);

    const pbx_object_update& update() const { return update_; }
    bool is_new() const { return update_.guid.value_or("").empty(); }
    // "?200" for a number asks which one is free from 200 on, and changes nothing.
    bool asks_for_number() const { return update_.e164.value_or("").starts_with('?'); }
    std::string_view option(std::string_view name) const { return given_[name]; }
    xml_body_node echo() { return {echo_, 0}; } // <user>, with what the form has sent

private:
    void take(const form_option& option);
    void echo_attribute(const char* name, std::string_view value);
    void close_gateway();
    void take_devices();
    void complete_busy_limit();
    void complete_devices();
    void keep_what_is_no_gateway(pbx_api& pbx);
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
