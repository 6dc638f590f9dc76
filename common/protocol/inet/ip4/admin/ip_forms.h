// The settings forms of the IPv4 stack: their contents, and the conversion of submitted fields.
//
// Functions that return a line return its options, each as " /name value". The values of fields are
// URL-encoded.
#pragma once

#include "common/protocol/inet/ip4/admin/ip_config.h"

namespace tarv_os {

// The submitted fields. Options listed in the field "del" are switched off.
option_line posted_fields(arguments words);

void show_module_form(xml_io& xml, xml_io::index info, const ip_config& config);
std::string module_form_line(const ip_module_config& current, option_line posted);

void show_ethif_form(xml_io& xml, xml_io::index info, const ethif_config& config,
                     bool restart_required);
// Converts the rows of routes to the field "rt". An invalid row is left out, and returned as the
// error.
text gather_routes(str::view current, option_line& posted);

struct pppif_status {
    const char* state;
    bool restart_required;
    bool done; // true if the form may be closed
};
std::string pppif_info(const char* id, ip_config& config, const pppif_status& status);
std::string pppif_form_line(const char* id, pppif_config& current, const ppp_ports& ports,
                            option_line posted);
void forget_ppp_passwords(const char* id);

} // namespace tarv_os
