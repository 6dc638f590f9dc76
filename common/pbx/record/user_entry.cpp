// A user's record as an entry of the directory.
#include "common/pbx/record/record_xml.h"
#include "common/pbx/record/user_record.h"

namespace tarv_os {

const std::vector<std::string>& user_record::attribute_names() {
    static const std::vector<std::string> names{"guid",  "cn",    "dn",   "h323",  "e164",
                                                "hw-id", "email", "pbx",  "loc",   "node",
                                                "hide",  "rep",   "phys", "repsrc"};
    return names;
}

// ---- <user>, the first value of `pbx`

static bool is_known_user_attribute(std::string_view name) {
    static constexpr std::string_view names[] = {
        "type",  "fake",       "text",      "url",      "local",  "gi",    "pwd",
        "admin", "admin-node", "admin-pbx", "critical", "no-dev", "config"};
    return std::ranges::find(names, name) != std::end(names) || user_settings::is_attribute(name);
}

void user_record::read_settings(xml_body_element user) {
    type = user.text_attribute("type");
    settings = user_settings::read_xml(user);
    fake = user.text_attribute("fake");
    text = user.text_attribute("text");
    url = user.text_attribute("url");
    local = user.flag_attribute("local");
    gi = user.text_attribute("gi");
    if (const std::string digits = user.text_attribute("pwd"); !digits.empty())
        password = bytes_of_hex<stored_password>(digits);
    admin = admin_level_from_name(user.attribute("admin"));
    admin_node = user.text_attribute("admin-node");
    admin_pbx = user.text_attribute("admin-pbx");
    critical = user.flag_attribute("critical");
    no_dev = user.flag_attribute("no-dev");
    config = user.text_attribute("config");
    other_attributes.clear();
    for (const auto& [name, value] : user.attributes())
        if (!is_known_user_attribute(name))
            other_attributes.emplace_back(name, value);
}

static void write_user_settings(const user_record& record, xml_body_node parent) {
    const xml_body_node user = parent.add("user").text_if_any("type", record.type);
    record.settings.write_xml(user, user_settings::form::directory_switches);
    user.text_if_any("fake", record.fake)
        .text_if_any("text", record.text)
        .text_if_any("url", record.url);
    record.settings.write_xml(user, user_settings::form::directory_numbers);
    user.flag("local", record.local)
        .text_if_any("gi", record.gi)
        .text_if_any("pwd", record.password ? hex_of_bytes(*record.password) : "")
        .attribute("admin", admin_level_name(record.admin))
        .text_if_any("admin-node", record.admin_node)
        .text_if_any("admin-pbx", record.admin_pbx)
        .flag("critical", record.critical)
        .flag("no-dev", record.no_dev)
        .text_if_any("config", record.config);
    for (const auto& [name, value] : record.other_attributes)
        user.attribute(name.c_str(), value);
}

// ---- The other values of `pbx`

void user_record::read_child(xml_body_element element, std::string_view source) {
    const std::string_view name = element.name();
    const auto add_to = [&]<class Part>(std::vector<Part>& list) {
        list.push_back(Part::read_xml(element));
    };
    if (name == "grp")
        add_to(groups);
    else if (name == "cd")
        add_to(diversions);
    else if (name == "fork")
        add_to(forks);
    else if (name == "profile")
        add_to(profiles);
    else if (name == "allow")
        add_to(allows);
    else if (name == "device")
        add_to(devices);
    else if (name == "presence")
        add_to(presence);
    else if (name == "wakeup")
        add_to(wakeups);
    else if (name == "pseudo")
        pseudo = source;
    else if (name == "phone")
        phone = source;
    else
        others.emplace_back(source);
}

static std::vector<std::string> pbx_values_of(const user_record& record) {
    std::vector<std::string> values{
        xml_text_of([&](xml_body_node top) { write_user_settings(record, top); }), record.pseudo};
    const auto add = [&](const auto& list) {
        for (const auto& part : list)
            values.push_back(xml_text_of(part));
    };
    add(record.groups);
    add(record.diversions);
    add(record.forks);
    add(record.profiles);
    add(record.allows);
    values.insert(values.end(), record.others.begin(), record.others.end());
    add(record.devices);
    add(record.presence);
    add(record.wakeups);
    values.push_back(record.phone);
    return values;
}

// ---- The entry

user_record user_record::read(const ldap_entry& entry) {
    user_record record{.cn = std::string(entry.value("cn")),
                       .dn = std::string(entry.value("dn")),
                       .h323 = std::string(entry.value("h323")),
                       .e164 = std::string(entry.value("e164")),
                       .hw_id = std::string(entry.value("hw-id")),
                       .loc = std::string(entry.value("loc")),
                       .node = std::string(entry.value("node")),
                       .hide = str::is_true(entry.value("hide")),
                       .rep = entry.values("rep"),
                       .phys = entry.values("phys"),
                       .repsrc = std::string(entry.value("repsrc"))};
    const std::string_view guid = entry.value("guid").substr(0, record.guid.size());
    std::ranges::copy(guid, record.guid.begin());
    record.set_email_text(entry.value("email"));

    // Only the first <user> counts: the values behind it are texts of people with fewer rights.
    bool has_settings = false;
    for (const auto& [name, value] : entry.attributes) {
        if (!str::equal_nocase(name, "pbx"))
            continue;
        const stored_xml xml(value);
        if (!xml.root("user"))
            record.read_child(xml.root(), value);
        else if (!std::exchange(has_settings, true))
            record.read_settings(xml.root());
    }
    return record;
}

ldap_mods user_record::write(const user_record* before) const {
    const user_record nothing;
    const user_record& old = before ? *before : nothing;
    ldap_mods mods;
    // Only what is named is replaced, so what was emptied is named without a value.
    const auto put = [&](const char* name, std::vector<std::string> values, bool was_empty) {
        std::erase(values, "");
        if (values.empty() && !was_empty)
            values.emplace_back();
        for (std::string& value : values)
            mods.push_back({ldap_mod_op::replace, name, std::move(value)});
    };
    put("dn", {dn}, old.dn.empty());
    put("h323", {h323}, old.h323.empty());
    put("e164", {e164}, old.e164.empty());
    put("hw-id", {hw_id}, old.hw_id.empty());
    put("email", {email_text()}, old.email_text().empty());
    put("loc", {loc}, old.loc.empty());
    put("node", {node}, old.node.empty());
    put("hide", {hide ? "true" : ""}, !old.hide);
    put("pbx", pbx_values_of(*this), false);
    put("phys", phys, old.phys.empty());
    put("rep", rep, old.rep.empty());
    return mods;
}

ldap_mod user_record::guid_mod() const {
    return {ldap_mod_op::replace, "guid", {guid.begin(), guid.end()}};
}

} // namespace tarv_os
