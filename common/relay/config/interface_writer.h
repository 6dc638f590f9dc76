// Writes the options of an interface's line anew: from what it has, or from a submitted form.
#pragma once

#include "common/lib/command_line.h"
#include "common/relay/config/interface_settings.h"

#include <map>

namespace tarv_os {

// The fields of a form that have a value, decoded.
class form_fields {
public:
    form_fields() = default;
    explicit form_fields(arguments words);
    const std::string* find(const std::string& key) const; // null for none
    std::string operator[](const std::string& key) const;  // empty for none

private:
    std::map<std::string, std::string> values_;
};

struct stored_interface {
    const interface_settings& own;
    voip_protocol protocol;                 // of its provider
    const interface_settings* registration; // null for none
    voip_protocol registration_protocol;
};

// What is given takes the place of what the interface has.
struct interface_change {
    const form_fields* form = nullptr;
    std::optional<std::string> number_maps; // " /cgpn-in ..."
    std::optional<std::vector<interface_alias>> aliases;
};

struct written_interface {
    std::string options; // each begins with a blank
    bool passwords_differ = false;
};

// A new password of the form goes into the variables at once.
written_interface write_interface(const stored_interface& stored, const interface_change& change);

} // namespace tarv_os
