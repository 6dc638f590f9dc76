// The types of function keys, and the attributes of each.
#pragma once

#include "common/pbx/phone/phone_attributes.h"
#include "common/pbx/phone/phone_key_function.h"

namespace tarv_os {

struct phone_key_type {
    enum class form : uint8_t {
        plain,        // an element with attributes
        with_display, // an element whose first attributes describe the key's display
        nested,       // written with an end tag, and may have children
    };

    const char* name;
    phone_key_code code;
    form element;
    std::vector<phone_attr_desc<phone_key_settings>> attributes;

    static const phone_key_type* find(std::string_view name); // ignores case
    static const phone_key_type* find(phone_key_code code);

    phone_key_settings initial() const;  // values before loading
    phone_key_settings defaults() const; // values that a phone assumes for missing attributes
};

} // namespace tarv_os
