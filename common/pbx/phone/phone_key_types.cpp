#include "common/pbx/phone/phone_key_types.h"

namespace tarv_os {

static std::span<const phone_key_type> all_key_types() {
    using key = phone_key_settings;
    using code = phone_key_code;
    using form = phone_key_type::form;
    static const phone_key_type types[] = {
        {"dial",
         code::dial,
         form::plain,
         {{"prepare", &key::prepare},
          {"announce", &key::announce},
          {"dtmf", &key::dtmf},
          {"ctl", &key::ctl},
          {"e164", &key::e164},
          {"h323", &key::h323}}},
        {"cf", code::cf, form::nested, {{"cfu", &key::cfu}}},
        {"lock", code::lock, form::with_display, {}},
        {"ring-off",
         code::ring_off,
         form::with_display,
         {{"mode", &key::mode}, {"type", &key::type}}},
        {"callwait", code::callwait, form::with_display, {}},
        {"clir", code::clir, form::with_display, {}},
        {"headset", code::headset, form::with_display, {{"mode", &key::mode}}},
        {"p",
         code::partner,
         form::nested,
         {{"e164", &key::e164},
          {"h323", &key::h323},
          {"ex", &key::ex},
          {"ci-type", &key::ci_type},
          {"beep", &key::beep},
          {"hide", &key::hide},
          {"hide-rb", &key::hide_rb},
          {"conn", &key::conn},
          {"ci", &key::ci},
          {"no-pick", &key::no_pick},
          {"pr", &key::pr},
          {"di", &key::di}}},
        {"pickup",
         code::pickup,
         form::with_display,
         {{"group", &key::group}, {"beep", &key::beep}, {"hide", &key::hide}}},
        {"unreg", code::unreg, form::plain, {}},
        {"reg",
         code::reg,
         form::with_display,
         {{"active", &key::active},
          {"e164", &key::e164},
          {"h323", &key::h323},
          {"gk-addr", &key::gk_addr},
          {"gk-id", &key::gk_id},
          {"auth-name", &key::auth_name},
          {"gk-pwd", &key::gk_pwd},
          {"coder", &key::coder},
          {"lcoder", &key::lcoder},
          {"prot", &key::prot},
          {"stun", &key::stun},
          {"proxy", &key::proxy}}},
        {"switch",
         code::switch_registration,
         form::plain,
         {{"e164", &key::e164},
          {"h323", &key::h323},
          {"gk-addr", &key::gk_addr},
          {"gk-id", &key::gk_id},
          {"prot", &key::prot},
          {"disable", &key::disable}}},
        {"hotdesk", code::hotdesk, form::with_display, {{"pbx", &key::pbx}}},
        {"mwi",
         code::mwi,
         form::plain,
         {{"led", &key::led},
          {"label", &key::label},
          {"icon", &key::icon},
          {"e164", &key::e164},
          {"h323", &key::h323},
          {"dtmf", &key::dtmf_mode},
          {"redir", &key::redir},
          {"ext", &key::ext},
          {"global", &key::global}}},
        {"transfer", code::transfer, form::plain, {}},
        {"redirect",
         code::redirect,
         form::plain,
         {{"e164", &key::e164}, {"h323", &key::h323}, {"act", &key::act}}},
        {"park",
         code::park,
         form::nested,
         {{"e164", &key::e164},
          {"h323", &key::h323},
          {"pos", &key::pos},
          {"beep", &key::beep},
          {"hide", &key::hide},
          {"trunk", &key::trunk},
          {"push", &key::push},
          {"pop", &key::pop},
          {"self", &key::self},
          {"di", &key::di}}},
        {"enable", code::enable, form::with_display, {{"id", &key::id}, {"active", &key::active}}},
        {"active",
         code::active,
         form::plain,
         {{"id", &key::id}, {"disable", &key::disable}, {"toggle", &key::toggle}}},
        {"group", code::group, form::with_display, {{"name", &key::name}}},
        {"dir", code::dir, form::plain, {{"sel", &key::sel}}},
        {"cond",
         code::cond,
         form::nested,
         {{"e164", &key::e164}, {"h323", &key::h323}, {"toggle", &key::toggle}, {"di", &key::di}}},
        {"record",
         code::record,
         form::with_display,
         {{"mode", &key::mode}, {"e164", &key::e164}, {"h323", &key::h323}}},
        {"presence", code::presence, form::with_display, {}},
        {"prov",
         code::prov,
         form::plain,
         {{"dial", &key::dial},
          {"announce", &key::announce},
          {"ov", &key::ov},
          {"e164", &key::e164},
          {"h323", &key::h323},
          {"c-e164", &key::c_e164},
          {"c-h323", &key::c_h323}}},
        {"toggle",
         code::toggle,
         form::with_display,
         {{"e164-0", &key::e164_0}, {"e164-1", &key::e164_1}, {"pr", &key::pr}}},
        {"message", code::message, form::with_display, {{"dst", &key::dst}, {"txt", &key::txt}}},
        {"spare", code::spare, form::plain, {}},
    };
    return types;
}

const phone_key_type* phone_key_type::find(std::string_view name) {
    for (const phone_key_type& type : all_key_types())
        if (str::equal_nocase(type.name, name))
            return &type;
    return nullptr;
}

const phone_key_type* phone_key_type::find(phone_key_code code) {
    for (const phone_key_type& type : all_key_types())
        if (type.code == code)
            return &type;
    return nullptr;
}

phone_key_settings phone_key_type::initial() const {
    phone_key_settings settings;
    if (code == phone_key_code::mwi)
        settings.led = phone_lamp::blink;
    return settings;
}

phone_key_settings phone_key_type::defaults() const {
    using key = phone_key_settings;
    static constexpr struct {
        phone_key_code code;
        std::string key::*member;
        const char* value;
    } texts[] = {
        {phone_key_code::headset, &key::mode, "e"},
        {phone_key_code::partner, &key::ex, "d"},
        {phone_key_code::partner, &key::ci_type, "conf"},
        {phone_key_code::mwi, &key::dtmf_mode, "d"},
        {phone_key_code::record, &key::mode, "t"},
        {phone_key_code::prov, &key::ov, "n"},
    };
    phone_key_settings settings = initial();
    for (const auto& text : texts)
        if (text.code == code)
            settings.*text.member = text.value;
    return settings;
}

} // namespace tarv_os
