#include "common/dect/users/system_object.h"

#include "common/dect/users/directory_link.h"
#include "common/dect/users/gw_value.h"
#include "common/dect/users/handsets/handset_subscriptions.h"
#include "common/dect/users/handsets/radio_distribution.h"
#include "common/dect/users/users_context.h"

namespace tarv_os {

constexpr char pseudo_value[] = "<pseudo type=\"dect\"/>";

static uint8_t default_keying(const users_start_line& start) {
    return start.is_simple() ? srtp_keying::no_srtp : srtp_keying::sdes_dtls;
}

system_object::system_object(users_context& database)
    : database_(database), keying_(default_keying(database.start)), settings_(keying_) {}

// ---- Reading

std::string_view system_object::own_id() const {
    return record_ && record_->guid != guid() ? byte_view(record_->guid).characters()
                                              : std::string_view();
}

bool system_object::is(const ldap_entry& entry) const {
    const std::string_view cn = entry.value("cn"), id = entry.value("guid");
    if (!cn.empty())
        return cn == database_.system_name.value();
    return !id.empty() && id == own_id();
}

void system_object::remove() {
    record_.reset();
    dect_.clear();
    others_ = {};
}

// True for attributes that aren't read from users' entries.
static bool is_other_attribute(std::string_view name) {
    for (const char* known : {"cn", "dn", "e164", "h323", "auth", "guid", "authCode", "password",
                              "ipei", "pbx", "usn", "objectClass", "isDeleted"})
        if (str::equal_nocase(name, known))
            return false;
    return true;
}

static std::string element_in(const std::string& value) {
    return std::string(xml_body_reader(value, gw_value::longest).root().name());
}

system_object::values_of_others system_object::values_of_others::read(const ldap_entry& entry) {
    values_of_others others;
    for (const ldap_attribute& attribute : entry.attributes) {
        const bool is_pbx = str::equal_nocase(attribute.name, "pbx");
        const std::string element = is_pbx ? element_in(attribute.value) : "";
        if (element == "user")
            others.user = attribute.value;
        else if (is_pbx && element != "dect" && element != "gw" && element != "pseudo")
            others.pbx.push_back(attribute.value);
        else if (!is_pbx && is_other_attribute(attribute.name))
            others.attributes.push_back(attribute);
    }
    return others;
}

void system_object::values_of_others::append_to(ldap_mods& mods) const {
    const auto put = [&](const std::string& name, const std::string& value) {
        mods.push_back({ldap_mod_op::add, name, value});
    };
    if (!user.empty())
        put("pbx", user);
    for (const std::string& value : pbx)
        put("pbx", value);
    for (const ldap_attribute& attribute : attributes)
        put(attribute.name, attribute.value);
}

void system_object::follow(const ldap_entry& entry) {
    if (entry.is_deleted())
        return remove();
    if (!record_)
        record_ = std::make_unique<dectuser>();
    record_->address.cn = database_.system_name.value();
    if (const std::string_view id = entry.value("guid"); id.size() == record_->guid.size())
        std::ranges::copy(id, record_->guid.begin());
    others_ = values_of_others::read(entry);
    misplaced_handset_.reset();
    for (const std::string& value : entry.values("pbx"))
        read_value(value);

    if (database_.device.roles.master) {
        const bool has_other_id = configured_sys_id_ && configured_sys_id_ != stored_sys_id_;
        if (apply_protocol() || has_other_id)
            write();
    }
    if (misplaced_handset_ && cleanups_left_) {
        --cleanups_left_;
        database_.directory.remove_value(std::string(entry.value("cn")), *misplaced_handset_);
    }
}

void system_object::read_value(const std::string& value) {
    const xml_body_reader document(value, gw_value::longest);
    const std::string_view element = document.root().name();
    if (element == "dect") {
        if (value != dect_)
            read_settings(value);
    } else if (element == "gw") {
        if (!misplaced_handset_ &&
            document.root().attribute("name") == database_.system_name.value())
            misplaced_handset_ = value;
    }
}

void system_object::read_settings(const std::string& value) {
    const xml_body_reader document(value);
    dect_ = value;
    const system_settings before = settings_;
    settings_ = system_settings::read_xml(document.root(), keying_);
    // These two come from the master's options, and aren't stored in the directory.
    settings_.inband_dtmf = before.inband_dtmf;
    settings_.short_busy_tone = before.short_busy_tone;
    settings_read_ = true;
    if (settings_.sys_id)
        adopt_sys_id(settings_.sys_id);
    settings_.sys_id = configured_sys_id_ ? configured_sys_id_ : stored_sys_id_;
}

void system_object::adopt_sys_id(const text& id) {
    stored_sys_id_ = id;
    store_sys_id(id);
}

// The protocol towards the PBX determines some settings. True if that changes one.
bool system_object::apply_protocol() {
    const auto change = [](bool& flag, bool wanted) {
        return std::exchange(flag, wanted) != wanted;
    };
    if (database_.device.protocol == "H323")
        return change(settings_.kp, true);
    if (database_.device.protocol == "PLENVAR")
        return change(settings_.kp, false);
    if (database_.device.protocol != "SKINNY")
        return false;
    const bool kp = change(settings_.kp, false);
    return change(settings_.disc_no_ct, false) || kp;
}

void system_object::report_changes() {
    if (!std::exchange(settings_read_, false))
        return;
    database_.monitors.notify(&dectusers_monitor::system_arguments_changed);
    database_.radios.send_system_config();
}

// ---- Changing

void system_object::set(const system_settings& wanted) {
    const system_settings before = std::exchange(settings_, wanted);
    settings_.sys_id = before.sys_id;
    settings_.inband_dtmf = before.inband_dtmf;
    settings_.short_busy_tone = before.short_busy_tone;
    write();
}

void system_object::set_sys_id(text id) {
    settings_.sys_id = configured_sys_id_ = std::move(id);
    database_.monitors.notify(&dectusers_monitor::system_arguments_changed);
    write();
    database_.radios.send_system_config();
}

void system_object::set_short_busy_tone(bool on) {
    if (std::exchange(settings_.short_busy_tone, on) != on)
        database_.radios.send_system_config();
}

system_settings system_object::settings_for_radios() const {
    system_settings sent = settings_;
    if (database_.system_name.given())
        sent.name = database_.system_name.value();
    sent.ac_mode = database_.subscriptions.mode_in_force();
    sent.qrn = sent.qrn2 = true;
    sent.deployment = database_.device.roles.deployment;
    return sent;
}

void system_object::write() {
    if (database_.device.roles.standby || !database_.directory.connected())
        return;
    system_settings stored = settings_;
    // Not stored, because they come from the master's options.
    stored.inband_dtmf = stored.short_busy_tone = false;
    xml_io document;
    stored.write_xml({document, xml_io::none});
    ldap_mods own;
    if (!own_id().empty())
        own.push_back({ldap_mod_op::add, "guid", std::string(own_id())});
    own.push_back({ldap_mod_op::add, "pbx", document.encode().str()});
    own.push_back({ldap_mod_op::add, "pbx", pseudo_value});

    const auto renew = [own](const ldap_entry* now, ldap_mods& mods) -> uint32_t {
        if (now) {
            mods = own;
            values_of_others::read(*now).append_to(mods);
        }
        return ldap_result::success;
    };
    ldap_mods mods = own;
    others_.append_to(mods);
    database_.directory.write({.dn = ldap_dn_of(database_.system_name.value()),
                               .mods = std::move(mods),
                               .renewal = {.renew = renew}});
}

} // namespace tarv_os
