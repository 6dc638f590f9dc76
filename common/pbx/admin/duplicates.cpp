#include "common/pbx/admin/duplicates.h"

#include "common/pbx/directory/user_store.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {
namespace {

// Tests whether an object other than own_cn has a number or name, or will get it by a pending
// change.
class other_objects {
public:
    other_objects(pbx_api& pbx, const std::string& own_cn, const guid& own_id)
        : pbx_(pbx), own_cn_(own_cn), own_entry_(entry_key(own_id, own_cn)) {}

    bool have_number_of(const user_record& record) const;
    bool have_name(std::string_view name) const {
        const pbx_user* holder = pbx_.users().find_user_by_h323(name);
        return !name.empty() && (holder ? is_other(*holder) : pending().has_name(name, own_entry_));
    }
    bool have_device(std::string_view hw) const {
        const pbx_user* holder = pbx_.users().find_user_by_device(hw);
        return !hw.empty() && (holder ? is_other(*holder) : pending().has_device(hw, own_entry_));
    }
    bool have_email(std::string_view address) const {
        const pbx_user* holder = pbx_.users().find_user_by_email(address);
        return holder ? is_other(*holder) : pending().has_email(address, own_entry_);
    }

private:
    bool is_other(const pbx_user& holder) const { return holder.cn() != own_cn_; }
    const pending_changes& pending() const { return pbx_.store().pending(); }

    pbx_api& pbx_;
    const std::string& own_cn_;
    const std::string own_entry_;
};

pbx_user* holder_of_number(pbx_api& pbx, const user_record& record) {
    const std::string digits = digits_of(record);
    const pbx_location* known =
        record.node.empty() ? &pbx.numbers().local() : pbx.numbers().locations().find(record.node);
    return known && !digits.empty() ? known->find_number(digits) : nullptr;
}

bool other_objects::have_number_of(const user_record& record) const {
    if (digits_of(record).empty())
        return false;
    const pbx_user* holder = holder_of_number(pbx_, record);
    return holder ? is_other(*holder) : pending().has_number_of(record, own_entry_);
}

} // namespace

const char* find_duplicate(pbx_api& pbx, const std::string& own_cn, const pbx_object_update& update,
                           const user_record& record) {
    const other_objects others(pbx, own_cn, record.guid);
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

bool has_duplicate(pbx_api& pbx, const std::string& own_cn, const user_record& record) {
    const pbx_object_update all{.h323 = record.h323,
                                .e164 = record.e164,
                                .hw_id = record.hw_id,
                                .email = record.email_text(),
                                .devices = record.devices};
    return find_duplicate(pbx, own_cn, all, record);
}

void keep_ids_of_holders(pbx_api& pbx, const user_record& newcomer) {
    const user_table& users = pbx.users();
    std::vector<pbx_user*> holders{holder_of_number(pbx, newcomer)};
    // A name is unique among devices and users.
    const auto add_holders_of = [&](const std::string& name) {
        holders.push_back(users.find_user_by_h323(name));
        holders.push_back(users.find_user_by_device(name));
    };
    add_holders_of(newcomer.h323);
    add_holders_of(newcomer.hw_id);
    for (const device_record& device : newcomer.devices)
        add_holders_of(device.hw);
    for (const std::string& email : newcomer.emails)
        holders.push_back(users.find_user_by_email(email));
    for (pbx_user* holder : holders)
        if (holder && holder->cn() != newcomer.cn && holder->record().gives_way &&
            holder->identity().fault().empty())
            holder->rewrite(
                [](user_record& record) { return std::exchange(record.gives_way, false); });
}

} // namespace tarv_os
