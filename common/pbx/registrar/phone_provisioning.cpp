#include "common/pbx/registrar/phone_provisioning.h"

#include "common/pbx/record/record_xml.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_templates.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

static bool is_provisioned(const pbx_user& user) {
    return user.settings().phone_config.value_or(false);
}

static std::string phone_config_of(const pbx_user& user) {
    return user.templates().inherited_phone_config() + user.record().phone;
}

template <class Record>
static std::string elements_of(const std::vector<Record>& records) {
    std::string elements;
    for (const Record& record : records)
        elements += xml_text_of(record);
    return elements;
}

static void send(const pbx_registration& registration, uint8_t command, const std::string& data) {
    if (registration.origin() == registration_origin::endpoint &&
        is_provisioned(registration.user()))
        registration.send(ras_event_tarvelonics_data{
            .reference = registration.reference(), .data = packet(data), .cmd = command});
}

void provision(const pbx_registration& registration) {
    send(registration, provisioning_command::phone_config, phone_config_of(registration.user()));
    provision_profiles(registration);
}

void provision_profiles(const pbx_registration& registration) {
    send(registration, provisioning_command::profiles,
         elements_of(registration.user().record().profiles));
}

std::string provisioning_of(const pbx_user& user) {
    if (user.registrations().empty() || !is_provisioned(user))
        return {};
    return "on" + phone_config_of(user) + elements_of(user.record().profiles) +
           elements_of(user.record().devices);
}

} // namespace tarv_os
