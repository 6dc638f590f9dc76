// The <user> element of a command. Its values go into the directory entry as given; only the
// password is encrypted.
#include "common/pbx/admin/admin_request.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/admin/user_element.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_presence.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

namespace {

// The attributes that commands can set besides the `user_settings`.
constexpr std::string_view other_settings[] = {
    "pwd",    "pwdx", "busy-in",  "type",   "gi",    "local",      "fake",     "url",
    "config", "text", "critical", "no-dev", "admin", "admin-node", "admin-pbx"};
constexpr std::string_view children_of_commands[] = {"cd",    "grp",      "pseudo",  "gw",
                                                     "phone", "presence", "device",  "fork",
                                                     "dect",  "allow",    "profile", "wakeup"};

bool is_setting_of_commands(std::string_view name) {
    bool found = std::ranges::count(other_settings, name);
    user_settings::for_each(
        [&](const char* setting, auto, const auto&) { found |= name == setting; });
    return found;
}

class user_command {
public:
    explicit user_command(const admin_request& request)
        : request_(request), element_(request.object), cn_(element_.text_attribute("cn")) {}

    const char* run();

private:
    bool takes_attributes() const;
    bool read_attributes();
    void write_settings(xml_body_node user) const;
    std::string kept_password() const;
    std::string value_of(xml_body_element child) const;
    void put(std::string_view name, std::string value);

    const user_record* existing() const;
    std::optional<user_record> outcome() const;
    event directory_request();

    const admin_request& request_;
    const xml_body_element element_;
    const std::string cn_;
    const pbx_user* of_guid_ = nullptr; // the user with the given guid, now renamed to cn_
    bool has_settings_ = false;
    ldap_mods mods_;
};

const char* user_command::run() {
    if (cn_.empty() || is_reserved_cn(cn_) || (takes_attributes() && !read_attributes()))
        return admin_reply::invalid_name;
    const text password = element_.attribute("pwd");
    if (takes_attributes() && !password.empty() && password != hidden_password &&
        !request_.pbx.secrets().has_key())
        return admin_reply::unauthorized;
    if (takes_attributes() && pbx_secrets::is_too_long(password.view()))
        return admin_reply::password_too_long;

    if (has_settings_)
        put("pbx", xml_text_of([&](xml_body_node top) { write_settings(top.add("user")); }));
    for (const xml_body_element child : element_.children())
        if (std::ranges::count(children_of_commands, child.name()))
            put("pbx", value_of(child));

    std::optional<user_record> written = outcome();
    return request_.write({.request = directory_request(), .cn = cn_, .user = std::move(written)});
}

// ---- From the element to modifications

bool user_command::takes_attributes() const {
    return request_.verb == admin_verb::add || request_.verb == admin_verb::modify;
}

// False if the guid is malformed or belongs to a reserved object.
bool user_command::read_attributes() {
    const auto& known = user_record::attribute_names();
    for (const auto& [name, value] : element_.attributes()) {
        const auto attribute = std::ranges::find_if(
            known, [given = name](auto& each) { return str::equal_nocase(each, given); });
        if (attribute == known.end()) {
            has_settings_ |= is_setting_of_commands(name);
        } else if (*attribute != "guid" && *attribute != "cn") {
            put(*attribute, value);
        } else if (*attribute == "guid" && request_.verb == admin_verb::modify && *value) {
            const auto id = guid_of_hex(value);
            of_guid_ = id ? request_.pbx.users().find_user_by_guid(*id) : nullptr;
            if (!id || (of_guid_ && of_guid_->is_reserved()))
                return false;
            put("guid", {id->begin(), id->end()});
        }
    }
    return true;
}

void user_command::write_settings(xml_body_node user) const {
    for (const auto& [name, value] : element_.attributes()) {
        const std::string_view setting = name;
        if (setting == "pwd" && *value && value != hidden_password)
            user.attribute(name, hex_of_bytes(*request_.pbx.secrets().encipher(value)));
        else if (setting != "pwd" && setting != "pwdx" && is_setting_of_commands(setting))
            user.attribute(name, value);
    }
    if (element_.attribute("pwd") == hidden_password)
        user.text_if_any("pwd", kept_password());
}

std::string user_command::kept_password() const {
    constexpr size_t longest = 63;
    if (const text stored = element_.attribute("pwdx"); !stored.empty())
        return str::copy(stored, longest);
    const user_record* before = existing();
    return before && before->password ? hex_of_bytes(*before->password) : "";
}

// The listing also shows a status that follows from the user's phones. When sent back, it must not
// become a fixed one.
std::string user_command::value_of(xml_body_element child) const {
    const pbx_user* user = of_guid_ ? of_guid_ : request_.pbx.users().find_user_by_cn(cn_);
    if (user && takes_attributes() && child.is("presence"))
        for (const presence_record& entry : user->record().presence) {
            presence_record shown = entry;
            shown.status = user->presence().status_of(entry);
            if (entry.status == presence::unset && read_record<presence_record>(child) == shown)
                return xml_text_of(entry);
        }
    return std::string(child.source());
}

void user_command::put(std::string_view name, std::string value) {
    const auto op =
        request_.verb == admin_verb::del_attrib ? ldap_mod_op::remove : ldap_mod_op::add;
    if (!value.empty())
        mods_.push_back({op, std::string(name), std::move(value)});
}

// ---- The request

const user_record* user_command::existing() const {
    const user_store& store = request_.pbx.store();
    return of_guid_ ? &store.latest(*of_guid_) : store.latest(cn_);
}

// The entry as it will be after this command. Other changes may need it before it has been read
// back. None if the entry is deleted or the directory should refuse the command.
std::optional<user_record> user_command::outcome() const {
    const user_record* before = existing();
    ldap_entry entry;
    if (before) {
        entry.replace(before->write(nullptr));
        entry.attributes.push_back({"guid", {before->guid.begin(), before->guid.end()}});
    }
    switch (request_.verb) {
    case admin_verb::add:
    case admin_verb::modify:
        if (const user_record* of_name = request_.pbx.store().latest(cn_);
            of_name && (request_.verb == admin_verb::add || of_name != before))
            return std::nullopt;
        entry.replace(mods_);
        break;
    case admin_verb::add_attrib:
    case admin_verb::del_attrib:
        if (!before || entry.modify(mods_))
            return std::nullopt;
        break;
    case admin_verb::del:
        return std::nullopt;
    }
    entry.attributes.push_back({"cn", cn_});
    return user_record::read(entry);
}

event user_command::directory_request() {
    const text dn = ldap_dn_of(cn_);
    switch (request_.verb) {
    case admin_verb::add:
        return ldap_event_add{dn, std::move(mods_)};
    case admin_verb::modify:
        return ldap_event_tarv_add_replace{dn, std::move(mods_)};
    case admin_verb::add_attrib:
    case admin_verb::del_attrib:
        return ldap_event_modify{dn, std::move(mods_)};
    case admin_verb::del:
        break;
    }
    return ldap_event_delete{dn};
}

} // namespace

const char* admin_user_command(const admin_request& request) {
    return user_command(request).run();
}

} // namespace tarv_os
