#include "common/protocol/inet/ip4/admin/ip_status.h"

#include "common/lib/enum_words.h"
#include "common/protocol/inet/ip4/admin/ip_forms.h"
#include "common/protocol/inet/ip4/ethernet/ethif.h"

namespace tarv_os {

// ---- Lists

std::string ip_status::route_state(int if_num) const {
    const netif* interface = interfaces.at(if_num);
    if (!interface)
        return if_num ? lib_string("id='%u' state='down'", if_num) : "id='local' state='up'";
    return lib_string("id='%s' state='%s%s'", str::xml_escape(interface->name),
                      interface->state_text(),
                      interface->connected()      ? ""
                      : interface->route_active() ? " (route active)"
                                                  : " (route skipped)");
}

std::string ip_status::route_list() const {
    std::string xml = "<info>";
    for (const ip_route* route : routes.all())
        xml += route->destination ? lib_string("<rt addr='%A' mask='%A' gw='%A' %s/>",
                                               route->destination.bytes(), route->mask.bytes(),
                                               route->gateway.bytes(), route_state(route->if_num))
                                  : lib_string("<rt addr='default' mask='out' gw='%A' %s/>",
                                               route->gateway.bytes(), route_state(route->if_num));
    return xml + "</info>";
}

std::string ip_status::address_tables() const {
    std::string xml = "<info>";
    for (const ethif* lan : interfaces.lans())
        xml += lib_string("<ni ifnum='%u' id='%s'%s>", lan->index, str::xml_escape(lan->name),
                          lan->ip.addr() ? lib_string(" ip='%A'", lan->ip.addr().bytes()) : "") +
               lan->neighbours().table_xml() + "</ni>";
    return xml + "</info>";
}

static std::string state_change_time(netif& interface) {
    const std::optional<int64_t> date = interface.clock.date_of_change();
    if (!date)
        return "**.**.** **:**";
    const time_t local = *date + kernel::get_local_offset();
    std::tm t{};
    gmtime_r(&local, &t);
    return lib_string("%02i.%02i.%02i %02i:%02i", t.tm_mday, t.tm_mon + 1, t.tm_year % 100,
                      t.tm_hour, t.tm_min);
}

static std::string display_name(const pppif_config* link) {
    return link ? str::xml_escape(link->name) : "";
}

std::string ip_status::interface_line(netif& interface) const {
    static constexpr enum_words<netif_type> types{"LAN", "ISDN", "PPPoE", "PPTP"};
    return lib_string("<ni ifnum='%u' id='%s' name='%s' type='%s' ip='%A' state='%s' time='%s'/>",
                      interface.index, str::xml_escape(interface.name),
                      display_name(config.find_pppif(interface.name)), types[interface.type],
                      interface.ip.addr().bytes(), interface.state_text(),
                      state_change_time(interface));
}

std::string ip_status::connection(netif& interface) const {
    return "<info>" + interface_line(interface) + interface.connection_xml() + "</info>";
}

std::string ip_status::link_list(str::view operation) const {
    std::string xml = lib_string("<info op='%s'>", str::xml_escape(operation));
    for (netif* interface : interfaces.all())
        if (!interface->is_lan())
            xml += interface_line(*interface);
    return xml + "</info>";
}

std::string ip_status::link_configurations() const {
    std::string xml = "<info>";
    for (const ip_config::ip_ni_config& interface : config.interfaces())
        if (interface.ppp)
            xml += lib_string("<x id='%s' name='%s'/>", str::xml_escape(interface.name),
                              display_name(interface.ppp.get()));
    return xml + "</info>";
}

// ---- Forms

std::string ip_status::link_info(const char* id, bool done) const {
    if (!config.find_pppif(id))
        return {};
    const netif* link = interfaces.find(id);
    return pppif_info(id, config,
                      {link ? link->state_text() : "detached", config.restart_required, done});
}

std::string ip_status::module_info() const {
    xml_io xml;
    const xml_io::index info = xml.add_tag(xml_io::none, "info");
    show_module_form(xml, info, config);
    if (const route_config* dial_in = config.route(interfaces.highest_lan() + 1);
        dial_in && dial_in->is_local() && dial_in->net && dial_in->mask == ip4_all_ones)
        xml.add_attrib_bool(info, "admin-dialin", true);

    const xml_io::index tos = xml.add_tag(info, "act-priority-tos");
    xml.add_attrib_hex(tos, "t0", output.tos[1]);
    xml.add_attrib_hex(tos, "t1", output.tos[2]);
    xml.add_attrib_hex(tos, "t2", output.tos[3]);
    layers.udp->xml_info(xml, info);
    if (const std::vector<net_entry>& nets = queries.local_nets.entries(); !nets.empty())
        add_net_entries(xml, xml.add_tag(info, "active-local-nets"), "net", nets);
    xml.add_attrib(info, "manufacturer_name", kernel::get_manufacturer());
    xml.add_attrib_bool(xml.add_tag(info, "flags"), "nat-present", config.nat_present);
    return xml.encode().str();
}

std::string ip_status::interface_info(const char* id) const {
    ethif_config* record = config.find_ethif(id);
    const ethif* lan = as_lan(interfaces.find(id));
    if (!record || !lan)
        return {};
    xml_io xml;
    const xml_io::index info = xml.add_tag(xml_io::none, "info");
    const auto add_address = [&](const char* name, ip4_addr address) {
        if (address)
            xml.add_attrib(info, name, address.str());
    };
    xml.add_flag(info, "primary", lan->index == 1);
    xml.add_attrib_unsigned(info, "num-lanifs", interfaces.lans().size());
    if (const route_config* route = config.route(lan->index - 1); route && route->gateway) {
        add_address("gw", route->gateway);
        if (!record->error)
            record->error = route->error;
    }
    show_ethif_form(xml, info, *record, config.restart_required);
    record->error = {};

    add_address("act-addr", lan->ip.addr());
    add_address("act-mask", lan->ip.mask());
    add_address("act-dns1", setup.dns_servers()[0]);
    add_address("act-dns2", setup.dns_servers()[1]);
    if (const ip_route* route = routes.default_route())
        xml.add_attrib(info, "act-gw1", route->gateway.str());
    lan->add_actual_values(xml, xml.add_tag(info, "act"));
    add_net_entries(xml, info, "route", read_net_entries(record->rt));
    return xml.encode().str();
}

} // namespace tarv_os
