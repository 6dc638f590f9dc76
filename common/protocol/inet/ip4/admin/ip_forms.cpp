#include "common/protocol/inet/ip4/admin/ip_forms.h"

namespace tarv_os {

option_line posted_fields(arguments words) {
    option_line posted(words);
    const std::string deleted = str::url_decode(posted.value_of("del"));
    for (const std::string_view option : str::split(deleted, ' '))
        if (option.starts_with('/'))
            posted.set(std::string(option.substr(1)), std::nullopt);
    return posted;
}

// ---- The module

void show_module_form(xml_io& xml, xml_io::index info, const ip_config& config) {
    const ip_module_config& module = config.module;
    ip_module_options.add_attributes(xml, info, module, config.restart_required);
    for (const auto& [name, nets] : {std::pair("local-nets", module.local_nets),
                                     std::pair("private-nets", module.private_nets)})
        if (nets)
            add_net_entries(xml, xml.add_tag(info, name), "net",
                            read_net_entries(str::url_decode(nets)));
}

// The rows are "LIST.a-N" and "LIST.m-N"; the one for a new net has the number 0.
static std::string gather_nets(const char* list, const option_line& posted) {
    std::string nets;
    for (size_t row = 1; row <= net_list::most; ++row) {
        const auto field = [&](const char* part) {
            return str::url_decode(
                posted.value_of(lib_string("%s.%s-%u", list, part, row % net_list::most)));
        };
        const ip4_addr addr = ip4_addr::parse(field("a")), mask = ip4_addr::parse(field("m"));
        if (addr & (mask ? mask : ip4_all_ones))
            nets += mask ? lib_string("%A:%A,", addr.bytes(), mask.bytes())
                         : lib_string("%A,", addr.bytes());
    }
    return nets.substr(0, nets.rfind(','));
}

std::string module_form_line(const ip_module_config& current, option_line posted) {
    for (const char* list : {"local-nets", "private-nets"})
        if (!posted.find(list))
            posted.set(list, gather_nets(list, posted));
    return ip_module_options.merge(current.line, posted);
}

// ---- Ethernet interfaces

static void add_host_choice(xml_io& xml, xml_io::index parent, std::string_view value,
                            std::string_view text, bool selected) {
    const xml_io::index option = xml.add_tag(parent, "option");
    xml.add_attrib(option, "value", value);
    xml.add_attrib(option, "text", text);
    xml.add_flag(option, "selected", selected);
}

void show_ethif_form(xml_io& xml, xml_io::index info, const ethif_config& config,
                     bool restart_required) {
    ethif_options.add_attributes(xml, info, config, restart_required);
    if (!config.host_dhcp)
        return;
    xml.add_attrib_bool(info, "host-dhcp", true);
    const xml_io::index choices = xml.add_tag(info, "host-if");
    add_host_choice(xml, choices, "OFF", "Disabled", !config.host_if || config.host_if == "OFF");
    const std::vector<std::string_view> names = str::split(config.host_names);
    const std::vector<std::string_view> values = str::split(config.host_values);
    for (size_t i = 0; i < std::min(names.size(), values.size()); ++i)
        add_host_choice(xml, choices, values[i], names[i], config.host_if == values[i]);
}

// Each row of the form has the fields "a-N", "m-N" and "g-N". N is 0 for the new route.
text gather_routes(str::view current, option_line& posted) {
    const size_t rows = read_net_entries(current).size() + 1;
    std::string routes;
    text error;
    for (size_t row = 1; row <= rows; ++row) {
        const auto field = [&](const char* part) {
            return str::url_decode(posted.value_of(lib_string("%s-%i", part, row % rows)));
        };
        std::string route = lib_string("%s:%s:%s", field("a"), field("m"), field("g"));
        route.resize(route.find_last_not_of(':') + 1);
        if (read_net_entry(route))
            routes += (routes.empty() ? "" : ",") + route;
        else if (!route.empty())
            error = "bad routing info";
    }
    posted.set("rt", routes);
    return error;
}

} // namespace tarv_os
