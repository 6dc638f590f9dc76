// The forms of the IPv4 stack's records: what they show, and what comes of their fields.
//
// The results that are lines are their options, " /name value" for each. Values of fields are in
// the form of URLs.
#pragma once

#include "common/protocol/inet/ip4/admin/ip_config.h"

namespace tarv_os {

// With the options that the field "del" names switched off.
option_line posted_fields(arguments words);

void show_module_form(xml_io& xml, xml_io::index info, const ip_config& config);
std::string module_form_line(const ip_module_config& current, option_line posted);

void show_ethif_form(xml_io& xml, xml_io::index info, const ethif_config& config,
                     bool restart_required);
// Turns the rows of routes into the field "rt". A row that is none is left out, and is the error.
text gather_routes(str::view current, option_line& posted);

struct pppif_status {
    const char* state;
    bool restart_required;
    bool done; // the form may be closed
};
std::string pppif_info(const char* id, ip_config& config, const pppif_status& status);
std::string pppif_form_line(const char* id, pppif_config& current, const ppp_ports& ports,
                            option_line posted);
void forget_ppp_passwords(const char* id);

} // namespace tarv_os
