#include "common/pbx/record/admin_record.h"

#include "common/pbx/record/record_xml.h"

namespace tarv_os {

// ---- Filters

bool filter_record::destination::layout(record_io& io) {
    constexpr size_t max_pattern = 17;
    const bool complete =
        io.always("e164", pattern) && io.needed("next", next) && condition.layout(io);
    pattern = pattern.substr(0, max_pattern);
    std::fill(std::ranges::find(pattern, '.'), pattern.end(), '.');
    if (!is_name(next))
        next = "nok";
    return complete;
}

bool filter_record::layout(record_io& io) {
    return io.always("name", name) && io.list("dest", destinations);
}

// ---- Access

bool access_list::contains(const ip_addr& addr) const {
    return std::ranges::any_of(networks, [&](const network& each) {
        return ip_addr_match_mask(addr, each.addr, each.mask);
    });
}

bool access_list::network::layout(record_io& io) {
    return io.always("addr", addr) && io.always("mask", mask);
}

bool access_list::layout(record_io& io) {
    io.list("net", networks);
    networks.resize(std::min(networks.size(), max_networks));
    return true;
}

bool has_valid_networks(xml_body_element access) {
    for (const xml_body_element child : access.children())
        if (child.is("net") &&
            !(str::to_ip(child.attribute("addr")) && str::to_ip(child.attribute("mask"))))
            return false;
    return true;
}

bool access_lists::admits(const ip_addr& addr, bool authenticated) const {
    return (open.empty() && with_password.empty()) || open.contains(addr) ||
           (authenticated && with_password.contains(addr));
}

// ---- The entry

bool stored_secrets::layout(record_io& io) {
    const auto block = [&](const char* name, std::optional<secret_block>& value) {
        return io.converted(name, value, hex_if_any<secret_block>, bytes_if_any<secret_block>);
    };
    return block("pwd", pwd) && block("key", key) && block("kpwd", kpwd);
}

admin_record admin_record::read(const ldap_entry& entry) {
    admin_record record{std::string(entry.value("h323"))};
    for (const std::string& value : entry.values("pbx")) {
        const stored_xml xml(value);
        if (xml.root("user"))
            read_record(xml.root(), record.secrets);
        else
            record.read_child(xml.root());
    }
    return record;
}

void admin_record::read_child(xml_body_element element) {
    if (element.is("filter"))
        filters.push_back(read_record<filter_record>(element));
    else if (element.is("access"))
        read_record(element, access.open);
    else if (element.is("access-pwd"))
        read_record(element, access.with_password);
}

ldap_mods admin_record::write() const {
    ldap_mods mods;
    const auto add = [&](const auto& element) {
        mods.push_back({ldap_mod_op::add, "pbx", xml_text_of(element)});
    };
    add([&](xml_body_node top) { write_record(top.add("user"), secrets); });
    std::ranges::for_each(filters, add);
    if (!access.open.empty())
        add([&](xml_body_node top) { write_record(top.add("access"), access.open); });
    if (!access.with_password.empty())
        add([&](xml_body_node top) { write_record(top.add("access-pwd"), access.with_password); });
    mods.push_back({ldap_mod_op::add, "h323", h323});
    return mods;
}

} // namespace tarv_os
