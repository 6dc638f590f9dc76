#include "common/pbx/record/user_settings.h"

#include "common/lib/document/xml_body.h"

namespace tarv_os {

// The table of the settings: each with its attribute, and the value that it has where nobody sets
// it.
template <class Visit>
static void for_each_setting(Visit visit) {
    using s = user_settings;
    visit("filter", &s::filter, std::string());
    visit("cd-filter", &s::cd_filter, std::string());
    visit("cfnr", &s::cfnr, uint32_t{0});
    visit("busy-out", &s::busy_out, s::no_busy_limit);
    visit("rej-ext", &s::rej_ext, false);
    visit("no-disc", &s::no_disc, false);
    visit("dnd", &s::dnd, false);
    visit("phone-config", &s::phone_config, false);
    visit("phone-discard-config", &s::phone_discard_config, false);
    visit("colr", &s::colr, false);
    visit("voicemail-name", &s::voicemail_name, std::string());
    visit("voicemail-num", &s::voicemail_num, std::string());
    visit("uc", &s::uc, std::string());
}

static void read_setting(std::optional<std::string>& setting, const text& value) {
    setting = value.view();
}
static void read_setting(std::optional<uint32_t>& setting, const text& value) {
    setting = str::to_decimal(value);
}
static void read_setting(std::optional<bool>& setting, const text& value) {
    setting = value != "false";
}

static std::string setting_text(const std::string& value) {
    return value;
}
static std::string setting_text(uint32_t value) {
    return std::to_string(value);
}
static std::string setting_text(bool value) {
    return value ? "true" : "false";
}

static bool is_written(user_settings::form as, bool is_number, bool is_off) {
    switch (as) {
    case user_settings::form::directory_switches:
        return !is_number;
    case user_settings::form::directory_numbers:
        return is_number;
    case user_settings::form::stored:
        return !(is_number && is_off);
    case user_settings::form::effective:
        return !is_off;
    }
    return false;
}

void user_settings::inherit(const user_settings& from) {
    for_each_setting([&](const char*, auto member, const auto&) {
        if (!(this->*member))
            this->*member = from.*member;
    });
}

void user_settings::change(const user_settings& wanted, const user_settings& inherited) {
    for_each_setting([&](const char*, auto member, const auto& off) {
        if (wanted.*member)
            this->*member = wanted.*member;
        if (this->*member == (inherited.*member).value_or(off))
            (this->*member).reset();
    });
}

bool user_settings::is_attribute(std::string_view name) {
    bool found = false;
    for_each_setting([&](const char* known, auto, const auto&) { found |= name == known; });
    return found;
}

user_settings user_settings::read_xml(xml_body_element element) {
    user_settings settings;
    for_each_setting([&](const char* name, auto member, const auto&) {
        if (const text value = element.attribute(name))
            read_setting(settings.*member, value);
    });
    return settings;
}

void user_settings::write_xml(xml_body_node element, form as) const {
    for_each_setting([&]<class Value>(const char* name, auto member, const Value& off) {
        const std::optional<Value>& setting = this->*member;
        if (setting && is_written(as, std::is_same_v<Value, uint32_t>, *setting == off))
            element.attribute(name, setting_text(*setting));
    });
}

} // namespace tarv_os
