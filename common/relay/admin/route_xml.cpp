#include "common/lib/str.h"
#include "common/relay/admin/relay_xml.h"

namespace tarv_os {

static void add_cgpn_map(xml_io& xml, xml_io::index element, const gk_map& map) {
    xml.add_attrib(element, "in", map.in_text());
    xml.add_attrib(element, "out", map.out);
    if (map.restrict_set || map.restrict_clear)
        xml.add_attrib(element, "restricted", map.restrict_set ? "set" : "clr");
    if (map.screening)
        xml.add_attrib_int(element, "screening", *map.screening);
    if (map.name)
        xml.add_attrib_utf16(element, "name", map.name);
}

static void add_route_map(xml_io& xml, xml_io::index route, const gk_map& map) {
    const auto element = xml.add_tag(route, "map");
    const auto add_if_set = [&](const char* name, const std::string& value) {
        if (!value.empty())
            xml.add_attrib(element, name, value);
    };
    xml.add_attrib_int(element, "id", map.id);
    add_if_set("text", str::url_decode(map.text));
    xml.add_attrib(element, "in", map.in_text());
    xml.add_attrib(element, "out", map.out_text());
    add_if_set("name", map.name.utf8());
    xml.add_attrib(element, "dst", map.dst.text());
    add_if_set("cau", map.cause ? std::to_string(map.cause) : "");
    add_if_set("dst-name", map.dst_name);
    add_if_set("uui", map.uui);
    for (const char letter : map.flags.letters("fmwvnbephidlx"))
        xml.add_flag(element, xml.keep({&letter, 1}), true);
    xml.add_attrib_int(element, "dial-to", map.dial_timeout * (1000 / ticks_per_second));
    add_if_set("counter", map.counter);
    add_if_set("count", map.counter.empty() ? "" : std::to_string(map.limit));
    if (map.cgpn_maps.empty())
        xml.add_tag(element, "cgpn"); // an empty row of the form, for a new map
    for (const auto& cgpn : map.cgpn_maps)
        add_cgpn_map(xml, xml.add_tag(element, "cgpn"), *cgpn);
}

void add_route_sources(xml_io& xml, xml_io::index parent, const gk_interface_table& interfaces,
                       uint64_t sources, bool with_names) {
    for (const gk_interface* interface : interfaces.all()) {
        if (!(interface->slot_bit() & sources))
            continue;
        const auto element = xml.add_tag(parent, "src");
        xml.add_attrib_id8(element, "id", interface->id());
        if (with_names && !interface->settings().name.empty())
            xml.add_attrib(element, "name", interface->settings().name);
    }
}

static packet route_xml(const gk_to& route, const gk_interface_table& interfaces,
                        const auto& shows) {
    xml_io xml;
    const auto element = xml.add_tag(xml_io::none, "route");
    xml.add_attrib_id8(element, "id", route.id);
    xml.add_attrib(element, "name", "");
    if (route.reg != id8())
        xml.add_attrib_id8(element, "reg", route.reg);
    add_route_sources(xml, element, interfaces, route.sources, true);
    for (const auto& map : route.maps)
        if (shows(*map))
            add_route_map(xml, element, *map);
    return xml.encode();
}

packet routes_xml(const gk_route_table& routes, const gk_interface_table& interfaces,
                  const id8& source, const id8& destination) {
    const gk_interface* from = interfaces.find(source);
    const uint64_t sources = source == id8() ? UINT64_MAX : from ? from->slot_bit() : 0;
    packet all;
    for (const auto& route : routes.routes())
        if (route->sources & sources)
            all.join(route_xml(*route, interfaces, [&](const gk_map& map) {
                return destination == id8() || map.dst == map_destination::of(destination);
            }));
    return all;
}

packet maps_xml(const gk_route_table& routes, const gk_interface_table& interfaces,
                const id8& route_id, std::optional<uint16_t> map_id) {
    const gk_to* route = routes.find(route_id);
    if (!route && !routes.routes().empty())
        route = routes.routes().back().get();
    if (!route || route->maps.empty())
        return {};
    const gk_map* named = map_id ? route->find_map(*map_id) : nullptr;
    const gk_map* shown = named ? named : route->maps.back().get();
    return route_xml(*route, interfaces, [&](const gk_map& map) { return &map == shown; });
}

} // namespace tarv_os
