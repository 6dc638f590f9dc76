#include "common/pbx/users/user_identity.h"

#include "common/lib/str.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

void user_identity::enter() {
    const user_record& record = user_.record();
    entered_ = true;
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

user_table::key_list user_identity::leave() {
    user_table::key_list awaited;
    if (!std::exchange(entered_, false))
        return awaited;
    user_table& users = pbx_.users();
    for (const user_table::unique_key& key : std::exchange(refused_, {}))
        users.stop_waiting(key, user_);
    const auto give_up = [&](user_table::unique_key key) {
        if (key.node)
            node_->remove_number(key.text);
        else
            users.leave(key.where, key.text);
        if (users.is_awaited(key))
            awaited.push_back(std::move(key));
    };
    users.leave_identity(user_);
    if (!h323_.empty())
        give_up({index::h323, h323_});
    for (const device_record& device : devices_)
        give_up({index::device, device.hw});
    for (const std::string& email : emails_)
        give_up({index::email, email});
    if (address_.number)
        give_up(number_key());
    return awaited;
}

bool user_identity::enter(index where, std::string_view name) {
    const bool entered = pbx_.users().enter(where, name, user_);
    if (!entered)
        wait({where, std::string(name)});
    return entered;
}

void user_identity::wait(user_table::unique_key key) {
    pbx_.users().await(key, user_);
    refused_.push_back(std::move(key));
}

user_table::unique_key user_identity::number_key() const {
    return {.text = std::string(address_.number.digits()), .node = node_.get()};
}

void user_identity::enter_h323() {
    const std::string& name = user_.record().h323;
    h323_.clear();
    if (name.empty())
        return;
    if (!enter(index::h323, name))
        return set_fault(lib_string("duplicate h323(%s)", name));
    h323_ = name;
    address_.h323 = ucs2_text::from_utf8(name);
}

void user_identity::enter_devices() {
    devices_.clear();
    for (device_record& device : user_.record().all_devices()) {
        // The H.323 name is also the id of a device. If another user has the name, drop the device:
        // otherwise that user's phone would register as a phone of this user.
        const bool lost = h323_.empty() && device.hw == user_.record().h323;
        if (!lost && enter(index::device, device.hw))
            devices_.push_back(std::move(device));
    }
}

void user_identity::enter_emails() {
    const pbx_settings& settings = pbx_.settings();
    emails_.clear();
    for (const std::string& given : user_.record().emails) {
        const std::string_view address =
            settings.has_domain ? settings.without_system_name(given) : given;
        if (enter(index::email, address))
            emails_.emplace_back(address);
    }
}

void user_identity::enter_number() {
    if (user_.record().e164.empty())
        return;
    address_.set_e164(std::string_view(user_.record().e164));
    if (!address_.number.digit_count())
        return;
    const bool added = node_->add_number(address_.number.digits(), user_);
    if (added)
        return;
    wait(number_key());
    set_fault(lib_string("duplicate number(%n)", address_.number));
    address_.number = {};
}

void user_identity::set_fault(std::string fault) {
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
