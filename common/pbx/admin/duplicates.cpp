#include "common/pbx/admin/duplicates.h"

#include "common/lib/str.h"
#include "common/pbx/module/pbx_settings.h"
#include "common/pbx/module/user_store.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {
namespace {

class other_objects {
public:
    other_objects(pbx_api& pbx, const std::string& own_cn) : pbx_(pbx), own_cn_(own_cn) {}

    bool have_number_of(const user_record& record) const;
    bool have_name(std::string_view name) const;
    bool have_device(std::string_view hw) const;
    bool have_email(std::string_view address) const;

private:
    // What nobody has in force may be on its way to somebody.
    bool have(const pbx_user* holder, auto is_in) const {
        return holder ? holder->cn() != own_cn_ : pbx_.store().is_promised(own_cn_, is_in);
    }
    bool leads_to(std::string_view name, std::string_view own) const;

    pbx_api& pbx_;
    const std::string& own_cn_;
};

std::string digits_of(const user_record& record) {
    endpoint_addr address;
    address.set_e164(std::string_view(record.e164));
    return std::string(address.number.digits());
}

bool other_objects::have_number_of(const user_record& record) const {
    number_plan& numbers = pbx_.numbers();
    const auto node_of = [&](const user_record& of) {
        return of.node.empty() ? numbers.local().name() : of.node;
    };
    const std::string digits = digits_of(record), node = node_of(record);
    const auto is_in = [&](const user_record& other) {
        return digits_of(other) == digits && node_of(other) == node;
    };
    const pbx_location* known = numbers.locations().find(node);
    return !digits.empty() && have(known ? known->find_number(digits) : nullptr, is_in);
}

// The PBX's own domain may stand behind a name.
bool other_objects::leads_to(std::string_view name, std::string_view own) const {
    return !str::utf8_casecmp(own, name) ||
           !str::utf8_casecmp(own, pbx_.settings().without_system_name(name));
}

bool other_objects::have_name(std::string_view name) const {
    const auto is_in = [&](const user_record& other) { return leads_to(name, other.h323); };
    return !name.empty() && have(pbx_.users().find_user_by_h323(name), is_in);
}

bool other_objects::have_device(std::string_view hw) const {
    const auto is_in = [&](const user_record& other) {
        return std::ranges::any_of(other.all_devices(), [&](const device_record& device) {
            return !str::utf8_casecmp(device.hw, hw);
        });
    };
    return !hw.empty() && have(pbx_.users().find_user_by_device(hw), is_in);
}

bool other_objects::have_email(std::string_view address) const {
    const pbx_settings& settings = pbx_.settings();
    const auto is_in = [&](const user_record& other) {
        return std::ranges::any_of(other.emails, [&](const std::string& each) {
            return leads_to(address,
                            settings.has_domain ? settings.without_system_name(each) : each);
        });
    };
    return have(pbx_.users().find_user_by_email(address), is_in);
}

} // namespace

const char* find_duplicate(pbx_api& pbx, const std::string& own_cn, const pbx_object_update& update,
                           const user_record& record) {
    const other_objects others(pbx, own_cn);
    if ((update.e164 || update.node) && others.have_number_of(record))
        return "Duplicate Number";
    if (update.h323 && others.have_name(record.h323))
        return "Duplicate Name";
    if (update.h323 && others.have_device(record.h323))
        return "Conflict with Device Name";

    auto devices = update.devices.value_or(std::vector<device_record>());
    if (update.hw_id)
        devices.push_back({.hw = record.hw_id});
    for (const device_record& device : devices) {
        if (others.have_name(device.hw))
            return "Device conflicts with Name";
        if (others.have_device(device.hw))
            return "Duplicate Device";
    }
    const auto is_taken = [&](const std::string& email) { return others.have_email(email); };
    return update.email && std::ranges::any_of(record.emails, is_taken) ? "Duplicate email"
                                                                        : nullptr;
}

} // namespace tarv_os
