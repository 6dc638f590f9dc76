#include "common/dect/dect_registration.h"

#include "common/lib/str.h"
#include "common/os/kernel.h"
#include "common/voip/alias_list.h"
#include "common/voip/voip_options.h"

namespace tarv_os {

// ---- Aliases

std::string dect_device_id() {
    return lib_string("%s-%s", kernel::get_product_short(), kernel::get_serial_short());
}

packet dect_alias(std::string_view role, std::string_view name) {
    packet aliases;
    alias_list_put_h323(aliases, std::string(role).append(name));
    return aliases;
}

std::string dect_alias_text(const packet& aliases) {
    constexpr size_t longest = 127;
    const std::optional<alias_entry> first = alias_list_get(aliases, 0);
    if (!first)
        return {};
    return first->type == alias_type::h323 ? str::ucs2_to_utf8(first->name(), longest)
                                           : str::copy(first->value, longest);
}

text dect_name_in_role(std::string_view alias, std::string_view role, role_case letters) {
    if (letters == role_case::exact && !alias.starts_with(role))
        return {};
    const std::optional<std::string_view> name = str::after_prefix(alias, role);
    return name ? text(*name) : text();
}

text dect_broadcast_name(const packet& aliases) {
    return dect_name_in_role(dect_alias_text(aliases), dect_role::broadcast, role_case::ignored);
}

// ---- Reasons

const char* dect_reason_text(uint16_t reason) {
    switch (static_cast<dect_reason>(reason)) {
    case dect_reason::none:
        return "No reason.";
    case dect_reason::timeout:
        return "Registration timeout.";
    case dect_reason::closed_by_server:
        return "Connection is temporary closed by server.";
    case dect_reason::undefined:
        return "Undefined H323 reason.";
    case dect_reason::security_denial:
        return "Security denial H323 reason.";
    case dect_reason::not_authorized:
        return "Not authorized.";
    case dect_reason::incompatible_firmware:
        return "Firmware versions are not compatible.";
    case dect_reason::standby_not_active:
        return "Standby device is not active.";
    case dect_reason::deployment_mode:
        return "Master is in deployment mode.";
    case dect_reason::booting:
        return "Device is booting and not yet ready.";
    case dect_reason::no_alias:
        return "Wrong format. Alias name is missed.";
    case dect_reason::duplicate:
        return "Duplicate registration.";
    case dect_reason::anonymous_down:
        return "Registration for the anonymous endpoints is down. Master is disabled.";
    case dect_reason::anonymous_not_configured:
        return "Registration for the anonymous endpoints is not configured in the Master, but used "
               "for verification.";
    case dect_reason::pari_not_configured:
        return "Pari mode is not configured.";
    case dect_reason::wrong_pbx_type:
        return "Not allowed for the configured PBX type.";
    case dect_reason::standby_to_standby:
        return "Standby to standby registration is not allowed.";
    case dect_reason::not_in_master_mode:
        return "Device is not in master mode.";
    case dect_reason::already_configured:
        return "Device has yet been configured in master.";
    case dect_reason::not_in_mirror_mode:
        return "The device is not in the mirror mode.";
    case dect_reason::not_active:
        return "The device is not active.";
    case dect_reason::radio_list_full:
        return "Limit of the radio list is reached.";
    }
    return "Reason unknown.";
}

// ---- Signalings

static signaling_config dect_signaling(uint32_t type, const char* name, serial& user) {
    signaling_config config;
    config.mask.bytes.fill(0xff);
    config.voip_type = type;
    config.options =
        voip_option::send_facilities | voip_option::send_hlc | voip_option::redirect_without_gk_id;
    config.user = &user;
    config.name = name;
    return config;
}

signaling_config dect_registrar(const char* name, serial& user, uint16_t port) {
    signaling_config config = dect_signaling(voip_type::registrar, name, user);
    config.port = port;
    return config;
}

signaling_config dect_registration(const char* name, serial& user,
                                   const dect_registration_target& at, packet alias) {
    signaling_config config = dect_signaling(voip_type::reg_gateway, name, user);
    config.addr = at.addr;
    config.alt_gk = at.alternate;
    config.gk_id = at.gk_id;
    config.alias = std::move(alias);
    config.key = at.key;
    return config;
}

} // namespace tarv_os
