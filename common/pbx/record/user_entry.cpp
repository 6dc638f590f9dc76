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

bool user_record::layout(record_io& io) {
    using form = user_settings::form;
    return io.unless_default("type", type) && settings.layout(io, form::directory_switches) &&
           io.unless_default("fake", fake) && io.unless_default("text", text) &&
           io.unless_default("url", url) && settings.layout(io, form::directory_numbers) &&
           io.flag("local", local) && io.unless_default("gi", gi) &&
           io.converted("pwd", password, hex_if_any<stored_password>,
                        bytes_if_any<stored_password>) &&
           io.converted("admin", admin, admin_level_name, admin_level_from_name) &&
           io.unless_default("admin-node", admin_node) &&
           io.unless_default("admin-pbx", admin_pbx) && io.flag("critical", critical) &&
           io.flag("no-dev", no_dev) && io.flag("yields", gives_way) &&
           io.unless_default("config", config) && io.others(other_attributes);
}

// ---- The other values of `pbx`

void user_record::read_child(xml_body_element element, std::string_view source) {
    const auto reads = [&]<class Part>(std::vector<Part>& list) {
        if (element.name() != Part::element_name)
            return false;
        list.push_back(read_record<Part>(element));
        return true;
    };
    if (reads(groups) || reads(diversions) || reads(forks) || reads(profiles) || reads(allows) ||
        reads(devices) || reads(presence) || reads(wakeups))
        return;
    if (element.name() == "pseudo")
        pseudo = source;
    else if (element.name() == "phone")
        phone = source;
    else
        others.emplace_back(source);
}

static std::vector<std::string> pbx_values_of(const user_record& record) {
    std::vector<std::string> values{xml_text_of(record), record.pseudo};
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

    // Use only the first <user>. Users with fewer rights can write text into the values after it,
    // and could forge another <user> there.
    bool has_settings = false;
    for (const auto& [name, value] : entry.attributes) {
        if (!str::equal_nocase(name, "pbx"))
            continue;
        const stored_xml xml(value);
        if (!xml.root("user"))
            record.read_child(xml.root(), value);
        else if (!std::exchange(has_settings, true))
            read_record(xml.root(), record);
    }
    // write() marks each object without devices. If it has no name either, the mark doesn't count:
    // a name that it gets later is a device.
    if (record.h323.empty() && record.hw_id.empty())
        record.no_dev = false;
    record.unlist_derived_devices();
    return record;
}

ldap_mods user_record::write(const user_record* before) const {
    const user_record nothing;
    const user_record& old = before ? *before : nothing;
    ldap_mods mods;
    // The request replaces only the attributes that it names, so name an emptied one without a
    // value.
    const auto put = [&](const char* name, std::vector<std::string> values, bool was_empty) {
        std::erase(values, "");
        if (values.empty() && !was_empty)
            values.emplace_back();
        for (std::string& value : values)
            mods.push_back({ldap_mod_op::add, name, std::move(value)});
    };
    put("dn", {dn}, old.dn.empty());
    put("h323", {h323}, old.h323.empty());
    put("e164", {e164}, old.e164.empty());
    put("hw-id", {hw_id}, old.hw_id.empty());
    put("email", {email_text()}, old.email_text().empty());
    put("loc", {loc}, old.loc.empty());
    put("node", {node}, old.node.empty());
    put("hide", {hide ? "true" : ""}, !old.hide);
    user_record marked = *this;
    marked.no_dev |= before && all_devices().empty(); // read() says what the mark means
    put("pbx", pbx_values_of(marked), false);
    put("phys", phys, old.phys.empty());
    put("rep", rep, old.rep.empty());
    return mods;
}

ldap_mod user_record::guid_mod() const {
    return {ldap_mod_op::add, "guid", {guid.begin(), guid.end()}};
}

} // namespace tarv_os
