#include "common/pbx/client/client_phone_settings.h"

#include "common/pbx/client/client.h"
#include "common/pbx/users/pbx_location.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_templates.h"

namespace tarv_os {

client_phone_settings::client_phone_settings(const pbx_client& client, const pbx_user& user)
    : client_(client), user_(user) {
    reload();
    dialling_ = config_.loc;
}

phone_user_config client_phone_settings::inherited() const {
    phone_user_config inherited;
    inherited.apply_defaults(phone_second_directory::enabled,
                             client_.options().ldap_guest_password.value());
    inherited.merge_elements(user_.templates().inherited_phone_config());
    return inherited;
}

void client_phone_settings::reload() {
    config_ = inherited();
    config_.merge_elements(user_.record().phone);
}

static bool has_type(std::string_view shown, char type) {
    return shown.size() > 1 && shown[0] == type && str::is_digit(shown[1]);
}

std::string client_phone_settings::as_dialled(std::string_view shown) const {
    const bool is_national = has_type(shown, 'N');
    if (!(is_national || has_type(shown, 'I')) || dialling_.cc.empty())
        return std::string(shown);
    const auto number =
        str::after_prefix(shown.substr(1), is_national ? dialling_.col : dialling_.cor);
    if (!number) // the call came over a line with another access code
        return std::string(shown);
    const std::string international = (is_national ? dialling_.cc : "") + std::string(*number);
    if (const auto extension = dialling_.match_pbx("+" + international))
        return *extension;
    // make_dialable() would drop a 0 after the country code, but some countries need it.
    const auto national = str::after_prefix(international, dialling_.cc);
    return national ? dialling_.col + dialling_.ntp + std::string(*national)
                    : dialling_.cor + dialling_.itp + international;
}

sig_party client_phone_settings::party(std::string_view number, std::string_view name) const {
    constexpr size_t max_number = 256, max_name = 128;
    sig_party named;
    std::string dialled = as_dialled(number);
    if (!has_type(dialled, 'I'))
        dialled =
            dialling_.normalize_and_dial(dialled, own_extensions::recognised).value_or(dialled);
    if (!dialled.empty())
        named.number = party_number::from_text(dialled, max_number);
    if (!name.empty())
        named.name = ucs2_text::from_utf8(name, max_name);
    return named;
}

} // namespace tarv_os
