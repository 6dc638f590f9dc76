#include "common/pbx/users/user_registrations.h"

#include "common/lib/str.h"
#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

std::vector<pbx_registration*> user_registrations::all() const {
    std::vector<pbx_registration*> registrations;
    for (const auto& [reference, registration] : by_reference_)
        registrations.push_back(registration);
    return registrations;
}

pbx_registration* user_registrations::first() const {
    return empty() ? nullptr : by_reference_.begin()->second;
}

pbx_registration* user_registrations::find_device(std::string_view hw) const {
    for (const auto& [reference, registration] : by_reference_)
        if (!str::utf8_casecmp(registration->endpoint().hw, hw))
            return registration;
    return nullptr;
}

void user_registrations::add_info(pbx_registration_info& info) {
    observers_.add(info);
    for (pbx_registration* registration : all())
        if (observers_.holds(&info) && !registration->retired())
            info.reg_added(*registration);
}

void user_registrations::add(pbx_registration& added) {
    by_reference_.emplace(added.reference(), &added);
    observers_.notify(&pbx_registration_info::reg_added, added);
    user_.state_changed();
}

void user_registrations::remove(pbx_registration& removed) {
    by_reference_.erase(removed.reference());
    observers_.notify(&pbx_registration_info::reg_deleted, removed);
    user_.state_changed();
}

void user_registrations::changed(pbx_registration& registration) {
    observers_.notify(&pbx_registration_info::reg_changed, registration);
}

} // namespace tarv_os
