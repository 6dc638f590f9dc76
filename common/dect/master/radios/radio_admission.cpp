#include "common/dect/master/radios/radio_admission.h"

#include "common/lib/str.h"

namespace tarv_os {

// Devices of this type support only a ZUK PBX. With another PBX, such a radio isn't admitted, and
// such a master admits no radios.
constexpr uint32_t zuk_only_device = 8;

static std::string take_field(std::string_view& rest) {
    return std::string(str::take_until(rest, ":"));
}

radio_alias radio_alias::read(const packet& aliases) {
    const std::string alias = dect_alias_text(aliases);
    if (alias.empty())
        return {};
    radio_alias made{.who = role::unknown};
    if (const text standby = dect_name_in_role(alias, dect_role::standby, role_case::exact)) {
        made.who = role::standby;
        made.name = standby.view();
    } else if (const text radio = dect_name_in_role(alias, dect_role::radio, role_case::exact)) {
        made.who = role::radio;
        std::string_view rest = radio;
        const bool has_id = rest.find(':') != rest.npos;
        made.name = take_field(rest);
        if (has_id) {
            const std::string field = take_field(rest);
            made.id = field.substr(0, field.find(','));
        }
        made.device_type = str::to_decimal(take_field(rest)).value_or(0);
    }
    if (made.name.empty())
        made.who = role::unknown;
    return made;
}

static dect_reason refusal_of_role(const admission_case& c) {
    if (c.acting || (c.mode == master_mode::deployment && c.own_device))
        return dect_reason::none;
    if (c.mode == master_mode::standby)
        return dect_reason::standby_not_active;
    return c.mode == master_mode::mirror ? dect_reason::not_active : dect_reason::deployment_mode;
}

static dect_reason refusal_of_radio(const admission_case& c) {
    if (!c.brings_id && !c.known && c.list_is_full)
        return dect_reason::radio_list_full;
    if (!c.brings_id && c.member && !c.pari_active)
        return dect_reason::pari_not_configured;
    if ((c.own_device_type == zuk_only_device || c.device_type == zuk_only_device) &&
        c.pbx != pbx_type::zuk)
        return dect_reason::wrong_pbx_type;
    return dect_reason::none;
}

dect_reason refusal_of(const admission_case& c) {
    if (!c.authenticated && !c.nopwd && !c.own_device)
        return dect_reason::not_authorized;
    if (c.who == radio_alias::role::none)
        return dect_reason::no_alias;
    if (const dect_reason reason = refusal_of_role(c); reason != dect_reason::none)
        return reason;
    // A standby that has got the address of a failed master would take itself for the active one.
    if (c.mode == master_mode::standby && c.who == radio_alias::role::standby && c.own_device)
        return dect_reason::standby_to_standby;
    if (!c.loaded)
        return dect_reason::booting;
    if (c.verify_pbx && c.emergency != emergency_line::up)
        return c.emergency == emergency_line::down ? dect_reason::anonymous_down
                                                   : dect_reason::anonymous_not_configured;
    if (c.who == radio_alias::role::unknown)
        return dect_reason::not_authorized;
    if (c.who == radio_alias::role::radio)
        if (const dect_reason reason = refusal_of_radio(c); reason != dect_reason::none)
            return reason;
    return c.registered ? dect_reason::duplicate : dect_reason::none;
}

} // namespace tarv_os
