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

sig_party client_phone_settings::party(std::string_view number, std::string_view name) const {
    constexpr size_t max_number = 256, max_name = 128;
    sig_party named;
    if (!number.empty())
        named.number =
            party_number::from_text(dialling_.normalize_and_dial(number, own_extensions::recognised)
                                        .value_or(std::string(number)),
                                    max_number);
    if (!name.empty())
        named.name = ucs2_text::from_utf8(name, max_name);
    return named;
}

} // namespace tarv_os
