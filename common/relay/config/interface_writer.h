// Writes the options of an interface's line, from its settings or from a submitted form.
#pragma once

#include "common/lib/command_line.h"
#include "common/relay/config/interface_settings.h"

#include <map>

namespace tarv_os {

// The fields of a submitted form that have a value, decoded.
class form_fields {
public:
    form_fields() = default;
    explicit form_fields(arguments words);
    const std::string* find(const std::string& key) const; // null if the form has no such value
    std::string operator[](const std::string& key) const;  // empty if the form has no such value

private:
    std::map<std::string, std::string> values_;
};

struct stored_interface {
    const interface_settings& own;
    voip_protocol protocol;                 // protocol of the interface's provider
    const interface_settings* registration; // null if none
    voip_protocol registration_protocol;
};

// Values that replace the stored ones.
struct interface_change {
    const form_fields* form = nullptr;
    std::optional<std::string> number_maps; // " /cgpn-in ..."
    std::optional<std::vector<interface_alias>> aliases;
};

struct written_interface {
    std::string options; // each option begins with a blank
    bool passwords_differ = false;
};

// Returns the options for the new line. A new password in the form is stored in its variable
// immediately.
written_interface write_interface(const stored_interface& stored, const interface_change& change);

} // namespace tarv_os
