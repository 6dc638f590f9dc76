// The form of a point-to-point link.
#include "common/os/hidden_password.h"
#include "common/os/vars.h"
#include "common/protocol/inet/ip4/admin/ip_forms.h"

namespace tarv_os {

// ---- Contents

static std::string ppp_attribute(const char* name, bool value) {
    return value ? lib_string(" %s='true'", name) : "";
}
static std::string ppp_attribute(const char* name, uint32_t value) {
    return value ? lib_string(" %s='%u'", name, value) : "";
}
static std::string ppp_attribute(const char* name, ip4_addr value) {
    return value ? lib_string(" %s='%A'", name, value.bytes()) : "";
}
static std::string ppp_attribute(const char* name, const mac_addr& value) {
    return value != mac_addr{} ? lib_string(" %s='%m'", name, value) : "";
}
static std::string ppp_attribute(const char* name, const text& value) {
    return value ? lib_string(" %s='%s'", name, str::xml_escape(value)) : "";
}

static std::string isdn_link_of(const pppif_config& link) {
    if (link.local_link.multilink || link.remote_link.multilink)
        return "2";
    const int channel = link.ports.entries.empty() ? 0 : link.ports.entries[0].channel;
    return channel ? lib_string("b%i", channel) : "1";
}

static std::string ppp_routes_xml(const pppif_config& link) {
    xml_io xml;
    add_net_entries(xml, xml.add_tag(xml_io::none, "routes"), "route", read_net_entries(link.rt));
    return xml.encode().str();
}

static std::string ppp_port_xml(const ppp_port_list& list, const ppp_ports& ports) {
    if (list.entries.empty())
        return {};
    const auto& [name, channel] = list.entries[0];
    if (list.entries.size() == 1)
        return lib_string("<port id='%s'%s/>", name,
                          channel ? lib_string(" ch='B%i'", channel) : "");
    const size_t isdn_ports = ports.names_of(ppp_port_kind::isdn).size();
    return isdn_ports > 1 ? lib_string("<port id='BRI1...%u'/>", isdn_ports)
                          : lib_string("<port id='%s'/>", name);
}

// While encryption is off, the form preselects all its options.
static std::string ppp_compression_xml(const ppp_compression& set) {
    constexpr ppp_compression preselected{.stateless = true, .key_40 = true, .key_128 = true};
    std::string xml = "<ccp";
    for (const char* name : (set.mppe ? set : preselected).options())
        xml += ppp_attribute(name, true);
    return xml + "/>";
}

std::string pppif_info(const char* id, ip_config& config, const pppif_status& status) {
    pppif_config& link = *config.find_pppif(id);
    std::string xml =
        lib_string("<info id='%s' if='%s' box='%u' isdn-link='%s'", str::xml_escape(id),
                   str::xml_escape(status.state), 0, isdn_link_of(link));
    xml += status.restart_required ? " reset='true'" : status.done ? " state='ok'" : "";
    xml += ppp_attribute("error", std::exchange(link.error, {}));
    for (const auto& [name, member, apart] : pppif_options.rows())
        if (!apart)
            xml += std::visit([&, name = name](auto at) { return ppp_attribute(name, link.*at); },
                              member);
        else if (str::view(name) == "disable")
            xml += ppp_attribute("enable", !link.disable && !link.ports.entries.empty());
    xml += ">" + ppp_routes_xml(link) + link.local_link.xml("local") +
           link.remote_link.xml("remote") + ppp_port_xml(link.ports, config.ports()) +
           ppp_compression_xml(link.compression);

    const std::string none = lib_string("<x id='%s'/>", str::xml_escape("<none>"));
    xml += "<port-list>" + none + config.ports().xml() + "</port-list><netif-list>" + none;
    for (const ip_config::ip_ni_config& interface : config.interfaces())
        xml += lib_string("<x id='%s'/>", str::xml_escape(interface.name));
    return xml + "</netif-list></info>";
}

// ---- Submitted fields

void forget_ppp_passwords(const char* id) {
    for (const char* key : {ppp_local_key, ppp_remote_key})
        if (the_vars)
            the_vars->remove(id, key);
}

static ppp_link_end posted_link_end(const char* id, const char* side, const char* key,
                                    ppp_link_end end, const option_line& posted) {
    for (const auto& [name, value] : posted) {
        const auto field = str::after_prefix(name, lib_string("%s.", side));
        const std::string decoded = str::url_decode(value.value_or(""));
        if (!field || (field == "password" && decoded == hidden_password))
            continue;
        end.set_field(*field, decoded);
        if (field == "password")
            store_ppp_password(id, key, end.password);
    }
    return end;
}

static ppp_port_list posted_ports(const ppp_port_list& current, const ppp_ports& ports,
                                  const option_line& posted) {
    if (!posted.find("port.id"))
        return current;
    const std::string id = str::url_decode(posted.value_of("port.id"));
    const std::string channel = posted.value_of("port.ch");
    ppp_port_list list;
    if (id.starts_with("BRI1..."))
        for (const char* name : ports.names_of(ppp_port_kind::isdn))
            list.add(name, 0, ports);
    else if (!id.empty() && id != "<none>")
        list.add(id, channel == "B1" ? 1 : channel == "B2" ? 2 : 0, ports);
    return list;
}

static ppp_compression posted_compression(const option_line& posted) {
    ppp_compression compression;
    for (const auto& [name, value] : posted)
        if (const auto option = str::after_prefix(name, "ccp."))
            compression.set_option(*option, value == "1" || str::is_true(value.value_or("")));
    return compression;
}

std::string pppif_form_line(const char* id, pppif_config& current, const ppp_ports& ports,
                            option_line posted) {
    ppp_link_end local = posted_link_end(id, "local", ppp_local_key, current.local_link, posted);
    ppp_link_end remote =
        posted_link_end(id, "remote", ppp_remote_key, current.remote_link, posted);
    ppp_port_list list = posted_ports(current.ports, ports, posted);
    if (list.kind == ppp_port_kind::isdn) {
        const std::string mode = posted.value_of("isdn-link");
        local.multilink = remote.multilink = mode == "2";
        if (!list.entries.empty())
            list.entries[0].channel = mode == "b1" ? 1 : mode == "b2" ? 2 : 0;
    }
    const bool disable = !str::is_true(posted.value_of("enable")) && !list.entries.empty();
    posted.set("disable", disable ? "on" : "off");
    current.error = gather_routes(current.rt, posted);

    // These values stay URL-encoded in the line, but merge() decodes each once. So encode them
    // twice.
    const auto keep_as_it_is = [&](const char* name, const std::string& word) {
        posted.set(name, str::url_encode(word));
    };
    for (const char* name : {"name", "ac-name", "dyndns-arg", "restart"})
        if (posted.find(name))
            keep_as_it_is(name, str::url_encode(str::url_decode(posted.value_of(name))));
    keep_as_it_is("local", local.str());
    keep_as_it_is("remote", remote.str());
    keep_as_it_is("port", list.str());
    keep_as_it_is("ccp", posted_compression(posted).str());
    return pppif_options.merge(current.line, posted);
}

} // namespace tarv_os
