// Listings of a relay for its administration.
#pragma once

#include "common/relay/interface/gk_registrar.h"
#include "common/relay/routing/gk_route_table.h"

namespace tarv_os {

class relay_entity;

// ---- interface_xml.cpp

struct interface_listing {
    id8 id{};                   // lists only this interface, in full detail; zero for all
    const char* kind = nullptr; // lists only this kind; null: all kinds, and also "MAP" and "DISC"
    bool full = false;          // includes the options
};
packet interfaces_xml(const gk_interface_table& interfaces, const gk_registrar& registrar,
                      const interface_listing& wanted);
packet tone_sets_xml();

// ---- route_xml.cpp. Zero ids stand for all.

packet routes_xml(const gk_route_table& routes, const gk_interface_table& interfaces,
                  const id8& source, const id8& destination);
// Shows one map of one route. If the route or map doesn't exist, shows the last one.
packet maps_xml(const gk_route_table& routes, const gk_interface_table& interfaces,
                const id8& route, std::optional<uint16_t> map);
void add_route_sources(xml_io& xml, xml_io::index parent, const gk_interface_table& interfaces,
                       uint64_t sources, bool with_names);

// ---- relay_status.cpp

packet call_xml(const relay_entity& call);
std::string status_text(const gk_interface_table& interfaces, const gk_registrar& registrar);
// Returns the registration that uses the alias or, if there is none, the interface's own
// registration. Null if it has no registration either.
const gk_registration* registration_of(const gk_alias& alias, const gk_interface& of,
                                       const gk_registrar& registrar);

} // namespace tarv_os
