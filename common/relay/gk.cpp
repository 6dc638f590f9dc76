#include "common/relay/gk.h"

#include "common/lib/str.h"
#include "common/os/module.h"

namespace tarv_os {

void gk::read_line(arguments words) {
    const auto is = [&](const char* kind) { return str::equal_nocase(words[0], kind); };
    if (is("interface") && words.size() >= 4)
        interfaces.add(read_port_line(words));
    else if (is("sip"))
        interfaces.add(read_sip_line(words));
    else if (is("gateway"))
        interfaces.add(read_gateway_line(words));
    else if (is("route"))
        routes.read_line(words);
}

void gk::clear_config() {
    routes.clear();
    interfaces.clear_config();
}

void gk::serial_event(serial* sender, event& e) {
    if (e.is<module_event_config_result>())
        return forms.config_result();
    if (!dispatch<&gk_registrar::discovery, &gk_registrar::registration,
                  &gk_registrar::unregistration>(registrar, e, sender))
        dispatch<&gk_interface_table::registration_up, &gk_interface_table::registration_down,
                 &gk_interface_table::unregister_confirmed>(interfaces, e, sender);
}

} // namespace tarv_os
