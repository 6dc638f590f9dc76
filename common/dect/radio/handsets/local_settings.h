// The settings of the system at a radio: options of the local user database, which the master's
// settings replace.
#pragma once

#include "common/dect/setting_options.h"

namespace tarv_os {

class local_settings {
public:
    explicit local_settings(config_context& options) : options_(&options, in_force_) {}

    const system_settings& in_force() const { return in_force_; }
    // Call after a command line was read. A system without a name gets the module's name.
    void apply_options(std::string_view module_name);
    void apply(const system_settings& from_master);

    // "NAME,NAME,NAME,NAME" from the master's settings, for the air side. Null until the master has
    // sent them.
    const text& oem_list() const { return oem_list_; }
    // Writes nothing if the system has no identity.
    void write_form(xml_io& form, xml_io::index element) const;

private:
    system_settings in_force_;
    setting_options options_;
    std::optional<system_settings> masters_; // settings last received from a master
    text oem_list_;
};

} // namespace tarv_os
