#include "common/pbx/record/admin_record.h"

#include "common/pbx/record/record_xml.h"

namespace tarv_os {

// ---- Filters

filter_record filter_record::read_xml(xml_body_element element) {
    constexpr size_t max_pattern = 17;
    filter_record filter{element.text_attribute("name")};
    for (const xml_body_element dest : element.children("dest")) {
        if (!dest.attribute("next"))
            continue;
        std::string pattern = dest.text_attribute("e164").substr(0, max_pattern);
        std::fill(std::ranges::find(pattern, '.'), pattern.end(), '.');
        std::string next = dest.text_attribute("next");
        if (!is_name(next))
            next = "nok";
        filter.destinations.push_back({pattern, next, bool_condition::read_xml(dest)});
    }
    return filter;
}

void filter_record::write_xml(xml_body_node parent) const {
    const xml_body_node filter = parent.add("filter").attribute("name", name);
    for (const auto& [pattern, next, condition] : destinations)
        condition.write_xml(filter.add("dest").attribute("e164", pattern).attribute("next", next));
}

// ---- Access

bool access_list::contains(const ip_addr& addr) const {
    return std::ranges::any_of(networks, [&](const network& each) {
        return ip_addr_match_mask(addr, each.addr, each.mask);
    });
}

access_list access_list::read_xml(xml_body_element element) {
    access_list list;
    for (const xml_body_element net : element.children("net"))
        if (list.networks.size() < max_networks)
            list.networks.push_back({str::to_ip(net.attribute("addr")).address,
                                     str::to_ip(net.attribute("mask")).address});
    return list;
}

void access_list::write_xml(xml_body_node element) const {
    for (const auto& [addr, mask] : networks)
        element.add("net")
            .attribute("addr", lib_string("%a", addr))
            .attribute("mask", lib_string("%a", mask));
}

bool access_lists::admits(const ip_addr& addr, bool authenticated) const {
    return (open.empty() && with_password.empty()) || open.contains(addr) ||
           (authenticated && with_password.contains(addr));
}

// ---- The entry

stored_secrets stored_secrets::read_xml(xml_body_element element) {
    const auto block = [&](const char* name) -> std::optional<secret_block> {
        const text digits = element.attribute(name);
        if (digits.empty())
            return std::nullopt;
        return bytes_of_hex<secret_block>(digits);
    };
    return {block("pwd"), block("key"), block("kpwd")};
}

static void write_secrets(const stored_secrets& secrets, xml_body_node user) {
    for (const auto& [name, block] :
         {std::pair{"pwd", secrets.pwd}, {"key", secrets.key}, {"kpwd", secrets.kpwd}})
        if (block)
            user.attribute(name, hex_of_bytes(*block));
}

admin_record admin_record::read(const ldap_entry& entry) {
    admin_record record{std::string(entry.value("h323"))};
    for (const std::string& value : entry.values("pbx")) {
        const stored_xml xml(value);
        if (xml.root("user"))
            record.secrets = stored_secrets::read_xml(xml.root());
        else
            record.read_child(xml.root());
    }
    return record;
}

void admin_record::read_child(xml_body_element element) {
    if (element.is("filter"))
        filters.push_back(filter_record::read_xml(element));
    else if (element.is("access"))
        access.open = access_list::read_xml(element);
    else if (element.is("access-pwd"))
        access.with_password = access_list::read_xml(element);
}

ldap_mods admin_record::write(ldap_mod_op op) const {
    ldap_mods mods;
    const auto add = [&](const auto& element) {
        mods.push_back({op, "pbx", xml_text_of(element)});
    };
    add([&](xml_body_node top) { write_secrets(secrets, top.add("user")); });
    std::ranges::for_each(filters, add);
    if (!access.open.empty())
        add([&](xml_body_node top) { access.open.write_xml(top.add("access")); });
    if (!access.with_password.empty())
        add([&](xml_body_node top) { access.with_password.write_xml(top.add("access-pwd")); });
    mods.push_back({op, "h323", h323});
    return mods;
}

} // namespace tarv_os
