#include "common/pbx/phone/phone_settings.h"

#include "common/lib/enum_words.h"
#include "common/pbx/phone/phone_elements.h"

namespace tarv_os {

template <>
phone_attr_table<phone_preferences> phone_attrs_of<phone_preferences>() {
    using pref = phone_preferences;
    static constexpr phone_attr_desc<pref> table[] = {
        {"callwait", &pref::callwait}, {"clir", &pref::clir},         {"announce", &pref::announce},
        {"rep-ann", &pref::rep_ann},   {"rej-ann", &pref::rej_ann},   {"intrude", &pref::intrude},
        {"autoconn", &pref::autoconn}, {"mute-ann", &pref::mute_ann}, {"idle-ann", &pref::idle_ann},
    };
    return table;
}

template <>
phone_attr_table<phone_language> phone_attrs_of<phone_language>() {
    using lang = phone_language;
    static constexpr phone_attr_desc<lang> table[] = {
        {"lang", &lang::lang},
        {"time", &lang::time},
        {"tones", &lang::tones},
    };
    return table;
}

template <>
phone_attr_table<number_settings> phone_attrs_of<number_settings>() {
    using loc = number_settings;
    static constexpr phone_attr_desc<loc> table[] = {
        {"cc", &loc::cc},   {"ac", &loc::ac},   {"ntp", &loc::ntp}, {"itp", &loc::itp},
        {"col", &loc::col}, {"cor", &loc::cor}, {"pbx", &loc::pbx}, {"len", &loc::len},
    };
    return table;
}

template <>
phone_attr_table<phone_signal> phone_attrs_of<phone_signal>() {
    using sig = phone_signal;
    static constexpr phone_attr_desc<sig> table[] = {
        {"type", &sig::type},
        {"beat", &sig::beat},
        {"vol", &sig::vol},
        {"dur", &sig::dur},
    };
    return table;
}

template <>
phone_attr_table<phone_ring> phone_attrs_of<phone_ring>() {
    using ring = phone_ring;
    static constexpr phone_attr_desc<ring> table[] = {
        {"type", &ring::type}, {"beat", &ring::beat}, {"vol", &ring::vol},   {"div", &ring::div},
        {"ext", &ring::ext},   {"e164", &ring::e164}, {"h323", &ring::h323},
    };
    return table;
}

template <>
phone_attr_table<phone_recording> phone_attrs_of<phone_recording>() {
    using rec = phone_recording;
    static constexpr phone_attr_desc<rec> table[] = {
        {"mode", &rec::mode}, {"to", &rec::to},     {"url", &rec::url},
        {"recv", &rec::recv}, {"ext", &rec::ext},   {"ac", &rec::ac},
        {"fkey", &rec::fkey}, {"e164", &rec::e164}, {"h323", &rec::h323},
    };
    return table;
}

template <>
phone_attr_table<phone_dnd> phone_attrs_of<phone_dnd>() {
    using dnd = phone_dnd;
    static constexpr phone_attr_desc<dnd> table[] = {
        {"mode", &dnd::mode},
        {"type", &dnd::type},
        {"abs-txt", &dnd::abs_txt},
    };
    return table;
}

template <>
phone_attr_table<phone_diversion> phone_attrs_of<phone_diversion>() {
    using div = phone_diversion;
    static constexpr phone_attr_desc<div> table[] = {
        {"e164", &div::e164},
        {"h323", &div::h323},
    };
    return table;
}

template <>
phone_attr_table<phone_favourites> phone_attrs_of<phone_favourites>() {
    using favs = phone_favourites;
    static constexpr phone_attr_desc<favs> table[] = {
        {"p", &favs::p},
        {"e1", &favs::e1},
        {"e2", &favs::e2},
    };
    return table;
}

template <>
phone_attr_table<phone_ldap_config> phone_attrs_of<phone_ldap_config>() {
    using ldap = phone_ldap_config;
    static constexpr phone_attr_desc<ldap> table[] = {
        {"enable", &ldap::enable}, {"sort1st", &ldap::sort1st}, {"raw", &ldap::raw},
        {"tls", &ldap::tls},       {"page", &ldap::page},       {"scope", &ldap::scope},
        {"hold", &ldap::hold},     {"mode", &ldap::mode},       {"addr", &ldap::addr},
        {"port", &ldap::port},     {"dn", &ldap::dn},           {"pw", &ldap::pw},
        {"base", &ldap::base},     {"obj", &ldap::obj},         {"vlv", &ldap::vlv},
        {"sort", &ldap::sort},     {"attr", &ldap::attr},       {"phone", &ldap::phone},
        {"mail", &ldap::mail},     {"detail", &ldap::detail},
    };
    return table;
}

// ---- Values as enums

phone_preferences::call_waiting phone_preferences::callwait_code() const {
    static constexpr enum_words<call_waiting> words{nullptr, "once", "mute", "off"};
    return words.value_of_nocase(callwait).value_or(call_waiting::standard);
}

phone_language::time_format phone_language::time_code() const {
    static constexpr enum_words<time_format> words{nullptr, "24h", "am-pm"};
    return words.value_of_nocase(time).value_or(time_format::unset);
}

phone_recording::recording_mode phone_recording::mode_code() const {
    static constexpr enum_words<recording_mode> words{nullptr, "manual", "transparent", "optional"};
    return words.value_of_nocase(mode).value_or(recording_mode::off);
}

phone_ldap_config::search_mode phone_ldap_config::mode_code() const {
    return str::equal_nocase(mode, "paged") ? search_mode::paged
           : str::equal_nocase(mode, "vlv") ? search_mode::vlv
                                            : search_mode::basic;
}

// ---- A directory's options

bool phone_ldap_config::set_attribute(std::string_view name, const char* value) {
    for (const auto& attribute : phone_attrs_of<phone_ldap_config>()) {
        if (!str::equal_nocase(attribute.name, name))
            continue;
        if (attribute.holds<phone_switch>())
            attribute.value_in<phone_switch>(*this).on =
                !value || value[0] == '/' || str::is_true(value) || value == std::string_view("1");
        else if (!value)
            return false;
        else if (attribute.holds<uint16_t>())
            attribute.value_in<uint16_t>(*this) = static_cast<uint16_t>(str::to_unsigned(value));
        else
            attribute.parse(*this, value);
        return true;
    }
    return false;
}

} // namespace tarv_os
