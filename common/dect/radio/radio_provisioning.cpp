#include "common/dect/radio/radio_provisioning.h"

#include "common/dect/radio/context/master_password.h"
#include "common/dect/radio/radio_parts.h"
#include "common/lib/str.h"
#include "common/os/command_events.h"
#include "common/os/vars.h"

namespace tarv_os {

// Replaces options in the stored line of a module.
static void replace_options(std::vector<std::string>& lines, std::string_view module,
                            std::string_view removed, std::string_view added) {
    lines.push_back(lib_string("rem %s %s", module, removed));
    if (!added.empty())
        lines.push_back(lib_string("add %s %s", module, added));
}

static std::string number_option(const char* name, const std::string& number) {
    return number.empty() ? "" : lib_string(" /%s %i", name, str::to_int(number));
}

static std::string radio_options_for(const radio_setup& wanted, bool with_id) {
    std::string options = lib_string("/master-name %E /master %a", wanted.name, wanted.master);
    if (!ip_addr_is_any(wanted.alternate_master))
        options += lib_string(" /alt-master %a", wanted.alternate_master);
    if (with_id)
        options += lib_string(" /radio-id %E", wanted.radio_id);
    return options + number_option("sync-master", wanted.sync_master) +
           number_option("alt-sync-master", wanted.alternate_sync_master);
}

static bool gets_address_by_itself() {
    const auto mode = the_vars ? the_vars->read("DHCP0", "CFG-MODE") : std::nullopt;
    return mode && mode->str() == "automatic";
}

static void store(const std::vector<radio_variable>& variables) {
    if (the_vars)
        for (const radio_variable& each : variables)
            the_vars->create(each.module.c_str(), each.name.c_str(), each.index, each.value,
                             static_cast<vars_type>(each.flags));
}

void provision_radio(radio_parts& parts, const radio_setup& wanted) {
    radio_context& radio = parts.radio;
    if (!parts.commands || (radio.knows_all_handsets() && !wanted.radio_id))
        return;
    master_password::store(wanted.password);
    serial* const command =
        parts.commands->create_cmd(radio.self, 0, "DECTRADIO_CMD", radio.self.trace);
    if (!command)
        return;

    std::vector<std::string> lines;
    replace_options(lines, radio.full_name,
                    "/disable /master-name /master /alt-master /radio-id /sync-master "
                    "/alt-sync-master",
                    radio_options_for(wanted, radio.knows_all_handsets()));
    if (!wanted.device_name.empty())
        replace_options(lines, "CMD0", "/name", lib_string("/name %E", wanted.device_name));
    replace_options(lines, "HTTP0", "/home", "");
    lines.push_back(lib_string("add RFPINIT0 /sync-region %i", str::to_int(wanted.sync_region)));
    if (gets_address_by_itself())
        replace_options(lines, "DHCP0", "/mode", "/mode client");
    for (const std::string& line : lines)
        radio.self.send(*command, module_event_config{.data = packet(line)});
    store(wanted.variables);
    radio.self.send(*command, module_event_config{.data = packet("write")});
    radio.self.send(*command, cmd_event_start{.data = packet("reset")});
}

} // namespace tarv_os
