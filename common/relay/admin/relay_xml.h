// Listings of a relay for its administration.
#pragma once

#include "common/relay/interface/gk_registrar.h"
#include "common/relay/routing/gk_route_table.h"

namespace tarv_os {

class relay_entity;

// ---- interface_xml.cpp

struct interface_listing {
    id8 id{};                   // of one interface, listed in full detail; zero for all
    const char* kind = nullptr; // null for all, followed by "MAP" and "DISC"
    bool full = false;          // with their options
};
packet interfaces_xml(const gk_interface_table& interfaces, const gk_registrar& registrar,
                      const interface_listing& wanted);
packet tone_sets_xml();

// ---- route_xml.cpp. Zero ids stand for all.

packet routes_xml(const gk_route_table& routes, const gk_interface_table& interfaces,
                  const id8& source, const id8& destination);
// One map of one route; where not found, the last.
packet maps_xml(const gk_route_table& routes, const gk_interface_table& interfaces,
                const id8& route, std::optional<uint16_t> map);
void add_route_sources(xml_io& xml, xml_io::index parent, const gk_interface_table& interfaces,
                       uint64_t sources, bool with_names);

// ---- relay_status.cpp

packet call_xml(const relay_entity& call);
std::string status_text(const gk_interface_table& interfaces, const gk_registrar& registrar);
// The registration that holds the alias, or else the interface's own; null if none.
const gk_registration* registration_of(const gk_alias& alias, const gk_interface& of,
                                       const gk_registrar& registrar);

} // namespace tarv_os
