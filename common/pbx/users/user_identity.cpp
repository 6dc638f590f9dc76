#include "common/pbx/users/user_identity.h"

#include "common/lib/str.h"
#include "common/pbx/module/pbx_settings.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

void user_identity::enter() {
    const user_record& record = user_.record();
    entered_ = whole_ = true;
    fault_.clear();
    address_ = {.cn = record.cn, .dn = text::unless_empty(record.dn)};
    pbx_.users().enter_identity(user_);
    enter_h323();
    enter_devices();
    enter_emails();
    location_ = location_named(record.cn == admin_cn ? "" : record.loc);
    node_ = location_named(record.node);
    enter_number();
}

void user_identity::leave() {
    if (!std::exchange(entered_, false))
        return;
    user_table& users = pbx_.users();
    users.leave_identity(user_);
    if (!h323_.empty())
        users.leave(user_table::index::h323, h323_);
    for (const device_record& device : devices_)
        users.leave(user_table::index::device, device.hw);
    for (const std::string& email : emails_)
        users.leave(user_table::index::email, email);
    node_->remove_number(address_.number.digits());
}

void user_identity::enter_h323() {
    const std::string& name = user_.record().h323;
    h323_.clear();
    if (name.empty())
        return;
    if (!pbx_.users().enter(user_table::index::h323, name, user_))
        return set_fault(lib_string("duplicate h323(%s)", name));
    h323_ = name;
    address_.h323 = ucs2_text::from_utf8(name);
}

void user_identity::enter_devices() {
    devices_.clear();
    for (device_record& device : user_.record().all_devices()) {
        // A name that he has lost is no device of his either: the other's phone would become his.
        const bool lost = h323_.empty() && device.hw == user_.record().h323;
        if (!lost && pbx_.users().enter(user_table::index::device, device.hw, user_))
            devices_.push_back(std::move(device));
        else
            whole_ = false;
    }
}

void user_identity::enter_emails() {
    const pbx_settings& settings = pbx_.settings();
    emails_.clear();
    for (const std::string& given : user_.record().emails) {
        const std::string_view address =
            settings.has_domain ? settings.without_system_name(given) : given;
        if (pbx_.users().enter(user_table::index::email, address, user_))
            emails_.emplace_back(address);
        else
            whole_ = false;
    }
}

void user_identity::enter_number() {
    if (user_.record().e164.empty())
        return;
    address_.set_e164(std::string_view(user_.record().e164));
    if (!address_.number.digit_count() || node_->add_number(address_.number.digits(), user_))
        return;
    set_fault(lib_string("duplicate number(%n)", address_.number));
    address_.number = {};
}

void user_identity::set_fault(std::string fault) {
    whole_ = false;
    if (fault_.empty())
        fault_ = std::move(fault);
}

named_ref<pbx_location> user_identity::location_named(const std::string& name) const {
    number_plan& numbers = pbx_.numbers();
    return numbers.locations().get(name.empty() ? numbers.local().name() : name);
}

const device_record* user_identity::find_device(std::string_view hw) const {
    const auto found = std::ranges::find_if(
        devices_, [&](const device_record& device) { return !str::utf8_casecmp(device.hw, hw); });
    return found == devices_.end() ? nullptr : &*found;
}

} // namespace tarv_os
